import type { IncomingHttpHeaders } from "node:http";
import {
  accountOperations,
  type ProfileRecord,
} from "@corvane/client-sdk/controlPlane/operations/account.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { controlPlaneModule, ApiError, requireVersion, type Caller, type ControlPlane } from "../module.ts";
import { appendEvent } from "../events/eventLog.ts";
import { appendAccountEvent } from "../login/accounts.ts";
import { requestLocale } from "../server/requestLocale.ts";
import { changedPicture, withAvatar, type Picture } from "../files/pictures.ts";

const { getProfileV1, updateUserV1, getWorkspaceProfileV1, updateWorkspaceProfileV1 } = accountOperations;

const migration = `
  CREATE TABLE profiles (
    actor_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    display_name TEXT NOT NULL DEFAULT '',
    locale TEXT,
    appearance TEXT NOT NULL DEFAULT 'SYSTEM',
    gender TEXT NOT NULL DEFAULT 'UNSPECIFIED',
    avatar_preset TEXT,
    avatar_id TEXT,
    version INTEGER NOT NULL DEFAULT 1
  ) STRICT;
  CREATE TRIGGER profile_of_new_account AFTER INSERT ON accounts
  BEGIN
    INSERT INTO profiles (actor_id) VALUES (new.id);
  END;
  INSERT INTO profiles (actor_id) SELECT id FROM accounts`;

/** People have a name from the beginning: the part of their address before the "@". */
const firstName = "substr(email, 1, min(instr(email, '@') - 1, 100))";
const firstNameMigration = `
  DROP TRIGGER profile_of_new_account;
  CREATE TRIGGER profile_of_new_account AFTER INSERT ON accounts
  BEGIN
    INSERT INTO profiles (actor_id, display_name) SELECT id, ${firstName} FROM accounts WHERE id = new.id;
  END;
  UPDATE profiles SET display_name = (SELECT ${firstName} FROM accounts WHERE id = actor_id)
  WHERE display_name = ''`;

const isChange = (change: object) => Object.values(change).some((value) => value !== undefined);

export const chosenLocale = ({ sql }: ControlPlane, actorId: string) =>
  sql.get`SELECT locale FROM profiles WHERE actor_id = ${actorId}`?.["locale"] as Locale | null | undefined;

/** The language that they have chosen; else that of the request, and without one that in which they last read. */
export function localeOf({ sql }: ControlPlane, actorId: string, headers: IncomingHttpHeaders = {}): Locale {
  const profile = sql.get`SELECT locale, shown_locale AS shown FROM profiles WHERE actor_id = ${actorId}`;
  const { locale, shown } = (profile ?? {}) as Partial<Record<"locale" | "shown", Locale | null>>;
  return locale ?? requestLocale(headers, shown ?? undefined);
}

const readProfile = ({ sql }: ControlPlane, { actorId, locale }: Caller) =>
  withAvatar<ProfileRecord>(sql.get`SELECT actor_id AS id, accounts.tenant_id AS tenantId, display_name AS displayName,
      ifnull(locale, ${locale}) AS locale, appearance, gender, avatar_preset AS avatarPreset, profiles.version,
      files.id AS objectId, files.tenant_id AS pictureTenantId
    FROM profiles JOIN accounts ON accounts.id = actor_id LEFT JOIN files ON files.id = avatar_id
    WHERE actor_id = ${actorId}`);

/** The account as one workspace sees it. */
const readWorkspaceProfile = ({ sql }: ControlPlane, { actorId, locale }: Caller, workspaceId: string) =>
  withAvatar<ProfileRecord>(sql.get`SELECT m.actor_id AS id, accounts.tenant_id AS tenantId, m.display_name AS displayName,
      ifnull(locale, ${locale}) AS locale, appearance, m.gender, m.avatar_preset AS avatarPreset, profiles.version,
      m.profile_version AS workspaceVersion, files.id AS objectId, files.tenant_id AS pictureTenantId
    FROM memberships AS m JOIN profiles USING (actor_id) JOIN accounts ON accounts.id = m.actor_id
      LEFT JOIN files ON files.id = m.avatar_id
    WHERE m.actor_id = ${actorId} AND m.workspace_id = ${workspaceId}`);

