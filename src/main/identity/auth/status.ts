import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { todayPartnerBackgroundVariant } from "@corvane/client-sdk/agents/digitalPartner.ts";
import type { DesktopAuthState, SignedInState } from "../../../shared/identity/authState.ts";
import { assertWorkbenchAuthentication, currentWorkbenchAccess, identityChanged } from "../ownerAccess.ts";
import type { DesktopAuthSessionStore } from "./core.ts";
import type { DesktopWorkspace } from "./desktopWorkspace.ts";
import { authFailureCode, desktopAuthFailure, isTerminalAuthFailure } from "./failures.ts";
import { sameLogicalSession, versionTag, validateSession, type LogicalSession } from "./records.ts";
import { isWorkspaceDisabled, readAuthenticatedState } from "./stateRead.ts";
import type { StoredLogin } from "./storedLogin.ts";
import type { UsableSession } from "./usableSession.ts";

/** How long an answer of the control plane counts, for services and pages that ask all the time. */
const STATUS_CACHE_MILLISECONDS = 30_000;

export const SIGNED_OUT: DesktopAuthState = { authenticated: false };

const ignore = () => undefined;

const isDamaged = (failure: unknown, code: string) =>
  failure instanceof SyntaxError || authFailureCode(failure) === code;

interface StatusParts {
  readonly client: ControlPlaneClient;
  readonly sessions: DesktopAuthSessionStore;
  readonly login: StoredLogin;
  readonly usable: UsableSession;
  readonly workspace: DesktopWorkspace;
  readonly now: () => number;
  /** Hears each state that counts from now on, and nothing when none does any more. */
  readonly remember: (state?: DesktopAuthState) => void;
}

/** Who is signed in: from this machine for the first screen, then as the control plane tells it. */
export function signedInStatus({ client, sessions, login, usable, workspace, now, remember }: StatusParts) {
  /** Grows whenever answers go out of date, the one that is on its way included. */
  let epoch = 0;
  let kept: (LogicalSession & { readonly checkedAt: number; readonly state: SignedInState }) | undefined;
  let flight: (LogicalSession & { readonly answer: Promise<DesktopAuthState | undefined> }) | undefined;

  function invalidateStatusCache(): void {
    epoch += 1;
    kept = undefined;
    flight = undefined;
    remember();
  }

  /** What can't be read says nothing about the login, but nothing that was known may be used meanwhile. */
  function refuseUnreadable(failure: unknown): never {
    invalidateStatusCache();
    throw desktopAuthFailure(failure);
  }

  /** A damaged login is removed and counts as none. */
  async function loadLogin(): Promise<LoginSession | undefined> {
    try {
      const session = await sessions.load();
      return session ? validateSession(session) : undefined;
    } catch (failure) {
      if (!isDamaged(failure, "DESKTOP_AUTH_SESSION_INVALID")) refuseUnreadable(failure);
      await login.clearSession().catch(ignore);
      return undefined;
    }
  }

  async function loadState(): Promise<DesktopAuthState | null | undefined> {
    try {
      return await sessions.loadState?.();
    } catch (failure) {
      if (!isDamaged(failure, "DESKTOP_AUTH_STATE_INVALID")) refuseUnreadable(failure);
      return undefined;
    }
  }

  async function signOutWithoutState(): Promise<DesktopAuthState> {
    await sessions.clearState?.().catch(ignore);
    return SIGNED_OUT;
  }

  /** Nothing when login or workspace have changed meanwhile: then whoever asked must ask again. */
  async function askControlPlane(stored: LoginSession): Promise<DesktopAuthState | undefined> {
    const begun = epoch;
    const chosen = workspace.desktopWorkspaceId(stored);
    const stands = async (workspaceId: string | undefined) =>
      (await login.isCurrentLogicalSession(stored)) &&
      epoch === begun &&
      workspace.desktopWorkspaceId(stored) === workspaceId;

    async function read(session: LoginSession, desktopWorkspaceId: string | undefined) {
      await usable.ensureDesktopSession(session);
      return readAuthenticatedState(client, session, {
        desktopWorkspaceId,
        known: kept && sameLogicalSession(kept, session) ? kept.state.workspaces : [],
        async selectForAccount(workspaceId, selectionVersion) {
          const select = async () => {
            if (!(await stands(chosen))) return;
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
      if (!(await stands(chosen))) return undefined;
      workspace.rememberDesktopWorkspaceSelection(stored, state.currentWorkspaceId);
      await sessions.saveState?.(state).catch(ignore);
      if (!(await stands(state.currentWorkspaceId))) return undefined;
      remember(state);
      kept = { actorId: stored.actorId, sessionId: stored.sessionId, checkedAt: now(), state };
      return state;
    } catch (failure) {
      if (isTerminalAuthFailure(failure)) {
        return (await login.clearSessionIfCurrent(stored)) ? SIGNED_OUT : undefined;
      }
      if (await login.isCurrentLogicalSession(stored)) throw desktopAuthFailure(failure);
      return undefined;
    }
  }

  /** Whoever asks at the same time gets the same answer. */
  function askOnce(session: LoginSession): Promise<DesktopAuthState | undefined> {
    if (flight && sameLogicalSession(flight, session)) return flight.answer;
    const { actorId, sessionId } = session;
    const answer = askControlPlane(session).finally(() => {
      if (flight?.answer === answer) flight = undefined;
    });
    flight = { actorId, sessionId, answer };
    return answer;
  }

  function keptState(session: LoginSession): SignedInState | undefined {
    if (!kept || !sameLogicalSession(kept, session)) return undefined;
    const age = now() - kept.checkedAt;
    return age >= 0 && age < STATUS_CACHE_MILLISECONDS ? kept.state : undefined;
  }

  async function status(): Promise<DesktopAuthState> {
    const session = await loadLogin();
    if (!session) {
      if (currentWorkbenchAccess()) throw identityChanged();
      invalidateStatusCache();
      return signOutWithoutState();
    }
    assertWorkbenchAuthentication(session.actorId, session.sessionId);
    return keptState(session) ?? (await askOnce(session)) ?? status();
  }

  /** The last state that was kept on this machine; uses no network. */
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
    remember(state);
    return { ...state, partnerBackgroundVariant: todayPartnerBackgroundVariant(actorId, sessionId) };
  }

  return {
    restore,
    status,
    invalidateStatusCache,
    cachedStatus: (): SignedInState | undefined => kept?.state,

    refreshStatus: (): Promise<DesktopAuthState> => {
      invalidateStatusCache();
      return status();
    },
  };
}
