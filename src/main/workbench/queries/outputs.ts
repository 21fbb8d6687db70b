import { isPlatformCopyPath } from "@corvane/client-sdk/workbench/messageAttachments.ts";
import type { WorkbenchOutputFile, WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import { authorizeSessionDirectory, detectReadyCli } from "../engine/resolvers.ts";
import { hasTurn, type WorkbenchEngine } from "../engine/state.ts";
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
  const files = outputFiles.filter(({ change, path }) => change !== "deleted" && !isPlatformCopyPath(path));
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

const isRunning = ({ status }: { readonly status: string }) => status === "running";

/** What runs on after a turn ends without a word, and so does what a crash has cut off. */
async function endedCommands(
  engine: WorkbenchEngine,
  session: SessionHead,
  processes: WorkbenchOutputSnapshot["processes"],
  stop: string | undefined,
): Promise<readonly string[]> {
  const resident = engine.active.get(session.id);
  const running = processes.filter(isRunning).map(({ id }) => id);
  if (
    running.length === 0 ||
    session.remoteRecord ||
    engine.opening.has(session.id) ||
    (resident && hasTurn(resident))
  )
    return [];
  const { agenticSessionId } = session;
  if (agenticSessionId === undefined) return running;
  const cwd = await authorizeSessionDirectory(engine, session);
  const verifiedCli = await detectReadyCli(engine);
  const kept = await engine.cli.keptCommands({ verifiedCli, cwd, agenticSessionId, stop });
  return running.filter((id) => !kept.includes(id));
}

/** Ends a command that was to run on, until the user no longer wants it. */
export async function stopCommand(
  engine: WorkbenchEngine,
  sessionId: string,
  commandId: string,
): Promise<void> {
  const { processes } = await outputs(engine, sessionId, commandId);
  if (processes.some((command) => command.id === commandId && isRunning(command)))
    throw new Error("WORKBENCH_COMMAND_STOP_FAILED");
}

/**
 * The session's outputs, without the files that have disappeared from its directory, and with the commands that still
 * run.
 */
export async function outputs(
  engine: WorkbenchEngine,
  sessionId: string,
  stop?: string,
): Promise<WorkbenchOutputSnapshot> {
  const { records, sessions } = engine;
  const session = await records.requireSummary(sessionId);
  const snapshot =
    !records.cached(sessionId) && sessions.loadOutputs
      ? await sessions.loadOutputs(sessionId)
      : session.outputs;
  if (!snapshot) return emptyOutputs(session);
  const [missing, ended] = await Promise.all([
    missingFiles(engine, session, snapshot.files),
    // Without the runtime nobody knows.
    endedCommands(engine, session, snapshot.processes, stop).catch((): readonly string[] => []),
  ]);
  if (missing.length === 0 && ended.length === 0) return snapshot;
  const { head } = await records.mutate(session, ({ head: { outputs: current } }) => {
    // A file that was written again since the check stays.
    const files = current?.files.filter(
      (file) =>
        !missing.some(
          ({ id, path, updatedAt }) => id === file.id && path === file.path && updatedAt === file.updatedAt,
        ),
    );
    const processes = current?.processes.map((command) =>
      ended.includes(command.id) && isRunning(command) ? { ...command, status: "stopped" as const } : command,
    );
    const isSame =
      files?.length === current?.files.length &&
      processes?.every((command, index) => command === current?.processes[index]);
    if (!current || !files || !processes || isSame) return undefined;
    return {
      fields: {
        outputs: {
          ...current,
          files,
          processes,
          revision: current.revision + 1,
          capturedAt: Math.max(current.capturedAt, engine.now()),
        },
      },
    };
  });
  return head.outputs ?? emptyOutputs(head);
}