const pictureOf = ({ avatarPreset, avatar }: ProfileRecord): Picture => ({
  avatarPreset: avatarPreset ?? null,
  avatarId: avatar?.objectId ?? null,
});

/** For a write on the version of the own account that was seen. */
export function requireSelf(plane: ControlPlane, caller: Caller, tag: string, userId: string): ProfileRecord {
  if (userId !== caller.actorId) throw new ApiError(403, "ACCOUNT_ACCESS_DENIED");
  const profile = readProfile(plane, caller);
  requireVersion(tag, profile.version ?? 0);
  return profile;
}

export const profile = controlPlaneModule({
  name: "profile",
  operations: {
    getProfileV1,
    updateUserV1,
    getWorkspaceProfileV1,
    updateWorkspaceProfileV1,
  },
  migrations: {
    "create-profiles": migration,
    "default-display-name": firstNameMigration,
    "add-shown-locale": "ALTER TABLE profiles ADD shown_locale TEXT",
  },
  handlers: (plane) => {
    const { sql, transaction } = plane;
    return {
      getProfileV1(caller) {
        const { actorId, locale } = caller;
        // Somebody who hasn't chosen a language reads in that of their computer, and so should their notifications be.
        sql.run`UPDATE profiles SET shown_locale = ${locale}
          WHERE actor_id = ${actorId} AND shown_locale IS NOT ${locale}`;
        return readProfile(plane, caller);
      },

      updateUserV1: (caller, tag, userId, change) => {
        return transaction(() => {
          const current = requireSelf(plane, caller, tag, userId);
          if (!isChange(change)) return current;
          const { avatarPreset, avatarId } = changedPicture(plane, userId, pictureOf(current), change);
          sql.run`UPDATE profiles SET display_name = ${change.displayName ?? current.displayName},
              locale = ifnull(${change.locale ?? null}, locale),
              appearance = ifnull(${change.appearance ?? null}, appearance),
              gender = ifnull(${change.gender ?? null}, gender),
              avatar_preset = ${avatarPreset}, avatar_id = ${avatarId}, version = version + 1
            WHERE actor_id = ${userId}`;
          appendAccountEvent(plane, userId, {
            aggregateType: "user",
            aggregateId: userId,
            aggregateVersion: (current.version ?? 0) + 1,
            eventType: "UserProfileChanged",
          });
          return readProfile(plane, caller);
        });
      },

      getWorkspaceProfileV1: (caller, workspaceId) => readWorkspaceProfile(plane, caller, workspaceId),

      updateWorkspaceProfileV1: (caller, workspaceId, tag, change) => {
        return transaction(() => {
          const { actorId } = caller;
          const current = readWorkspaceProfile(plane, caller, workspaceId);
          requireVersion(tag, current.workspaceVersion ?? 0);
          if (!isChange(change)) return current;
          const { avatarPreset, avatarId } = changedPicture(plane, actorId, pictureOf(current), change);
          sql.run`UPDATE memberships SET gender = ifnull(${change.gender ?? null}, gender),
              avatar_preset = ${avatarPreset}, avatar_id = ${avatarId}, profile_version = profile_version + 1
            WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId}`;
          appendEvent(plane, caller, {
            aggregateType: "workspace_member_profile",
            aggregateId: actorId,
            aggregateVersion: (current.workspaceVersion ?? 0) + 1,
            eventType: "WorkspaceMemberProfileChanged",
            payload: { actorId },
          });
          return readWorkspaceProfile(plane, caller, workspaceId);
        });
      },
    };
  },
});
