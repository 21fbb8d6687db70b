import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { todayPartnerBackgroundVariant } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { DesktopAuthState, SignedInState } from "../../../shared/identity/authState.ts";
import {
  assertWorkbenchAuthentication,
  currentWorkbenchAccess,
  identityChanged,
  withoutWorkbenchAccess,
} from "../ownerAccess.ts";
import type { DesktopAuthSessionStore } from "./core.ts";
import type { DesktopWorkspace } from "./desktopWorkspace.ts";
import { authFailureCode, desktopAuthFailure, isTerminalAuthFailure } from "./failures.ts";
import { sameLogicalSession, versionTag, validateSession, type LogicalSession } from "./records.ts";
import { isWorkspaceDisabled, readAuthenticatedState } from "./stateRead.ts";
import type { StoredLogin } from "./storedLogin.ts";
import type { UsableSession } from "./usableSession.ts";

/** How long a control plane response is cached, for services and pages that poll. */
const STATUS_CACHE_MILLISECONDS = 30_000;

/** How soon work on local data asks again for a state that could not be read. */
const BACKGROUND_RETRY_MILLISECONDS = 5000;

export const SIGNED_OUT: DesktopAuthState = { authenticated: false };

const ignore = () => undefined;

const isCorrupt = (failure: unknown, code: string) =>
  failure instanceof SyntaxError || authFailureCode(failure) === code;

interface StatusParts {
  readonly client: ControlPlaneClient;
  readonly sessions: DesktopAuthSessionStore;
  readonly login: StoredLogin;
  readonly usable: UsableSession;
  readonly workspace: DesktopWorkspace;
  readonly now: () => number;
  /** Called with each new valid state, and with nothing when the state is invalidated. */
  readonly remember: (state?: DesktopAuthState) => void;
}

