/*
 * Creates a workspace conversation through the workbench, trying again after retryable start-up
 * failures and settling races over the same session. startSession makes the attempts and, on a
 * race, hands over to waitForWorkspaceSession, which polls until the session shows up or its
 * delays run out.
 */
import { setTimeout } from "node:timers/promises";
import type { AutomationWorkspaceConversation } from "@corvane/client-sdk/automations/commands.ts";
import type { UnaskedWorkbenchRequest } from "../../workbench/ports.ts";
import type { ConversationWorkbench } from "../scope.ts";
import { isRetryableWorkspaceSessionStartup } from "../../agentRuntime/startupFailures.ts";
import { isWorkspaceSessionCreationRace } from "./failures.ts";
import { findSession } from "./runSessions.ts";

const ATTEMPT_DELAYS_MS = [0, 250, 750];
/**
 * A wait comes before each lookup, so a lost race is polled up to five times over 1,550 ms.
 */
const CREATION_RACE_DELAYS_MS = [50, 100, 200, 400, 800];

export async function waitForWorkspaceSession(
  { workbench }: { workbench: ConversationWorkbench },
  id: string,
) {
  for (const delay of CREATION_RACE_DELAYS_MS) {
    await setTimeout(delay);
    const session = await findSession(workbench, id);
    if (session) return session;
  }
  return undefined;
}

/** Opens the conversation, or finds it when another start was faster. */
export async function startSession(
  { workbench }: { readonly workbench: ConversationWorkbench },
  request: UnaskedWorkbenchRequest,
  sessionId: string,
  /** False once it is too late; fails for another member. */
  mayStart: () => Promise<boolean>,
): Promise<AutomationWorkspaceConversation | undefined> {
  const { workspaceId } = request;
  for (const [attempt, delay] of ATTEMPT_DELAYS_MS.entries()) {
    await setTimeout(delay);
    // Asked again for each attempt and only after the wait, since the answer can change in
    // between.
    if (!(await mayStart())) return undefined;
    try {
      const { id, title } = await workbench.createSession(request);
      return { sessionId: id, title: title ?? "", created: true };
    } catch (failure) {
      if (isWorkspaceSessionCreationRace(failure)) {
        const session = await waitForWorkspaceSession({ workbench }, sessionId);
        // A session found in another workspace isn't accepted; the race failure is then thrown,
        // just as when none appeared.
        if (session?.workspaceId === workspaceId)
          return { sessionId, title: session.title ?? "", created: false };
        throw failure;
      }
      // With three delays the last attempt has index 2, and its failure is thrown even if it is
      // retryable.
      if (!isRetryableWorkspaceSessionStartup(failure) || attempt === ATTEMPT_DELAYS_MS.length - 1)
        throw failure;
    }
  }
  throw new Error("WORKBENCH_SESSION_CREATE_FAILED");
}
