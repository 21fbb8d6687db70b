import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { HostThread } from "../../threads/hostThread.ts";
import type { ContextRecovery } from "./contextRecovery.thread.ts";
import type { ContextPlaces } from "./recoverContext.ts";

/** Reading and writing the memory of a long conversation takes its time, and the others go on meanwhile. */
const thread = new HostThread<ContextRecovery>("contextRecovery", import.meta.url);

export interface ContextRecoveryOptions extends ContextPlaces {
  /** With its complete history. */
  readonly session: StoredWorkbenchSession;
}

/** Has the agent remember a stored conversation, and gives the agent session to load. */
export const restoreWorkbenchContext = ({ session, ...places }: ContextRecoveryOptions): Promise<string> =>
  thread.call("recoverContext", session, places);

export const removeWorkbenchContext = (
  ...values: Parameters<ContextRecovery["removeContext"]>
): Promise<void> => thread.call("removeContext", ...values);
