import type { WorkbenchDirectoryRequest } from "../../../shared/workbench/inputs.ts";
import type { StoredWorkbenchSession } from "@corvane/client-sdk/workbench/sessions.ts";
import { authorizeRequestDirectory, authorizeSessionDirectory } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import { requireSessionId } from "../engine/validation.ts";
import { requireWorkbenchSessionTitle } from "../run/titles.ts";
import type { SessionHead } from "./liveSession.ts";

/** Sets fields and saves at once, unless they already have these values. */
async function edit(
  engine: WorkbenchEngine,
  sessionId: string,
  fields: Partial<SessionHead>,
): Promise<StoredWorkbenchSession> {
  const { head } = await engine.records.require(sessionId);
  const session = await engine.records.mutate(head, (latest) => {
    const isSame = Object.entries(fields).every(
      ([field, value]) => latest.head[field as keyof SessionHead] === value,
    );
    return isSame ? undefined : { fields: { ...fields, updatedAt: engine.now() } };
  });
  await engine.records.writes.flush(sessionId);
  return session.snapshot();
}

export async function renameSession(
  engine: WorkbenchEngine,
  sessionId: string,
  title: string,
): Promise<StoredWorkbenchSession> {
  requireSessionId(sessionId);
  return edit(engine, sessionId, { title: requireWorkbenchSessionTitle(title), titleStatus: "manual" });
}

export const updateDesensitizationEnabled = (
  engine: WorkbenchEngine,
  sessionId: string,
  enabled: boolean,
): Promise<StoredWorkbenchSession> => edit(engine, sessionId, { desensitizationEnabled: enabled });

export async function saveSessionToProject(
  engine: WorkbenchEngine,
  sessionId: string,
  project: WorkbenchDirectoryRequest,
): Promise<StoredWorkbenchSession> {
  const session = await engine.records.requireSummary(sessionId);
  if (project.workspaceId !== session.workspaceId) throw new Error("WORKBENCH_STORE_SCOPE_VIOLATION");
  const directory = await authorizeRequestDirectory(engine, project);
  return edit(engine, sessionId, {
    projectLink: { directory, directoryBookmark: project.directoryBookmark },
  });
}

export async function openSessionDirectory(engine: WorkbenchEngine, sessionId: string): Promise<void> {
  const session = await engine.records.requireSummary(sessionId);
  const port = engine.ports.resourcePort;
  if (!port) throw new Error("IPC_CAPABILITY_UNAVAILABLE");
  await port.openDirectory(await authorizeSessionDirectory(engine, session), session.directoryBookmark);
}
