import type { LoginSession } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { DesktopAuthSessionStore } from "./core.ts";
import { sameLogicalSession, sameSessionVersion, type LogicalSession } from "./records.ts";

/**
 * Every write of the login goes through here, one after the other, and looks at what is stored when its
 * turn comes: an older request never writes over a newer login.
 */
export function storedLogin(sessions: DesktopAuthSessionStore, changed: () => void) {
  const serialized = createSerialQueue();

  /** For questions to which a login that can't be read is as good as none. */
  const readable = () => sessions.load().catch(() => null);

  async function clear(): Promise<void> {
    await sessions.clear();
    changed();
  }

  return {
    saveSession: (session: LoginSession): Promise<void> =>
      serialized(async () => {
        await sessions.save(session);
        changed();
      }),

    clearSession: (): Promise<void> => serialized(clear),

    /** For a closed account. Returns false, and clears nothing, if another account has signed in since. */
    clearSessionOfActor: (actorId: string): Promise<boolean> =>
      serialized(async () => {
        const stored = await readable();
        if (stored && stored.actorId !== actorId) return false;
        await clear();
        return true;
      }),

    /** Returns whether it was still there to clear. */
    clearSessionIfCurrent: (expected: LoginSession): Promise<boolean> =>
      serialized(async () => {
        const stored = await readable();
        if (!stored || !sameSessionVersion(stored, expected)) return false;
        await clear();
        return true;
      }),

    /** For new tokens of the same login. Returns what is stored afterwards. */
    replaceSessionIfCurrent: (
      expected: LoginSession,
      replacement: LoginSession,
    ): Promise<LoginSession | null> =>
      serialized(async () => {
        const stored = await sessions.load();
        if (!stored || !sameSessionVersion(stored, expected)) return stored;
        await sessions.save(replacement);
        return replacement;
      }),

    async isCurrentLogicalSession(session: LogicalSession): Promise<boolean> {
      const stored = await readable();
      return stored !== null && sameLogicalSession(stored, session);
    },
  };
}

export type StoredLogin = ReturnType<typeof storedLogin>;
