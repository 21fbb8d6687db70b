import { isSupportedLocale, type Locale } from "@corvane/localization/locales.ts";
import { hasExactKeys, isOneOf, isRecord } from "@corvane/client-sdk/values.ts";

export interface SignedInWorkspace {
  readonly id: string;
  readonly tenantId: string;
  readonly slug: string;
  readonly role: string;
}

export interface SignedInState {
  readonly authenticated: true;
  readonly actorId: string;
  readonly displayName: string;
  readonly email?: string;
  readonly locale: Locale;
  readonly appearance: "system" | "light" | "dark";
  readonly currentWorkspaceId?: string;
  /** Grows with every choice of a workspace, so that an older answer can be told from a newer one. */
  readonly selectionVersion: number;
  readonly workspaces: readonly SignedInWorkspace[];
}

/** Who is signed in, and where they work. */
export type DesktopAuthState = { readonly authenticated: false } | SignedInState;

const isText = (value: unknown) => typeof value === "string";
const isTextOrAbsent = (value: unknown) => value === undefined || isText(value);

export function isDesktopAuthState(value: unknown): value is DesktopAuthState {
  if (!isRecord(value)) return false;
  if (value["authenticated"] === false) return hasExactKeys(value, ["authenticated"]);
  return (
    value["authenticated"] === true &&
    isText(value["actorId"]) &&
    isOneOf(value["appearance"], ["system", "light", "dark"]) &&
    isText(value["displayName"]) &&
    isTextOrAbsent(value["email"]) &&
    isSupportedLocale(value["locale"]) &&
    isTextOrAbsent(value["currentWorkspaceId"]) &&
    Number.isSafeInteger(value["selectionVersion"]) &&
    Array.isArray(value["workspaces"])
  );
}
