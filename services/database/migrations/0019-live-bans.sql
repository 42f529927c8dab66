-- Whom owners have sent away from their live groups. Nothing else of a visit is kept.
CREATE TABLE live_bans (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  user_id TEXT NOT NULL,
  -- Seconds.
  ends_at INTEGER NOT NULL,
  PRIMARY KEY (group_id, user_id)
) WITHOUT ROWID;
CREATE INDEX live_bans_by_end ON live_bans (ends_at);
