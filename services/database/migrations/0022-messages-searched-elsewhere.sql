-- The words of messages lie in a file of their own, which can be made anew from the messages at any time.
DROP TRIGGER new_message_words;
DROP TRIGGER changed_message_words;
DROP TABLE unindexed_messages;
DROP TABLE message_words;

-- Whoever keeps something made from messages reads new ones by their position, and finds here which of those that it
-- knows have changed since. Nothing is ever removed: a number says how far somebody has read.
CREATE TABLE changed_messages (
  number INTEGER PRIMARY KEY,
  position INTEGER NOT NULL
);
CREATE INDEX changed_messages_by_position ON changed_messages (position);

CREATE TRIGGER changed_message AFTER UPDATE OF body, revoked_position ON messages
BEGIN
  INSERT INTO changed_messages (position) VALUES (new.position);
END;
