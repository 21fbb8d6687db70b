import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import { appearances, type ProfileGender } from "@corvane/client-sdk/identity/profile.ts";
import {
  absentOr,
  hasExactKeys,
  isOneOf,
  isRecord,
  isString,
} from "@corvane/client-sdk/validation/values.ts";

export interface AvatarReference {
  readonly objectId: string;
  /** Whose store holds the picture. */
  readonly tenantId?: string;
}

export type Appearance = (typeof appearances)[number];
export type Gender = ProfileGender;

export interface SignedInWorkspace {
  readonly id: string;
  readonly tenantId: string;
  readonly name: string;
  readonly slug: string;
  readonly workItemPrefix: string;
  readonly description: string;
  /** Workspace context passed to agents. */
  readonly agentContext: string;
  readonly avatar?: AvatarReference;
  readonly role: string;
  readonly version: number;
  readonly membershipVersion: number;
}

export interface SignedInState {
  readonly authenticated: true;
  readonly actorId: string;
  /** Which of the home screen's pictures this login shows; 1 when it says nothing. */
  readonly partnerBackgroundVariant?: number;
  readonly appearance: Appearance;
  readonly avatarPreset?: string;
  readonly avatar?: AvatarReference;
  readonly displayName: string;
  readonly email?: string;
  /** Missing in states that older versions stored. */
  readonly gender?: Gender;
  readonly locale: Locale;
  readonly currentWorkspaceId?: string;
  /** Incremented with every workspace selection, so that stale responses can be detected. */
  readonly selectionVersion: number;
  /** There only when the account may make its first workspace. */
  readonly canCreateFirstWorkspace?: true;
  readonly workspaces: readonly SignedInWorkspace[];
}

/** Who is signed in, and where they work. */
export type DesktopAuthState = { readonly authenticated: false } | SignedInState;

/** Where the account works; nowhere when nobody is signed in, or without a workspace. */
export const currentWorkspace = (state: DesktopAuthState | undefined): SignedInWorkspace | undefined =>
  state?.authenticated ? state.workspaces.find(({ id }) => id === state.currentWorkspaceId) : undefined;

const isTextOrAbsent = absentOr(isString);

export function isDesktopAuthState(value: unknown): value is DesktopAuthState {
  if (!isRecord(value)) return false;
  if (value["authenticated"] === false) return hasExactKeys(value, ["authenticated"]);
  return (
    value["authenticated"] === true &&
    isString(value["actorId"]) &&
    isOneOf(value["appearance"], appearances) &&
    isString(value["displayName"]) &&
    isTextOrAbsent(value["email"]) &&
    isSupportedLocale(value["locale"]) &&
    isTextOrAbsent(value["currentWorkspaceId"]) &&
    Number.isSafeInteger(value["selectionVersion"]) &&
    Array.isArray(value["workspaces"])
  );
}
