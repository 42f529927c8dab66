CREATE INDEX users_in_any_case ON users (user_id COLLATE NOCASE);
