-- "message" is the position of a message.

CREATE TABLE reactions (
  message INTEGER NOT NULL,
  -- Whatever text the application has chosen for it.
  reaction TEXT NOT NULL,
  added_position INTEGER NOT NULL,
  user_id TEXT NOT NULL,
  PRIMARY KEY (message, reaction, added_position),
  UNIQUE (message, reaction, user_id)
) WITHOUT ROWID;

-- Who has read a group message whose sender asked for that.
CREATE TABLE message_readers (
  message INTEGER NOT NULL,
  user_id TEXT NOT NULL,
  PRIMARY KEY (message, user_id)
) WITHOUT ROWID;
