-- Whoever is muted can't get rid of it by leaving the group and joining it again.
CREATE TABLE former_mutes (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  user_id TEXT NOT NULL,
  -- Seconds.
  ends_at INTEGER NOT NULL,
  PRIMARY KEY (group_id, user_id)
) WITHOUT ROWID;
CREATE INDEX former_mutes_by_end ON former_mutes (ends_at);
