import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import { recordDesktopError } from "../diagnostics/log.ts";

/** Host work that belongs to the signed-in user, and is handed over when the user changes. */
export interface IdentityFollower {
  /** Recorded when it fails and no request waits for it. */
  readonly failureCode: string;
  /** Recorded in its place when no request has caused the change. */
  readonly changeFailureCode?: string;
  /** The requests that do not wait for it; all others do, and fail with it. Left out, none waits. */
  readonly unawaitedBy?: readonly string[];
  /** On a change that no request has caused, it starts after the page has been notified instead of before. */
  readonly afterPush?: boolean;
  /** `routine`: a poll or a check has found the state, and no request of the user. */
  reconcile(state: DesktopAuthState, routine: boolean): unknown;
}

const STATUS = "identity:status";
/** It tells a page what the followers have known before. */
const LOCAL_STATUS = "identity:local-status";

/** Other responses of the identity group, such as a login policy, are not states. */
export function isDesktopAuthStateResult(value: unknown): value is DesktopAuthState {
  if (!isRecord(value)) return false;
  const { authenticated, actorId, workspaces } = value;
  return (
    authenticated === false ||
    (authenticated === true && typeof actorId === "string" && Array.isArray(workspaces))
  );
}

/** Starts the followers around the push to the page, and waits for none. */
export function announceIdentity(
  followers: readonly IdentityFollower[],
  state: DesktopAuthState,
  push: () => unknown,
): void {
  const start = (follower: IdentityFollower) =>
    void (async () => follower.reconcile(state, true))().catch((failure: unknown) =>
      recordDesktopError(follower.changeFailureCode ?? follower.failureCode, failure),
    );
  followers.filter(({ afterPush }) => !afterPush).forEach(start);
  push();
  followers.filter(({ afterPush }) => afterPush).forEach(start);
}

/** Notifies the followers, in order, of each signed-in state that a request returned. */
export function followIdentity(
  followers: readonly IdentityFollower[],
): (channel: string, result: unknown) => Promise<void> {
  /** Pages poll the state constantly; an unchanged one is skipped. */
  let last: string | undefined;
  return async (channel, result) => {
    if (!channel.startsWith("identity:") || channel === LOCAL_STATUS || !isDesktopAuthStateResult(result))
      return;
    const text = JSON.stringify(result);
    if (channel === STATUS && text === last) return;
    last = text;
    const tryAgain = () => {
      if (last === text) last = undefined;
    };
    for (const follower of followers) {
      const { failureCode, unawaitedBy } = follower;
      const step = Promise.resolve().then(() => follower.reconcile(result, channel === STATUS));
      if (unawaitedBy && !unawaitedBy.includes(channel)) {
        await step.catch((failure: unknown) => {
          tryAgain();
          throw failure;
        });
        continue;
      }
      step.catch((failure: unknown) => {
        tryAgain();
        recordDesktopError(failureCode, failure, { route: channel });
      });
    }
  };
}
