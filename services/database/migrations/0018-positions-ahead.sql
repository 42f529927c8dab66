-- Clients could once confirm a position that was never given out, and 0003 made the count go on from there.
UPDATE reserved_positions SET up_to = max(
  (SELECT coalesce(max(position), 0) FROM messages),
  (SELECT coalesce(max(revoked_position), 0) FROM messages),
  (SELECT coalesce(max(position), 0) FROM kept_pushes),
  (SELECT coalesce(max(max(changed_position, read_position, cleared_position, removed_position)), 0) FROM conversations)
)
-- No clock is a year ahead. A second has 2^20 positions.
WHERE up_to > (strftime('%s', 'now') + 366 * 86400) * 1048576;

UPDATE users SET delivered_position = (SELECT up_to FROM reserved_positions)
WHERE delivered_position > (SELECT up_to FROM reserved_positions);
