-- What members set and count for their whole group.

CREATE TABLE group_attributes (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  key TEXT NOT NULL,
  value TEXT NOT NULL,
  -- The number of its last change.
  sequence INTEGER NOT NULL,
  PRIMARY KEY (group_id, key)
) WITHOUT ROWID;

-- The changes of a group's attributes are counted from 1 on, so that clients notice when they have missed one.
CREATE TABLE group_attribute_sequences (
  group_id TEXT PRIMARY KEY REFERENCES groups (group_id) ON DELETE CASCADE,
  sequence INTEGER NOT NULL
) WITHOUT ROWID;

-- Counters are never deleted, so the highest number in a group is that of its last change.
CREATE TABLE group_counters (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  key TEXT NOT NULL,
  value INTEGER NOT NULL,
  sequence INTEGER NOT NULL,
  PRIMARY KEY (group_id, key)
) WITHOUT ROWID;
