import { readdir, readFile, rm, rmdir, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { EXECUTION_NOTES, type ExecutionFolderUse } from "@corvane/node/executionFolders.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";

const DAY_MS = 24 * 60 * 60_000;

/**
 * How long an execution's folder stays after its last use. Conversations copy pictures
 * and deliveries out of a finished one when they are next shown. One that waits for its requester may never be
 * resumed, and starts over without its folder. The user was told where files lie that could not be delivered.
 */
const KEPT_FOR_MS: Readonly<Record<ExecutionFolderUse, number>> = {
  finished: 7 * DAY_MS,
  working: 60 * DAY_MS,
  undelivered: Infinity,
};

export const noteFolderUse = (generationRoot: string, use: ExecutionFolderUse): Promise<void> =>
  writeFile(path.join(generationRoot, EXECUTION_NOTES.use), use, { mode: 0o600 });

/** Nothing resumes it any more. Fails if it has no folder yet. */
export async function noteFolderFinished(
  workspacesRoot: string,
  { attemptId, fencingToken }: Pick<ExecutionAssignment, "attemptId" | "fencingToken">,
): Promise<void> {
  const folder = path.join(workspacesRoot, attemptId, String(fencingToken));
  if ((await readFile(path.join(folder, EXECUTION_NOTES.use), "utf8")) === "working")
    await noteFolderUse(folder, "finished");
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

async function isOver(folder: string, now: number): Promise<boolean> {
  const note = path.join(folder, EXECUTION_NOTES.use);
  const use = await readFile(note, "utf8").catch(() => "");
  const keptFor = Object.hasOwn(KEPT_FOR_MS, use)
    ? KEPT_FOR_MS[use as ExecutionFolderUse]
    : KEPT_FOR_MS.working;
  const { mtimeMs } = await stat(note).catch(() => stat(folder));
  return now - mtimeMs > keptFor;
}

/** Removes the folders of executions that nothing needs any more. Other workers may use the same root. */
export async function removeFinishedFolders(workspacesRoot: string, now = Date.now()): Promise<void> {
  for (const attemptId of (await namesIn(workspacesRoot)).filter(isUuid)) {
    const attempt = path.join(workspacesRoot, attemptId);
    const generations = (await namesIn(attempt)).filter((name) => /^\d+$/.test(name));
    for (const generation of generations) {
      const folder = path.join(attempt, generation);
      if (await isOver(folder, now).catch(() => false))
        await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
    }
    // Fails while anything is left in it.
    if (generations.length > 0) await rmdir(attempt).catch(() => undefined);
  }
}
