import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { requireWorkspaceId } from "../engine/validation.ts";
import { loadWorkspaceSessions } from "../queries/sessionLists.ts";
import { belongsToProject, isAtWork, loadSettled } from "../records/deletion.ts";
import type { SessionHead } from "../records/liveSession.ts";

async function end(engine: WorkbenchEngine, { id }: SessionHead): Promise<void> {
  const session = await loadSettled(engine, id);
  // Of a project, the page may not have listed a conversation that is at work.
  if (session?.agenticSessionId === undefined || session.remoteRecord || isAtWork(engine, session)) return;
  engine.cli.endKeptWork(session.agenticSessionId);
}

/** Ends the commands and connectors that run on for a conversation which its user no longer sees. */
export async function endKeptWork(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  await end(engine, await engine.records.requireSummary(sessionId));
}

export async function endKeptWorkOfProject(
  engine: WorkbenchEngine,
  { workspaceId, directory }: WorkbenchDirectoryRequest,
): Promise<void> {
  requireWorkspaceId(workspaceId);
  const sessions = await loadWorkspaceSessions(engine, workspaceId);
  await Promise.all(
    sessions.filter((session) => belongsToProject(session, directory)).map((session) => end(engine, session)),
  );
}
