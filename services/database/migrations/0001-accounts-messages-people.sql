-- Times are seconds of the service's clock unless the name says otherwise.
-- "position" is one count for the whole service that rises with every message and every change and holds the time
-- (positions.ts), so that "what is new since then" is one comparison everywhere.

-- Accounts --------------------------------------------------------------------------------------------------------

-- A cancelled account keeps its row without a password: nobody else may take the name and with it the old chats.
CREATE TABLE accounts (
  user_id TEXT PRIMARY KEY COLLATE NOCASE,
  password_hash TEXT,
  created_at INTEGER NOT NULL
) WITHOUT ROWID;

CREATE TABLE sessions (
  token_hash BLOB PRIMARY KEY,
  user_id TEXT NOT NULL,
  expires_at_ms INTEGER NOT NULL
) WITHOUT ROWID;
CREATE INDEX sessions_by_user ON sessions (user_id);

-- Both orders of a pair are stored.
CREATE TABLE forbidden_talks (
  user_id TEXT NOT NULL,
  other_id TEXT NOT NULL,
  PRIMARY KEY (user_id, other_id)
) WITHOUT ROWID;

-- People ----------------------------------------------------------------------------------------------------------

-- Everybody who can get messages, with an account or without (robots).
CREATE TABLE users (
  tiny_id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id TEXT NOT NULL UNIQUE,
  custom_status TEXT NOT NULL DEFAULT '',
  -- One-to-one messages up to this position have reached one of the user's instances.
  delivered_position INTEGER NOT NULL DEFAULT 0,
  friend_requests_read_at INTEGER NOT NULL DEFAULT 0,
  quiet_start INTEGER NOT NULL DEFAULT 0,
  quiet_end INTEGER NOT NULL DEFAULT 0,
  quiet_repeats INTEGER NOT NULL DEFAULT 0,
  quiet_level INTEGER NOT NULL DEFAULT 0
);

-- Values keep the type that the client sent, text or number.
CREATE TABLE profile_fields (
  user_id TEXT NOT NULL,
  tag TEXT NOT NULL,
  value NOT NULL,
  PRIMARY KEY (user_id, tag)
) WITHOUT ROWID;

-- One row per direction: user_id has friend_id on the list.
CREATE TABLE friends (
  user_id TEXT NOT NULL,
  friend_id TEXT NOT NULL,
  added_at INTEGER NOT NULL,
  remark TEXT NOT NULL DEFAULT '',
  source TEXT NOT NULL DEFAULT '',
  wording TEXT NOT NULL DEFAULT '',
  -- JSON record of custom tags.
  custom_fields TEXT NOT NULL DEFAULT '{}',
  PRIMARY KEY (user_id, friend_id)
) WITHOUT ROWID;
CREATE INDEX friends_by_friend ON friends (friend_id);

-- Each side of a request has a row of its own, since each may delete it alone.
CREATE TABLE friend_requests (
  user_id TEXT NOT NULL,
  other_id TEXT NOT NULL,
  is_incoming INTEGER NOT NULL,
  created_at INTEGER NOT NULL,
  source TEXT NOT NULL DEFAULT '',
  wording TEXT NOT NULL DEFAULT '',
  -- What the applicant wants to call the other, and the friend group to put them in.
  remark TEXT NOT NULL DEFAULT '',
  friend_group TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (user_id, other_id, is_incoming)
) WITHOUT ROWID;

CREATE TABLE friend_groups (
  id INTEGER PRIMARY KEY,
  user_id TEXT NOT NULL,
  name TEXT NOT NULL,
  UNIQUE (user_id, name)
);

CREATE TABLE friend_group_members (
  group_id INTEGER NOT NULL REFERENCES friend_groups (id) ON DELETE CASCADE,
  friend_id TEXT NOT NULL,
  PRIMARY KEY (group_id, friend_id)
) WITHOUT ROWID;

CREATE TABLE blacklist (
  user_id TEXT NOT NULL,
  blocked_id TEXT NOT NULL,
  added_at INTEGER NOT NULL,
  PRIMARY KEY (user_id, blocked_id)
) WITHOUT ROWID;

-- Log-ins ---------------------------------------------------------------------------------------------------------

-- One row per logged-in client; a client that reconnects keeps it.
CREATE TABLE instances (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  user_id TEXT NOT NULL,
  -- What the client calls itself, the same on every reconnection.
  client_id TEXT NOT NULL,
  platform INTEGER NOT NULL,
  -- SHA-256 of the session key.
  key_hash TEXT NOT NULL UNIQUE,
  expires_at INTEGER NOT NULL,
  last_seen_at INTEGER NOT NULL,
  -- Once the log-in has ended, its key gets this error code until it expires.
  end_code INTEGER
);

