import type { Locale, MessageKey } from "@corvane/localization";
import type { Appearance, DesktopAuthState, SignedInState } from "../../shared/identity/authState.ts";
import type { DesktopNotificationOpenRequest } from "../../shared/notifications/notificationOpen.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";
import type { DesktopAccountProfile } from "../../shared/identity/types.ts";
import type { DesktopApplicationInformation } from "../../shared/shell/appRequests.ts";

/** What the main window's page knows. Nothing of it outlives the page. */
export interface FrameState {
  /** As last reported by the host; undefined until then. */
  readonly auth?: DesktopAuthState;
  readonly locale: Locale;
  readonly appearance: Appearance;
  readonly applicationInfo?: DesktopApplicationInformation;
  /** Those that nothing has opened yet; undefined until they are fetched from the host. */
  readonly pendingDeepLinks?: readonly DeepLink[];
  /** The latest click on a system notification, until its target is open. */
  readonly pendingNotificationOpen?: DesktopNotificationOpenRequest;
  /** What the login screen says first. */
  readonly loginError?: MessageKey;
  /** The account that has answered its invitations since it signed in. */
  readonly personalInvitationsDoneFor?: string;
  /** Where the user has been introduced to the digital partner, or didn't need to be. */
  readonly personalizationDoneScopes: ReadonlySet<string>;
  /** Of the workspace that was made last. */
  readonly createdWorkspaceOnboardingScope?: string;
  readonly replayingPersonalization: boolean;
  /** The workspace screens over the shell. */
  readonly workspaceOverlay?: "select" | "create";
  /** The name of a workspace that the user has lost without doing so, until they have been told. */
  readonly lostWorkspace?: string | undefined;
  readonly logoutPending: boolean;
  readonly windowMaximized: boolean;
  /** Raised by each change of language, appearance or profile that was made here. */
  readonly preferenceRevision: number;
}

export const accountOf = (auth: DesktopAuthState | undefined): SignedInState | undefined =>
  auth?.authenticated ? auth : undefined;

/** Whoever signs in next goes through all that comes before the workspace. */
const everyGateAgain = {
  workspaceOverlay: undefined,
  personalInvitationsDoneFor: undefined,
  personalizationDoneScopes: new Set<string>(),
  createdWorkspaceOnboardingScope: undefined,
  replayingPersonalization: false,
};

/** Identifies user and workspace: a request made in one scope is void in another. */
export function scopeOf(auth: DesktopAuthState | undefined): string | undefined {
  const account = accountOf(auth);
  return account?.currentWorkspaceId && `${account.actorId}:${account.currentWorkspaceId}`;
}

/** The page after somebody signed in or out, or went to another workspace. */
export function withAuth(state: FrameState, next: DesktopAuthState): FrameState {
  const leavesWorkspace = scopeOf(state.auth) !== undefined;
  const changesActor = accountOf(state.auth)?.actorId !== accountOf(next)?.actorId;
  return {
    ...state,
    auth: next,
    loginError: undefined,
    lostWorkspace: undefined,
    ...(leavesWorkspace && changesActor && { pendingDeepLinks: [], pendingNotificationOpen: undefined }),
    ...(!next.authenticated && everyGateAgain),
  };
}

/** The page after the user saved the profile. */
export function withProfile(state: FrameState, profile: DesktopAccountProfile): FrameState {
  const preferenceRevision = state.preferenceRevision + 1;
  const account = accountOf(state.auth);
  if (!account) return { ...state, preferenceRevision };
  const { avatar, avatarPreset, gender } = profile;
  const displayName = profile.displayName || account.displayName;
  return { ...state, preferenceRevision, auth: { ...account, avatar, avatarPreset, displayName, gender } };
}
