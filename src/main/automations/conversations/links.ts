import type { AutomationDetail } from "@corvane/client-sdk/automations/records.ts";
import type { AutomationRun } from "@corvane/client-sdk/automations/runs.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import {
  localAutomationConversationRunKey,
  localAutomationConversationSessionId,
} from "../../../shared/automations/localConversations.ts";
import type { AutomationScope, ConversationWorkbench } from "../scope.ts";
import { findSession, holdsRun } from "./runSessions.ts";

const SESSION_LINK = "workbench-session://";

const isOwnLocalSession = (session: StoredWorkbenchSession, scope: AutomationScope): boolean =>
  sameWorkbenchOwner(scope, session.ownerScope) &&
  session.workspaceId === scope.workspaceId &&
  session.executionLocation !== "cloud" &&
  !session.remoteRecord;

/** Links each run to the conversation that it has opened on this desktop. */
export async function withConversationLinks(
  workbench: ConversationWorkbench | undefined,
  scope: AutomationScope,
  detail: AutomationDetail,
): Promise<AutomationDetail> {
  const { automation, runs } = detail;
  if (!workbench || automation.createdBy !== scope.actorId) return detail;
  const reads = new Map<string, Promise<StoredWorkbenchSession | undefined>>();
  const read = (id: string) => {
    const session =
      reads.get(id) ??
      findSession(workbench, id).catch((failure: unknown) => {
        console.warn("AUTOMATION_WORKSPACE_ARTIFACT_READ_FAILED", { sessionId: id, failure });
        return undefined;
      });
    reads.set(id, session);
    return session;
  };
  const link = async (run: AutomationRun): Promise<AutomationRun> => {
    const key = localAutomationConversationRunKey(run);
    if (key === undefined || run.artifacts.some(({ uri }) => uri.startsWith(SESSION_LINK))) return run;
    for (const id of [key, automation.id].map(localAutomationConversationSessionId)) {
      const session = await read(id);
      if (!session || !isOwnLocalSession(session, scope) || !holdsRun(session, run.id)) continue;
      const artifact = {
        id: run.id,
        artifactType: "LINK" as const,
        name: session.title?.trim() || automation.title,
        uri: SESSION_LINK + id,
        metadata: JSON.stringify({ sessionId: id }),
        createdAt: run.completedAt ?? run.createdAt,
      };
      return { ...run, artifacts: [...run.artifacts, artifact] };
    }
    return run;
  };
  return { ...detail, runs: await Promise.all(runs.map(link)) };
}
