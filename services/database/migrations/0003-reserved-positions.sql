-- One row: no position above this was ever given out, whether what got it is stored or not.
CREATE TABLE reserved_positions (
  id INTEGER PRIMARY KEY CHECK (id = 1),
  up_to INTEGER NOT NULL
);
INSERT INTO reserved_positions
SELECT 1, max(
  (SELECT coalesce(max(position), 0) FROM messages),
  (SELECT coalesce(max(revoked_position), 0) FROM messages),
  (SELECT coalesce(max(position), 0) FROM kept_pushes),
  (SELECT coalesce(max(max(changed_position, read_position, cleared_position, removed_position)), 0) FROM conversations),
  (SELECT coalesce(max(delivered_position), 0) FROM users)
);
