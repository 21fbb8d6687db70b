import { appearances, isAvatarPreset, profileGenders } from "@corvane/client-sdk/identity/profile.ts";
import { hasControlCharacter, isCount, isOneOf } from "@corvane/client-sdk/validation/values.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import type { SignedInState, SignedInWorkspace } from "../../../shared/identity/authState.ts";
import { optionalText } from "../../../shared/fieldRules.ts";
import { orAbsent, recordReaders, type Reader } from "../../../shared/recordReaders.ts";

/** Reads the signed-in state that this desktop has kept. Fields that it doesn't know are left out. */

const STATE_INVALID = "DESKTOP_AUTH_STATE_INVALID";

const { that, record, list } = recordReaders(STATE_INVALID);

const line = (maximum: number) =>
  that(
    (value): value is string =>
      typeof value === "string" && value !== "" && value.length <= maximum && !hasControlCharacter(value),
  );

/** Of any number of lines, as people write them. */
const text =
  (maximum: number): Reader<string> =>
  (value) =>
    optionalText(value, maximum, STATE_INVALID);

const count = that(isCount);
const avatar = orAbsent(record({ objectId: line(200), tenantId: orAbsent(line(200)) }));

const workspace = record({
  id: line(200),
  tenantId: line(200),
  name: line(100),
  slug: line(63),
  workItemPrefix: line(20),
  description: text(2000),
  agentContext: text(8000),
  avatar,
  role: line(32),
  version: count,
  membershipVersion: count,
} satisfies Record<keyof SignedInWorkspace, Reader<unknown>>);

type StoredField = Exclude<keyof SignedInState, "partnerBackgroundVariant" | "canCreateFirstWorkspace">;

const signedInState = record({
  authenticated: that((value): value is true => value === true),
  actorId: line(200),
  appearance: that((value) => isOneOf(value, appearances)),
  avatarPreset: orAbsent(that(isAvatarPreset)),
  avatar,
  displayName: text(100),
  email: orAbsent(line(254)),
  gender: orAbsent(that((value) => isOneOf(value, profileGenders))),
  locale: that(isSupportedLocale),
  currentWorkspaceId: orAbsent(line(200)),
  selectionVersion: count,
  workspaces: list(workspace),
} satisfies Record<StoredField, Reader<unknown>>);

export const parseWorkspace: Reader<SignedInWorkspace> = workspace;

export function parseAuthState(value: unknown): SignedInState {
  const state: SignedInState = signedInState(value);
  const { currentWorkspaceId } = state;
  const isListed = state.workspaces.some(({ id }) => id === currentWorkspaceId);
  if (currentWorkspaceId !== undefined && !isListed) throw new Error(STATE_INVALID);
  return state;
}
