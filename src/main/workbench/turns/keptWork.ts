import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { requireWorkspaceId } from "../engine/validation.ts";
import { loadWorkspaceSessions } from "../queries/sessionLists.ts";
import { belongsToProject, isBusy } from "../records/deletion.ts";
import type { SessionHead } from "../records/liveSession.ts";

function end(engine: WorkbenchEngine, session: SessionHead): void {
  const { agenticSessionId, remoteRecord } = session;
  // Of a project, the page may not have listed a conversation that is at work.
  if (agenticSessionId === undefined || remoteRecord || isBusy(engine, session)) return;
  engine.cli.endKeptWork(agenticSessionId);
}

/** Ends the commands and connectors that run on for a conversation which its user no longer sees. */
export async function endKeptWork(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  end(engine, await engine.records.requireSummary(sessionId));
}

export async function endKeptWorkOfProject(
  engine: WorkbenchEngine,
  { workspaceId, directory }: WorkbenchDirectoryRequest,
): Promise<void> {
  requireWorkspaceId(workspaceId);
  for (const session of await loadWorkspaceSessions(engine, workspaceId))
    if (belongsToProject(session, directory)) end(engine, session);
}
