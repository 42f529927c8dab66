-- Completely uploaded files. Their content lies in the folder "files", under the ID.
CREATE TABLE files (
  file_id TEXT PRIMARY KEY,
  owner TEXT NOT NULL,
  -- What the owner's client calls it, as a rule by a digest of the content.
  name TEXT NOT NULL,
  -- 1 picture, 2 video, 3 audio, 255 any other.
  kind INTEGER NOT NULL,
  size INTEGER NOT NULL,
  media_type TEXT NOT NULL,
  width INTEGER NOT NULL,
  height INTEGER NOT NULL,
  -- Whether smaller forms of the picture lie beside it.
  is_scaled INTEGER NOT NULL
) WITHOUT ROWID;
CREATE INDEX files_by_name ON files (owner, name);
