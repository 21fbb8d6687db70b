/*
 * Keeps receipts as files in one folder, loaded and saved by name, and finds those of a given
 * owner. The owner is recorded in the content under scope.owner, so each file has to be opened to
 * tell.
 */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import {
  isWorkbenchOwnerScope,
  sameWorkbenchOwner,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { MomentReceiptStore } from "../../main/todayHome/moments/core.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";

/** Their names don't tell whose they are. */
export async function momentReceiptsOf(root: string, owner: WorkbenchOwnerScope): Promise<readonly string[]> {
  // A folder that can't be listed, such as one not made yet, counts as empty.
  const files = (await readdir(root).catch(() => [])).map((name) => path.join(root, name));
  const isTheirs = async (file: string) => {
    const recorded = valueAt(parseJson(await readFile(file, "utf8").catch(() => "")), "scope", "owner");
    return isWorkbenchOwnerScope(recorded) && sameWorkbenchOwner(recorded, owner);
  };
  const theirs: string[] = [];
  for (const file of files) if (await isTheirs(file)) theirs.push(file);
  return theirs;
}

export const createMomentReceipts = (root: string): MomentReceiptStore => ({
  load: (name) =>
    readFile(path.join(root, name), "utf8").catch((failure: NodeJS.ErrnoException) => {
      // A missing receipt is an ordinary case and gives undefined. Other failures are passed on,
      // so that an unreadable receipt isn't taken for none.
      if (failure.code === "ENOENT") return undefined;
      throw failure;
    }),
  save: (name, content) => writeFileAtomically(path.join(root, name), content),
});
