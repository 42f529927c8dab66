-- News that are kept for many clients are stored once, as long as one of them has not confirmed it.
CREATE TABLE kept_items (
  position INTEGER PRIMARY KEY,
  item TEXT NOT NULL
);
INSERT OR IGNORE INTO kept_items SELECT position, item FROM kept_pushes;

ALTER TABLE kept_pushes ADD COLUMN length INTEGER NOT NULL DEFAULT 0;
UPDATE kept_pushes SET length = length(item);
ALTER TABLE kept_pushes DROP COLUMN item;
-- What the news is about: the newest takes the place of an earlier one about the same. NULL when each counts.
ALTER TABLE kept_pushes ADD COLUMN subject TEXT;
CREATE UNIQUE INDEX kept_push_subjects ON kept_pushes (instance_id, subject) WHERE subject IS NOT NULL;

CREATE INDEX kept_pushes_by_position ON kept_pushes (position);
CREATE TRIGGER forget_kept_item AFTER DELETE ON kept_pushes
WHEN NOT EXISTS (SELECT 1 FROM kept_pushes WHERE position = old.position)
BEGIN
  DELETE FROM kept_items WHERE position = old.position;
END;
