-- How far the peer may know that a one-to-one chat was read. Whoever keeps that private has read further.
ALTER TABLE conversations ADD COLUMN told_read_position INTEGER NOT NULL DEFAULT 0;
UPDATE conversations SET told_read_position = read_position;
