-- Whoever cancels an account leaves all groups. Before, such people stayed in them, also as owners.
DELETE FROM group_members WHERE user_id IN (SELECT user_id FROM accounts WHERE password_hash IS NULL);
DELETE FROM conversations
WHERE kind = 2 AND user_id IN (SELECT user_id FROM accounts WHERE password_hash IS NULL);
DELETE FROM groups WHERE group_id NOT IN (SELECT group_id FROM group_members);

-- An admin takes over, or else whoever is there longest.
UPDATE group_members SET role = 'Owner', muted_until = 0 WHERE (group_id, user_id) IN (
  SELECT group_id, (
    SELECT user_id FROM group_members m WHERE m.group_id = g.group_id
    ORDER BY role = 'Admin' DESC, joined_at, user_id LIMIT 1)
  FROM groups g
  WHERE NOT EXISTS (SELECT 1 FROM group_members m WHERE m.group_id = g.group_id AND role = 'Owner'));
