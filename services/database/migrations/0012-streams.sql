-- Texts that their senders write piece by piece.
CREATE TABLE streams (
  id TEXT PRIMARY KEY,
  owner TEXT NOT NULL,
  -- Who may read it: one of these two is known as soon as a message carries the stream.
  receiver TEXT,
  group_id TEXT,
  -- Position of that message, if it is stored.
  message INTEGER
) WITHOUT ROWID;

CREATE TABLE stream_chunks (
  stream TEXT NOT NULL REFERENCES streams (id) ON DELETE CASCADE,
  -- From 1 on.
  number INTEGER NOT NULL,
  -- All text so far is taken back.
  is_revoked INTEGER NOT NULL,
  markdown TEXT NOT NULL,
  is_last INTEGER NOT NULL,
  PRIMARY KEY (stream, number)
) WITHOUT ROWID;
