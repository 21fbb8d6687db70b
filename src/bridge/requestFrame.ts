import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isDesktopAuthState } from "../shared/identity/authState.ts";

export type RawInvoke = (channel: string, payload?: unknown) => Promise<unknown>;

const SIGN_OUT = "identity:logout";
const SIGN_INS = new Set(["identity:password-login", "identity:verify-code", "identity:accept-invitation"]);
const FILE_BATCH = "productSettings:desensitization-invoke-file-batch";

/** A request with a file names its workspace, which the host compares with the batch's. */
type FilePayload = { readonly workspaceId: string } & Readonly<Record<string, unknown>>;

/** The transport for all of a page's requests, and the sign-in state that the page tracks. */
export interface RequestFrame {
  readonly invoke: RawInvoke;
  /** For responses that carry their error as a record, since a thrown error crosses with its message only. */
  readonly invokeMomentResult: <Result>(
    channel: string,
    payload: unknown,
    unwrap: (response: unknown) => Result,
  ) => Promise<Result>;
  /** Runs a request with a file inside a batch of them when the page names one. */
  readonly invokeFile: (channel: string, payload: FilePayload, batchId?: string) => Promise<unknown>;
  readonly onAuthRequired: (listener: () => void) => () => void;
  readonly signedOutByUser: () => boolean;
}

/** The shell may put words of its own before the host's code, so the text is searched. */
function isAuthRequiredFailure(failure: unknown): boolean {
  return /DESKTOP_AUTH_(?:REQUIRED|EXPIRED)/.test(failureText(failure));
}

function isSignedIn(result: unknown): boolean {
  return isDesktopAuthState(result) && result.authenticated;
}

export function createRequestFrame(rawInvoke: RawInvoke): RequestFrame {
  const authRequiredListeners = new Set<() => void>();
  let signedOutByUser = false;
  // Orders requests in flight against sign-out and sign-in: a failure counts only while its own stands.
  let sessionGeneration = 0;

  function notifyAuthRequired(failure: unknown, generation: number): void {
    if (signedOutByUser || generation !== sessionGeneration || !isAuthRequiredFailure(failure)) return;
    for (const listener of authRequiredListeners) listener();
  }

  const invoke: RawInvoke = async (channel, payload) => {
    const signsOut = channel === SIGN_OUT;
    if (signsOut) {
      signedOutByUser = true;
      sessionGeneration += 1;
    }
    const generation = sessionGeneration;
    try {
      const result = await rawInvoke(channel, payload);
      if (
        signedOutByUser &&
        generation === sessionGeneration &&
        SIGN_INS.has(channel) &&
        isSignedIn(result)
      ) {
        signedOutByUser = false;
        sessionGeneration += 1;
      }
      return result;
    } catch (failure) {
      if (!signsOut) notifyAuthRequired(failure, generation);
      else if (generation === sessionGeneration) signedOutByUser = false;
      throw failure;
    }
  };

  return {
    invoke,
    async invokeMomentResult(channel, payload, unwrap) {
      const generation = sessionGeneration;
      const response = await invoke(channel, payload);
      try {
        return unwrap(response);
      } catch (failure) {
        notifyAuthRequired(failure, generation);
        throw failure;
      }
    },
    invokeFile(channel, payload, batchId) {
      if (batchId === undefined) return invoke(channel, payload);
      return invoke(FILE_BATCH, { workspaceId: payload.workspaceId, batchId, channel, payload });
    },
    onAuthRequired(listener) {
      authRequiredListeners.add(listener);
      return () => authRequiredListeners.delete(listener);
    },
    signedOutByUser: () => signedOutByUser,
  };
}
