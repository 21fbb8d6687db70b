/** What members see of each other. */
export const membersViewMigration = `
  CREATE VIEW members AS
  SELECT workspace_id, sort_name, actor_id AS actorId, display_name AS displayName, email, role, version,
    gender, avatar_preset AS avatarPreset, avatar_id AS avatarObjectId
  FROM memberships JOIN accounts ON id = actor_id`;

/**
 * A view keeps the columns it was created with, so it is dropped and created again, after the
 * columns it now names exist. Existing memberships have null in both. The join uses bare column
 * names, so a later column that bears the same name in memberships and accounts would make the
 * view ambiguous.
 */
export const externalIdentifiersMigration = `
  ALTER TABLE memberships ADD COLUMN employee_number TEXT;
  ALTER TABLE memberships ADD COLUMN phone_number TEXT;
  DROP VIEW members;
  CREATE VIEW members AS
  SELECT workspace_id, sort_name, actor_id AS actorId, display_name AS displayName, email, role, version,
    gender, avatar_preset AS avatarPreset, avatar_id AS avatarObjectId,
    employee_number AS employeeNumber, phone_number AS phoneNumber
  FROM memberships JOIN accounts ON id = actor_id`;

/** Outside systems recognise people by a number only if somebody other than them has vouched for it. */
export const selfEnteredPhonesMigration = `
  ALTER TABLE memberships ADD COLUMN self_entered_phone TEXT;
  UPDATE memberships SET self_entered_phone = phone_number`;

/**
 * Counts the new row under its workspace, organization and role. The first member of a group
 * inserts a row with 1, and the second meets the primary key and makes it 2. Members without an
 * organization are counted under an empty string, because the column can't be null.
 */
const tallyNew = `INSERT INTO member_tallies VALUES (NEW.workspace_id, ifnull(NEW.organization_id, ''), NEW.role, 1)
      ON CONFLICT DO UPDATE SET amount = amount + 1;`;
/**
 * Needs the same ifnull as tallyNew, or it would miss the row for members without an organization.
 * A move takes one from the old group and adds one to the new, and an update that changes neither
 * value ends where it began. Groups that empty stay behind with amount 0, so whoever reads the
 * tallies must expect that.
 */
const untallyOld = `UPDATE member_tallies SET amount = amount - 1
      WHERE workspace_id = OLD.workspace_id AND organization_id = ifnull(OLD.organization_id, '') AND role = OLD.role;`;

/**
 * The tallies keep a page's counts from growing with the workspace. However a membership ends, nobody is left
 * with that supervisor: clients reject a list in which one is missing.
 */
export const structureMigration = `
  ALTER TABLE memberships ADD COLUMN organization_id TEXT;
  ALTER TABLE memberships ADD COLUMN supervisor_id TEXT;
  ALTER TABLE memberships ADD COLUMN awaited_supervisor_email TEXT;
  ALTER TABLE memberships ADD COLUMN position_id TEXT;
  ALTER TABLE memberships ADD COLUMN assistant_enabled INTEGER NOT NULL DEFAULT 0;
  CREATE INDEX memberships_by_name ON memberships (workspace_id, sort_name, actor_id);
  CREATE INDEX memberships_by_organization ON memberships (workspace_id, organization_id);
  CREATE INDEX memberships_by_supervisor ON memberships (workspace_id, supervisor_id);
  CREATE INDEX memberships_by_employee_number ON memberships (workspace_id, employee_number);
  CREATE TABLE member_tallies (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    organization_id TEXT NOT NULL,
    role TEXT NOT NULL,
    amount INTEGER NOT NULL,
    PRIMARY KEY (workspace_id, organization_id, role)
  ) STRICT, WITHOUT ROWID;
  INSERT INTO member_tallies SELECT workspace_id, '', role, count(*) FROM memberships GROUP BY workspace_id, role;
  CREATE TRIGGER member_joined AFTER INSERT ON memberships BEGIN ${tallyNew} END;
  CREATE TRIGGER member_moved AFTER UPDATE OF organization_id, role ON memberships BEGIN ${untallyOld} ${tallyNew} END;
  CREATE TRIGGER member_left AFTER DELETE ON memberships BEGIN
    ${untallyOld}
    UPDATE memberships SET supervisor_id = NULL, version = version + 1
      WHERE workspace_id = OLD.workspace_id AND supervisor_id = OLD.actor_id;
  END`;
