-- Group messages that only some members may see: a search looks here in place of reading each message that it finds.
CREATE INDEX messages_for_some ON messages (position) WHERE visible_to IS NOT NULL;
