CREATE TABLE groups (
  group_id TEXT PRIMARY KEY,
  chat INTEGER NOT NULL,
  -- As on the wire: "Private", "Public" …
  type TEXT NOT NULL,
  name TEXT NOT NULL DEFAULT '',
  avatar TEXT NOT NULL DEFAULT '',
  -- Only the owner and admins may write.
  is_muted INTEGER NOT NULL DEFAULT 0
) WITHOUT ROWID;

-- A member also has a row in "conversations".
CREATE TABLE group_members (
  group_id TEXT NOT NULL,
  user_id TEXT NOT NULL,
  -- As on the wire: "Owner", "Admin", "Member".
  role TEXT NOT NULL,
  name_card TEXT NOT NULL DEFAULT '',
  -- The member may not write until then.
  muted_until INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (group_id, user_id)
) WITHOUT ROWID;
CREATE INDEX groups_by_member ON group_members (user_id);
