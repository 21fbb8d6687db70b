import { failureChain } from "@corvane/client-sdk/errors/failures.ts";
import { isDesktopAuthState } from "../../shared/identity/authState.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import type { RequestRow } from "../requestRows.ts";
import { refusesToken } from "./auth/failures.ts";
import { sameLogicalSession } from "./auth/records.ts";
import { reconcileDesktopHostInBackground } from "./hostBinding.ts";
import { identityChanged } from "./ownerAccess.ts";
import { refreshDesktopIdentityState } from "./workspaceLifecycle.ts";

/**
 * The session may have been ended elsewhere, and any request may be the first to detect it. Its page then
 * learns that nobody is signed in. Whoever still is has a new token by then and can try again.
 */
async function noticeEndedSession(dependencies: DesktopShellDependencies, failure: unknown): Promise<never> {
  if (!failureChain(failure).some(refusesToken)) throw failure;
  const state = await refreshDesktopIdentityState(dependencies).catch(() => undefined);
  if (state?.authenticated !== false) throw failure;
  reconcileDesktopHostInBackground(dependencies, state);
  throw new Error("DESKTOP_AUTH_EXPIRED", { cause: failure });
}

/** The row's result is delivered only to the login that requested it. */
export const withinSession = ({ handler, ...row }: RequestRow): RequestRow => ({
  ...row,
  handler: (context) => {
    const { dependencies } = context;
    const handle = handler(context);
    const currentSession = () => dependencies.identity?.localSessionIdentity?.().catch(() => undefined);
    return async (payload) => {
      const requestSession = currentSession();
      const result = await handle(payload).catch((failure: unknown) =>
        noticeEndedSession(dependencies, failure),
      );
      // This one reports who is signed in now.
      if (isDesktopAuthState(result)) return result;
      const [before, after] = [await requestSession, await currentSession()];
      if (before && !(after && sameLogicalSession(before, after))) throw identityChanged();
      return result;
    };
  },
});
