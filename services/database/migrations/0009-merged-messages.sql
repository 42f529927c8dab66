-- The content of merged forwards that are too long for a message. Only the key leads to it.
CREATE TABLE merged_messages (
  key TEXT PRIMARY KEY,
  -- JSON list, as the sender's client wrote it.
  messages TEXT NOT NULL
) WITHOUT ROWID;
