-- What people have attached to a message after it was sent. "message" is the position of the message.

CREATE TABLE message_extensions (
  message INTEGER NOT NULL,
  key TEXT NOT NULL,
  -- Empty when deleted, so that clients hear of that as well.
  value TEXT NOT NULL,
  -- The message counts its changes from 1 on, and each key has the number of its last.
  sequence INTEGER NOT NULL,
  PRIMARY KEY (message, key)
) WITHOUT ROWID;

CREATE TABLE extension_sequences (
  message INTEGER PRIMARY KEY,
  latest INTEGER NOT NULL,
  -- All keys up to here are gone.
  cleared INTEGER NOT NULL
);
