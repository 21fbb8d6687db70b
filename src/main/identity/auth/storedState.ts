import { profileGenders } from "@corvane/client-sdk/profile.ts";
import {
  hasControlCharacter,
  isCount,
  isOneOf,
  isRecord,
  type ValueTest,
} from "@corvane/client-sdk/values.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import type { SignedInState, SignedInWorkspace } from "../../../shared/authState.ts";
import { optionalText } from "../../../shared/fieldRules.ts";
import { isAvatarPreset } from "./records.ts";

/** Reads the signed-in state that this desktop has kept. Fields that it doesn't know are left out. */

const STATE_INVALID = "DESKTOP_AUTH_STATE_INVALID";

type Reader = (value: unknown) => unknown;

const valueThat =
  (test: ValueTest): Reader =>
  (value) => {
    if (!test(value)) throw new Error(STATE_INVALID);
    return value;
  };

const optional =
  (read: Reader): Reader =>
  (value) =>
    value === undefined ? undefined : read(value);

const record =
  (fields: Readonly<Record<string, Reader>>): Reader =>
  (value) => {
    if (!isRecord(value)) throw new Error(STATE_INVALID);
    const entries = Object.entries(fields).map(([key, read]) => [key, read(value[key])] as const);
    return Object.fromEntries(entries.filter(([, field]) => field !== undefined));
  };

const line = (maximum: number) =>
  valueThat(
    (value) =>
      typeof value === "string" && value !== "" && value.length <= maximum && !hasControlCharacter(value),
  );

/** Of any number of lines, as people write them. */
const text =
  (maximum: number): Reader =>
  (value) =>
    optionalText(value, maximum, STATE_INVALID);

const count = valueThat(isCount);
const avatar = optional(record({ objectId: line(200), tenantId: optional(line(200)) }));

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
} satisfies Record<keyof SignedInWorkspace, Reader>);

const workspaces: Reader = (value) => {
  if (!Array.isArray(value)) throw new Error(STATE_INVALID);
  return value.map(workspace);
};

type StoredField = Exclude<keyof SignedInState, "partnerBackgroundVariant" | "canCreateFirstWorkspace">;

const signedInState = record({
  authenticated: valueThat((value) => value === true),
  actorId: line(200),
  appearance: valueThat((value) => isOneOf(value, ["system", "light", "dark"])),
  avatarPreset: optional(valueThat(isAvatarPreset)),
  avatar,
  displayName: text(100),
  email: optional(line(254)),
  gender: optional(valueThat((value) => isOneOf(value, profileGenders))),
  locale: valueThat(isSupportedLocale),
  currentWorkspaceId: optional(line(200)),
  selectionVersion: count,
  workspaces,
} satisfies Record<StoredField, Reader>);

export const parseWorkspace = (value: unknown): SignedInWorkspace => workspace(value) as SignedInWorkspace;

export function parseAuthState(value: unknown): SignedInState {
  const state = signedInState(value) as SignedInState;
  const { currentWorkspaceId } = state;
  const isListed = state.workspaces.some(({ id }) => id === currentWorkspaceId);
  if (currentWorkspaceId !== undefined && !isListed) throw new Error(STATE_INVALID);
  return state;
}