/** Who is signed in: from local storage for the first screen, then from the control plane. */
export function signedInStatus({ client, sessions, login, usable, workspace, now, remember }: StatusParts) {
  /** Incremented whenever responses become stale, including the one in flight. */
  let epoch = 0;
  let cached: (LogicalSession & { readonly checkedAt: number; readonly state: SignedInState }) | undefined;
  /** The last valid state, of whatever age. */
  let latest: (LogicalSession & { readonly state: SignedInState }) | undefined;
  let refreshedInBackgroundAt = -Infinity;
  let inFlight: (LogicalSession & { readonly result: Promise<DesktopAuthState | undefined> }) | undefined;

  function invalidateStatusCache(): void {
    epoch += 1;
    cached = undefined;
    inFlight = undefined;
    refreshedInBackgroundAt = -Infinity;
    remember();
  }

  function accept({ actorId, sessionId }: LogicalSession, state: SignedInState): void {
    latest = { actorId, sessionId, state };
    remember(state);
  }

  /** A read error says nothing about the login, but the cached state must not be used meanwhile. */
  function refuseUnreadable(failure: unknown): never {
    invalidateStatusCache();
    throw desktopAuthFailure(failure);
  }

  /** A corrupt login is removed and treated as absent. */
  async function loadLogin(): Promise<LoginSession | undefined> {
    try {
      const session = await sessions.load();
      return session ? validateSession(session) : undefined;
    } catch (failure) {
      if (!isCorrupt(failure, "DESKTOP_AUTH_SESSION_INVALID")) refuseUnreadable(failure);
      await login.clearSession().catch(ignore);
      return undefined;
    }
  }

  async function loadState(): Promise<DesktopAuthState | null | undefined> {
    try {
      return await sessions.loadState?.();
    } catch (failure) {
      if (!isCorrupt(failure, "DESKTOP_AUTH_STATE_INVALID")) refuseUnreadable(failure);
      return undefined;
    }
  }

  async function signOutWithoutState(): Promise<DesktopAuthState> {
    await sessions.clearState?.().catch(ignore);
    return SIGNED_OUT;
  }

  /** Returns nothing if the login or workspace changed meanwhile; the caller must then retry. */
  async function fetchState(stored: LoginSession): Promise<DesktopAuthState | undefined> {
    const startEpoch = epoch;
    const chosen = workspace.desktopWorkspaceId(stored);
    const isStillCurrent = async (workspaceId: string | undefined) =>
      (await login.isCurrentLogicalSession(stored)) &&
      epoch === startEpoch &&
      workspace.desktopWorkspaceId(stored) === workspaceId;

    async function read(session: LoginSession, desktopWorkspaceId: string | undefined) {
      await usable.ensureDesktopSession(session);
      return readAuthenticatedState(client, session, {
        desktopWorkspaceId,
        known: cached && sameLogicalSession(cached, session) ? cached.state.workspaces : [],
        async selectForAccount(workspaceId, selectionVersion) {
          const select = async () => {
            if (!(await isStillCurrent(chosen))) return;
            await client.selectWorkspaceV1(workspaceId, versionTag(selectionVersion), session.accessToken);
          };
          // The state is right without it: the next reading tries again.
          await workspace.serializeWorkspaceSelection(select).catch(ignore);
        },
      });
    }

    try {
      const state = await usable.readWithSessionRetry(await usable.refreshIfNeeded(stored), (session) =>
        read(session, chosen).catch((failure: unknown) => {
          // It was disabled while the state was read.
          if (isWorkspaceDisabled(failure)) return read(session, undefined);
          throw failure;
        }),
      );
      if (!(await isStillCurrent(chosen))) return undefined;
      workspace.rememberDesktopWorkspaceSelection(stored, state.currentWorkspaceId);
      await sessions.saveState?.(state).catch(ignore);
      if (!(await isStillCurrent(state.currentWorkspaceId))) return undefined;
      accept(stored, state);
      cached = { actorId: stored.actorId, sessionId: stored.sessionId, checkedAt: now(), state };
      return state;
    } catch (failure) {
      if (isTerminalAuthFailure(failure)) {
        return (await login.clearSessionIfCurrent(stored)) ? SIGNED_OUT : undefined;
      }
      if (await login.isCurrentLogicalSession(stored)) throw desktopAuthFailure(failure);
      return undefined;
    }
  }

  /** Concurrent callers share one request. */
  function fetchStateOnce(session: LoginSession): Promise<DesktopAuthState | undefined> {
    if (inFlight && sameLogicalSession(inFlight, session)) return inFlight.result;
    const { actorId, sessionId } = session;
    const result = fetchState(session).finally(() => {
      if (inFlight?.result === result) inFlight = undefined;
    });
    inFlight = { actorId, sessionId, result };
    return result;
  }

  function cachedState(session: LoginSession): SignedInState | undefined {
    if (!cached || !sameLogicalSession(cached, session)) return undefined;
    const age = now() - cached.checkedAt;
    return age >= 0 && age < STATUS_CACHE_MILLISECONDS ? cached.state : undefined;
  }

  async function status(): Promise<DesktopAuthState> {
    const session = await loadLogin();
    if (!session) {
      if (currentWorkbenchAccess()) throw identityChanged();
      invalidateStatusCache();
      return signOutWithoutState();
    }
    assertWorkbenchAuthentication(session.actorId, session.sessionId);
    return cachedState(session) ?? (await fetchStateOnce(session)) ?? status();
  }

  /** The last state stored on this machine; uses no network. */
  async function restore(): Promise<DesktopAuthState> {
    const session = await loadLogin();
    if (!session) return signOutWithoutState();
    const { actorId, sessionId } = session;
    if (Date.parse(session.refreshExpiresAt) <= now()) {
      await login.clearSessionIfCurrent(session).catch(ignore);
      return SIGNED_OUT;
    }
    const state = await loadState();
    if (!(await login.isCurrentLogicalSession(session))) return restore();
    if (!state?.authenticated || state.actorId !== actorId) return signOutWithoutState();
    workspace.rememberDesktopWorkspaceSelection(session, state.currentWorkspaceId);
    const restored = {
      ...state,
      partnerBackgroundVariant: todayPartnerBackgroundVariant(actorId, sessionId),
    };
    accept(session, restored);
    return restored;
  }

  function refreshInBackground(session: LoginSession): void {
    const age = now() - refreshedInBackgroundAt;
    if (cachedState(session) || (age >= 0 && age < BACKGROUND_RETRY_MILLISECONDS)) return;
    refreshedInBackgroundAt = now();
    void withoutWorkbenchAccess(status).catch(ignore);
  }

  /**
   * For work on what this computer stores. It waits for the control plane only until that has answered
   * once, and notices what was changed elsewhere a moment later.
   */
  async function localStatus(): Promise<DesktopAuthState> {
    const session = await loadLogin();
    if (!session || Date.parse(session.refreshExpiresAt) <= now()) return status();
    assertWorkbenchAuthentication(session.actorId, session.sessionId);
    if (!latest || !sameLogicalSession(latest, session)) await restore();
    if (!latest || !sameLogicalSession(latest, session)) return status();
    const { state } = latest;
    const currentWorkspaceId = workspace.desktopWorkspaceId(session);
    // The user has just moved to a workspace that is not listed yet.
    if (!state.workspaces.some(({ id }) => id === currentWorkspaceId)) return status();
    refreshInBackground(session);
    return { ...state, currentWorkspaceId };
  }

  return {
    restore,
    status,
    localStatus,
    invalidateStatusCache,
    cachedStatus: (): SignedInState | undefined => cached?.state,

    /** The next `status` asks the control plane; until it has answered, what is known stays valid. */
    async expireStatus(): Promise<void> {
      if (cached) cached = { ...cached, checkedAt: -Infinity };
    },

    refreshStatus: (): Promise<DesktopAuthState> => {
      invalidateStatusCache();
      return status();
    },
  };
}
