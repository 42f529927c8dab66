ALTER TABLE groups ADD COLUMN introduction TEXT NOT NULL DEFAULT '';
ALTER TABLE groups ADD COLUMN notice TEXT NOT NULL DEFAULT '';
ALTER TABLE groups ADD COLUMN created_at INTEGER NOT NULL DEFAULT 0;
ALTER TABLE groups ADD COLUMN changed_at INTEGER NOT NULL DEFAULT 0;
ALTER TABLE groups ADD COLUMN max_members INTEGER NOT NULL DEFAULT 6000;
-- As on the wire: "FreeAccess", "NeedPermission" …
ALTER TABLE groups ADD COLUMN join_option TEXT NOT NULL DEFAULT 'DisableApply';
ALTER TABLE groups ADD COLUMN invite_option TEXT NOT NULL DEFAULT 'FreeAccess';
ALTER TABLE groups ADD COLUMN supports_topics INTEGER NOT NULL DEFAULT 0;
-- JSON list of the app's own fields, here and below.
ALTER TABLE groups ADD COLUMN custom_fields TEXT NOT NULL DEFAULT '[]';

ALTER TABLE group_members ADD COLUMN joined_at INTEGER NOT NULL DEFAULT 0;
ALTER TABLE group_members ADD COLUMN custom_fields TEXT NOT NULL DEFAULT '[]';
-- A group never has two owners.
CREATE UNIQUE INDEX group_owners ON group_members (group_id) WHERE role = 'Owner';
-- Members are listed in the order in which they came.
CREATE INDEX members_by_arrival ON group_members (group_id, joined_at, user_id);

-- Somebody wants to join, or a member has invited somebody, and an owner or admin has to agree.
CREATE TABLE group_applications (
  group_id TEXT NOT NULL REFERENCES groups (group_id) ON DELETE CASCADE,
  -- Names the application in its group; rises with each one and is the time in seconds unless two come at once.
  id INTEGER NOT NULL,
  -- Who applied or invited.
  applicant TEXT NOT NULL,
  -- Who would become a member.
  candidate TEXT NOT NULL,
  wording TEXT NOT NULL DEFAULT '',
  -- Whoever decides has to show it.
  token TEXT NOT NULL,
  PRIMARY KEY (group_id, id)
) WITHOUT ROWID;
CREATE UNIQUE INDEX applications_by_candidate ON group_applications (group_id, candidate);
