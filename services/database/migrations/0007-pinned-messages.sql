-- Messages that members have put above a group's chat.
CREATE TABLE pinned_messages (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL,
  pinner TEXT NOT NULL,
  PRIMARY KEY (group_id, sequence)
) WITHOUT ROWID;