CREATE TABLE status_subscriptions (
  instance_id INTEGER NOT NULL REFERENCES instances (id) ON DELETE CASCADE,
  user_id TEXT NOT NULL,
  PRIMARY KEY (instance_id, user_id)
) WITHOUT ROWID;
CREATE INDEX status_subscribers ON status_subscriptions (user_id);

-- Pushes that no request of the client replaces, until they are acknowledged.
CREATE TABLE kept_pushes (
  instance_id INTEGER NOT NULL REFERENCES instances (id) ON DELETE CASCADE,
  position INTEGER NOT NULL,
  item TEXT NOT NULL,
  PRIMARY KEY (instance_id, position)
) WITHOUT ROWID;

-- Messages --------------------------------------------------------------------------------------------------------

-- A pair or a group that talks. Only a row in "conversations" leads a user to it.
CREATE TABLE chats (
  id INTEGER PRIMARY KEY
);

-- One-to-one and group messages are two kinds of one thing.
CREATE TABLE messages (
  position INTEGER PRIMARY KEY,
  chat INTEGER NOT NULL,
  sender TEXT NOT NULL,
  -- NULL in groups.
  receiver TEXT,
  -- One-to-one: the sender's own number. Groups: 1, 2, 3 … without reuse.
  sequence INTEGER NOT NULL,
  random INTEGER NOT NULL,
  client_time INTEGER NOT NULL,
  -- Number that the sender gave a group message.
  client_sequence INTEGER,
  -- JSON list of elements.
  body TEXT NOT NULL,
  cloud_data TEXT NOT NULL DEFAULT '',
  quote_data TEXT NOT NULL DEFAULT '',
  version INTEGER NOT NULL DEFAULT 0,
  counts_as_unread INTEGER NOT NULL DEFAULT 1,
  counts_as_last INTEGER NOT NULL DEFAULT 1,
  needs_receipt INTEGER NOT NULL DEFAULT 0,
  supports_extension INTEGER NOT NULL DEFAULT 0,
  -- When the receiver confirmed that it was read, if the sender asked for that.
  receipt_at INTEGER,
  revoked_position INTEGER,
  revoker TEXT,
  revoke_reason TEXT,
  -- Groups only: number of the priority, JSON lists of mentions and of the members who alone may see it.
  priority INTEGER,
  mentions TEXT,
  visible_to TEXT
);
-- In the order of arrival, since the position follows the chat in the index.
CREATE INDEX messages_by_chat ON messages (chat);
-- A message that is sent again is recognised by these. The time comes first: so the new entries of all chats lie
-- together, and writing one costs the same however many there are.
CREATE UNIQUE INDEX messages_by_identity ON messages (client_time, random, chat, sender);
CREATE UNIQUE INDEX group_messages_by_sequence ON messages (chat, sequence) WHERE receiver IS NULL;
CREATE INDEX revoked_messages ON messages (chat, revoked_position) WHERE revoked_position IS NOT NULL;

-- Messages that a user deleted for himself alone.
CREATE TABLE hidden_messages (
  user_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  PRIMARY KEY (user_id, position)
) WITHOUT ROWID;

-- Conversations ---------------------------------------------------------------------------------------------------

-- What one user has of one chat. A new message changes nothing here, however many people get it: the last message and
-- the number of unread ones are looked up when somebody asks.
CREATE TABLE conversations (
  user_id TEXT NOT NULL,
  -- 1 one-to-one, 2 group, as on the wire.
  kind INTEGER NOT NULL,
  -- The peer or the group.
  target TEXT NOT NULL,
  chat INTEGER NOT NULL,
  -- The last change that the user made here.
  changed_position INTEGER NOT NULL,
  -- The user has read up to here.
  read_position INTEGER NOT NULL DEFAULT 0,
  -- The user sees nothing up to here.
  cleared_position INTEGER NOT NULL DEFAULT 0,
  -- The user took the conversation off the list then; a newer message brings it back.
  removed_position INTEGER NOT NULL DEFAULT 0,
  is_pinned INTEGER NOT NULL DEFAULT 0,
  remind_type INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (user_id, kind, target)
) WITHOUT ROWID;
CREATE INDEX conversations_by_chat ON conversations (user_id, chat);

-- Open notices that somebody mentioned the user in a group.
CREATE TABLE mentions (
  user_id TEXT NOT NULL,
  position INTEGER NOT NULL,
  group_id TEXT NOT NULL,
  message_sequence INTEGER NOT NULL,
  sender TEXT NOT NULL,
  -- JSON list of 1 (me) and 2 (all).
  types TEXT NOT NULL,
  -- These two name the notice when it is cleared.
  random INTEGER NOT NULL,
  client_sequence INTEGER NOT NULL,
  PRIMARY KEY (user_id, position)
) WITHOUT ROWID;
CREATE INDEX mentions_by_group ON mentions (user_id, group_id);
