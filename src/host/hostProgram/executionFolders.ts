/*
 * Lists the paths that belong to one owner under an executions root; it deletes nothing itself.
 * The layout is a folder for each attempt with one for each generation inside, and small note
 * files in a generation name its owner and its use. An attempt is listed whole where possible,
 * otherwise generation by generation.
 */
import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import path from "node:path";
import {
  ownerScope,
  workbenchOwnerKey,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import {
  EXECUTION_NOTES,
  startApprovalsFolder,
  type ExecutionFolderUse,
} from "@corvane/node/executionFolders.ts";
import { readTextIfPresent } from "../files/readText.ts";

const UNDELIVERED: ExecutionFolderUse = "undelivered";

/**
 * A folder that is missing or cannot be read counts as empty, so one bad attempt does not stop the
 * search.
 */
const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);

/**
 * What the executions of a deleted owner have left here. Files that could not be delivered stay: their user was told
 * where they lie.
 */
export async function executionFoldersOf(root: string, owner: WorkbenchOwnerScope): Promise<string[]> {
  const ownerKey = workbenchOwnerKey(ownerScope(owner));
  const approvals = startApprovalsFolder(root, ownerKey);
  const theirs: string[] = existsSync(approvals) ? [approvals] : [];
  for (const attemptId of (await namesIn(root)).filter(isUuid)) {
    const attempt = path.join(root, attemptId);
    const generations = (await namesIn(attempt)).map((name) => path.join(attempt, name));
    const note = (generation: string, name: keyof typeof EXECUTION_NOTES) =>
      readTextIfPresent(path.join(generation, EXECUTION_NOTES[name]));
    // Holds only the generations whose owner note matches. Their use may be undefined if that note
    // is missing, and they are then treated as deliverable.
    const uses = new Map<string, string | undefined>();
    for (const generation of generations)
      if ((await note(generation, "owner")) === ownerKey) uses.set(generation, await note(generation, "use"));
    // The attempt folder may go only if each entry in it is this owner's and none is undelivered.
    // If one of two generations belongs to someone else, just the matching one is listed.
    const isWhole =
      uses.size > 0 && uses.size === generations.length && ![...uses.values()].includes(UNDELIVERED);
    if (isWhole) theirs.push(attempt);
    else
      for (const [generation, use] of uses)
        theirs.push(use === UNDELIVERED ? path.join(generation, "session") : generation);
  }
  return theirs;
}
