-- What a kept push is about: the newest one takes the place of an earlier one about the same. NULL when each counts.
ALTER TABLE kept_pushes ADD COLUMN subject TEXT;
CREATE UNIQUE INDEX kept_push_subjects ON kept_pushes (instance_id, subject) WHERE subject IS NOT NULL;
