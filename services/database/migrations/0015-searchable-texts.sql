-- What people search for: texts in pieces of two or three letters (search/word-pieces.ts). A row is a message by its
-- position, a user by the tiny ID, a group by its chat. The texts themselves are not kept a second time.
CREATE VIRTUAL TABLE message_words USING fts5 (
  pieces, content = '', contentless_delete = 1, tokenize = "ascii tokenchars '_'"
);
CREATE VIRTUAL TABLE user_words USING fts5 (
  pieces, content = '', contentless_delete = 1, tokenize = "ascii tokenchars '_'"
);
CREATE VIRTUAL TABLE group_words USING fts5 (
  pieces, content = '', contentless_delete = 1, tokenize = "ascii tokenchars '_'"
);
-- Left to itself, the index is now and then put in order as a whole, while everybody waits. The service does it in steps.
INSERT INTO message_words (message_words, rank) VALUES ('automerge', 0), ('crisismerge', 1000);

-- What is new or changed and not in the index yet.
CREATE TABLE unindexed_messages (position INTEGER PRIMARY KEY);
CREATE TABLE unindexed_users (tiny_id INTEGER PRIMARY KEY);
CREATE TABLE unindexed_groups (chat INTEGER PRIMARY KEY);
INSERT INTO unindexed_messages SELECT position FROM messages;
INSERT INTO unindexed_users SELECT tiny_id FROM users;
INSERT INTO unindexed_groups SELECT chat FROM groups;

CREATE UNIQUE INDEX groups_by_chat ON groups (chat);

-- Not "OR IGNORE": a trigger takes over how the statement that fires it treats conflicts.
CREATE TRIGGER new_message_words AFTER INSERT ON messages
BEGIN
  INSERT INTO unindexed_messages VALUES (new.position);
END;
CREATE TRIGGER changed_message_words AFTER UPDATE OF body, revoked_position ON messages
WHEN NOT EXISTS (SELECT 1 FROM unindexed_messages WHERE position = new.position)
BEGIN
  INSERT INTO unindexed_messages VALUES (new.position);
END;
CREATE TRIGGER changed_user_words AFTER INSERT ON profile_fields WHEN new.tag = 'Tag_Profile_IM_Nick'
BEGIN
  INSERT INTO unindexed_users SELECT tiny_id FROM users
    WHERE user_id = new.user_id AND tiny_id NOT IN (SELECT tiny_id FROM unindexed_users);
END;
CREATE TRIGGER new_group_words AFTER INSERT ON groups
BEGIN
  INSERT INTO unindexed_groups VALUES (new.chat);
END;
CREATE TRIGGER changed_group_words AFTER UPDATE OF name ON groups
WHEN new.name <> old.name AND NOT EXISTS (SELECT 1 FROM unindexed_groups WHERE chat = new.chat)
BEGIN
  INSERT INTO unindexed_groups VALUES (new.chat);
END;
CREATE TRIGGER forget_group_words AFTER DELETE ON groups
BEGIN
  DELETE FROM group_words WHERE rowid = old.chat;
  DELETE FROM unindexed_groups WHERE chat = old.chat;
END;
