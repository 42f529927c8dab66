-- Who has deleted whom as a friend, until that one is a friend again.
CREATE TABLE ended_friendships (
  user_id TEXT NOT NULL,
  friend_id TEXT NOT NULL,
  PRIMARY KEY (user_id, friend_id)
) WITHOUT ROWID;
