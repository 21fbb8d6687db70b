import { setTimeout } from "node:timers/promises";
import {
  CONVERSATION_INTERRUPTED,
  RUN_REPLACED,
  type AutomationRun,
} from "@corvane/client-sdk/automations/runs.ts";
import type { StopNotice } from "@corvane/client-sdk/transcript/statusNotices.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { isLocalAutomationConversation } from "../../../shared/automations/localConversations.ts";
import { automationRecoveryRunning, RUNNING_STATES } from "../recovery.ts";
import type { AutomationScope, ConversationWorkbench } from "../scope.ts";
import { report } from "./reports.ts";
import { findSession, runAtWork } from "./runSessions.ts";

const MAX_LOOKS = 50;
const LOOK_INTERVAL_MS = 200;

/** Runs go with their automation, which a work item outlives. */
export async function findRun({ api }: AutomationScope, runId: string): Promise<AutomationRun | undefined> {
  try {
    return await api.getAutomationRunV1(runId);
  } catch (failure) {
    if (failureCode(failure) === "AUTOMATION_RUN_NOT_FOUND") return undefined;
    throw failure;
  }
}

/** Returns once its agent does nothing more, or doesn't listen. */
async function stop(workbench: ConversationWorkbench, sessionId: string, notice: StopNotice): Promise<void> {
  await workbench.stop(sessionId, notice);
  for (let look = 0; look < MAX_LOOKS; look += 1) {
    const session = await findSession(workbench, sessionId);
    if (!session || !automationRecoveryRunning(session.state)) return;
    await setTimeout(LOOK_INTERVAL_MS);
  }
}

/**
 * Brings the conversations at work here in line with the control plane: that of a run which was replaced or deleted
 * stops, and a run that was given up while its computer slept counts as at work again.
 */
export async function settleConversationsAtWork(
  scope: AutomationScope,
  workbench: ConversationWorkbench,
): Promise<void> {
  const settle = async (sessionId: string) => {
    const session = await findSession(workbench, sessionId);
    const runId = session && runAtWork(session);
    if (runId === undefined) return;
    const run = await findRun(scope, runId);
    if (!run) await stop(workbench, sessionId, "AUTOMATION_DELETED");
    else if (run.failure?.code === RUN_REPLACED) await stop(workbench, sessionId, RUN_REPLACED);
    else if (run.failure?.code === CONVERSATION_INTERRUPTED) await report(scope, run, { hasBegun: true });
  };
  for (const { id } of await workbench.findSessions(scope.workspaceId, { states: RUNNING_STATES }))
    if (isLocalAutomationConversation(id))
      await settle(id).catch((failure: unknown) =>
        console.warn("AUTOMATION_CONVERSATION_NOT_SETTLED", { id, failure }),
      );
}
