import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { isRefusedAsDeleted } from "@corvane/client-sdk/identity/deletion.ts";
import { assertWorkbenchAuthentication, identityChanged } from "../ownerAccess.ts";
import type { DesktopAuthCollaborators, DesktopAuthSessionStore } from "./core.ts";
import { isTerminalAuthFailure, refusesToken } from "./failures.ts";
import { sameLogicalSession, sameSessionVersion, validateSession, type LogicalSession } from "./records.ts";
import type { StoredLogin } from "./storedLogin.ts";

const REFRESH_MARGIN_MS = 30_000;

const loginRequired = () => new Error("DESKTOP_AUTH_REQUIRED");

const assertBoundTo = ({ actorId, sessionId }: LogicalSession) =>
  assertWorkbenchAuthentication(actorId, sessionId);

/** Keeps the login fit for use: its tokens fresh, and this desktop bound to it. */
export function usableSession(
  client: ControlPlaneClient,
  sessions: DesktopAuthSessionStore,
  login: StoredLogin,
  now: () => number,
  deleted?: DesktopAuthCollaborators["deleted"],
) {
  let refresh: { readonly refreshToken: string; readonly result: Promise<LoginSession> } | undefined;
  /** Requests that were sent with it may still be refused. */
  let replaced: LoginSession | undefined;
  let binding: (LogicalSession & { readonly call: Promise<void> }) | undefined;

  async function requireStoredSession(): Promise<LoginSession> {
    const session = await sessions.load();
    if (!session) throw loginRequired();
    return session;
  }

  const isOver = (session: LoginSession) => Date.parse(session.refreshExpiresAt) <= now();

  async function rotateTokens(session: LoginSession): Promise<LoginSession> {
    const refreshed = client.refreshSessionV1({ secret: session.refreshToken });
    const next = validateSession(
      await refreshed.catch(async (failure: unknown) => {
        // On another desktop.
        if (isRefusedAsDeleted(failure)) await deleted?.({ actorId: session.actorId });
        throw failure;
      }),
    );
    if (!sameLogicalSession(next, session)) throw identityChanged();
    replaced = session;
    const stored = await login.replaceSessionIfCurrent(session, next);
    if (!stored) throw loginRequired();
    return stored;
  }

  /** One refresh shared by all callers. A failed one loses only the response: the retry is identical. */
  function refreshOnce(session: LoginSession): Promise<LoginSession> {
    const { refreshToken } = session;
    if (refresh?.refreshToken === refreshToken) return refresh.result;
    const result = rotateTokens(session).finally(() => {
      if (refresh?.result === result) refresh = undefined;
    });
    refresh = { refreshToken, result };
    return result;
  }

  /** `force` is for an access token that was refused although its time is not up. */
  async function refreshIfNeeded(session: LoginSession, force = false): Promise<LoginSession> {
    validateSession(session);
    if (!force && Date.parse(session.accessExpiresAt) > now() + REFRESH_MARGIN_MS) return session;
    const stored = await requireStoredSession();
    // The caller's copy is out of date, and its refresh token spent.
    if (!sameLogicalSession(stored, session)) return requireSession();
    if (!sameSessionVersion(stored, session)) return refreshIfNeeded(stored);
    if (!isOver(session)) return refreshOnce(session);
    if (await login.clearSessionIfCurrent(session)) throw new Error("DESKTOP_AUTH_EXPIRED");
    return requireSession();
  }

  /** Registers the login as this desktop's with the control plane, once per run. */
  async function ensureDesktopSession(session: LoginSession): Promise<void> {
    if (!binding || !sameLogicalSession(binding, session)) {
      const { actorId, sessionId, accessToken } = session;
      const call = client.bindDesktopSessionV2(accessToken).catch((failure: unknown) => {
        if (binding?.call === call) binding = undefined;
        throw failure;
      });
      binding = { actorId, sessionId, call };
    }
    await binding.call;
    if (!(await login.isCurrentLogicalSession(session))) throw identityChanged();
  }

  async function requireSession(): Promise<LoginSession> {
    const stored = await requireStoredSession();
    assertBoundTo(stored);
    const session = await refreshIfNeeded(stored);
    await ensureDesktopSession(session);
    assertBoundTo(session);
    return session;
  }

  type Read<Value> = (session: LoginSession) => Promise<Value>;

  /** What is read for one account never reaches a caller when another has signed in meanwhile. */
  async function readAs<Value>(session: LoginSession, read: Read<Value>): Promise<Value> {
    if (!(await login.isCurrentLogicalSession(session))) throw identityChanged();
    assertBoundTo(session);
    const value = await read(session);
    if (!(await login.isCurrentLogicalSession(session))) throw identityChanged();
    return value;
  }

  /** Reads once more, with a new access token, when the control plane has refused the session's. */
  async function readWithSessionRetry<Value>(session: LoginSession, read: Read<Value>): Promise<Value> {
    try {
      return await readAs(session, read);
    } catch (refusal) {
      if (!refusesToken(refusal)) throw refusal;
      let current = await sessions.load();
      if (!current || !sameLogicalSession(current, session)) throw identityChanged();
      try {
        const next = await refreshIfNeeded(current, current.accessToken === session.accessToken);
        if (!sameLogicalSession(next, session)) throw identityChanged();
        current = next;
        if (next.accessToken === session.accessToken) throw refusal;
        return await readAs(next, read);
      } catch (failure) {
        if (isTerminalAuthFailure(failure)) await login.clearSessionIfCurrent(current);
        throw failure;
      }
    }
  }

  return {
    refreshIfNeeded,
    ensureDesktopSession,
    requireSession,
    readWithSessionRetry,

    /** Another token for a request that was refused for this one alone; none if the login is over, or isn't this one. */
    renewAccessToken: async (
      refused: string,
      readRefusal: () => Promise<unknown>,
    ): Promise<string | undefined> => {
      const stored = await sessions.load();
      const sender = [stored, replaced].find((each) => each?.accessToken === refused);
      if (!stored || !sender || !sameLogicalSession(stored, sender)) return undefined;
      if (!refusesToken(await readRefusal().catch(() => undefined))) return undefined;
      try {
        const next = await refreshIfNeeded(stored, sender === stored);
        return sameLogicalSession(next, sender) ? next.accessToken : undefined;
      } catch (failure) {
        if (isTerminalAuthFailure(failure)) return undefined;
        throw failure;
      }
    },

    loadAccessToken: async (): Promise<string> => (await requireSession()).accessToken,

    readWithAccessToken: async <Value>(read: (accessToken: string) => Promise<Value>): Promise<Value> =>
      readWithSessionRetry(await requireSession(), ({ accessToken }) => read(accessToken)),

    /**
     * Only a commit that was refused for its token is made again; one whose outcome is unknown is the
     * caller's to keep.
     */
    commitAttachmentWithAccessToken: async <Value>(
      commit: (accessToken: string, actorId: string) => Promise<Value>,
    ): Promise<Value> =>
      readWithSessionRetry(await requireSession(), ({ accessToken, actorId }) =>
        commit(accessToken, actorId),
      ),

    /** Which login this is, without the network; it gives no right to anything. */
    localSessionIdentity: async (): Promise<LogicalSession> => {
      const session = validateSession(await requireStoredSession());
      if (isOver(session)) throw loginRequired();
      assertBoundTo(session);
      const { actorId, sessionId } = session;
      return { actorId, sessionId };
    },
  };
}

export type UsableSession = ReturnType<typeof usableSession>;
