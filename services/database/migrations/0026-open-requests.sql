-- Whoever cancels an account takes back what he has asked for, and is asked for nothing any more.
CREATE INDEX friend_requests_by_other ON friend_requests (other_id);
CREATE INDEX group_applications_of ON group_applications (candidate);
DELETE FROM group_applications
WHERE candidate IN (SELECT user_id FROM accounts WHERE password_hash IS NULL);
DELETE FROM friend_requests
WHERE user_id IN (SELECT user_id FROM accounts WHERE password_hash IS NULL)
  OR other_id IN (SELECT user_id FROM accounts WHERE password_hash IS NULL);

-- Of live groups only the owner is a member. Before, whoever listened became one, and stayed it.
DELETE FROM group_members
WHERE role <> 'Owner' AND group_id IN (SELECT group_id FROM groups WHERE type = 'AVChatRoom');
DELETE FROM conversations
WHERE kind = 2 AND target IN (SELECT group_id FROM groups WHERE type = 'AVChatRoom')
  AND (target, user_id) NOT IN (SELECT group_id, user_id FROM group_members);

-- Owners who cancelled their account had no successor where all others have the role "Custom".
UPDATE group_members SET role = 'Owner', muted_until = 0 WHERE (group_id, user_id) IN (
  SELECT group_id, (
    SELECT user_id FROM group_members m WHERE m.group_id = g.group_id ORDER BY joined_at, user_id LIMIT 1)
  FROM groups g
  WHERE NOT EXISTS (SELECT 1 FROM group_members m WHERE m.group_id = g.group_id AND role = 'Owner'));
