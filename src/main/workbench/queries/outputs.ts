import type { WorkbenchOutputFile, WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import { authorizeSessionDirectory } from "../engine/resolvers.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { SessionHead } from "../records/liveSession.ts";

const emptyOutputs = ({ updatedAt }: SessionHead): WorkbenchOutputSnapshot => ({
  revision: 0,
  capturedAt: updatedAt,
  freshness: "reported",
  files: [],
  subagents: [],
  processes: [],
  browsers: [],
  sources: [],
});

async function missingFiles(
  engine: WorkbenchEngine,
  session: SessionHead,
  outputFiles: readonly WorkbenchOutputFile[],
): Promise<WorkbenchOutputFile[]> {
  const port = engine.ports.resourcePort;
  if (!port) return [];
  // Those that the agent has deleted are to be missing, and stay named.
  const files = outputFiles.filter(({ change }) => change !== "deleted");
  const exists = await Promise.all(
    files.map(({ path }) => port.exists(session.directory, session.directoryBookmark, path)),
  );
  const missing = files.filter((_, index) => !exists[index]);
  if (missing.length === 0) return [];
  // On an unplugged disk, or without the grant, every file looks deleted.
  return authorizeSessionDirectory(engine, session).then(
    () => missing,
    () => [],
  );
}

/** The session's outputs, without the files that have disappeared from its directory. */
export async function outputs(engine: WorkbenchEngine, sessionId: string): Promise<WorkbenchOutputSnapshot> {
  const { records, sessions } = engine;
  const session = await records.requireSummary(sessionId);
  const snapshot =
    !records.cached(sessionId) && sessions.loadOutputs
      ? await sessions.loadOutputs(sessionId)
      : session.outputs;
  if (!snapshot) return emptyOutputs(session);
  const missing = await missingFiles(engine, session, snapshot.files);
  if (missing.length === 0) return snapshot;
  const { head } = await records.mutate(session, ({ head: { outputs: current } }) => {
    // A file that was written again since the check stays.
    const files = current?.files.filter(
      (file) =>
        !missing.some(
          ({ id, path, updatedAt }) => id === file.id && path === file.path && updatedAt === file.updatedAt,
        ),
    );
    if (!current || !files || files.length === current.files.length) return undefined;
    return {
      fields: {
        outputs: {
          ...current,
          files,
          revision: current.revision + 1,
          capturedAt: Math.max(current.capturedAt, engine.now()),
        },
      },
    };
  });
  return head.outputs ?? emptyOutputs(head);
}
