/*
 * Builds a tree of execution folders with owner and use notes, then checks which paths are listed
 * for one deleted owner. The cases are a restarted attempt, an undelivered one, another owner's
 * and one without an owner.
 */
import { randomUUID } from "node:crypto";
import { mkdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { workbenchOwnerKey } from "@corvane/client-sdk/identity/sessionScope.ts";
import { EXECUTION_NOTES, type ExecutionFolderUse } from "@corvane/node/executionFolders.ts";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { executionFoldersOf } from "./executionFolders.ts";

test("a deleted owner's executions leave only files that could not be delivered", async () => {
  const root = await temporaryFolder();
  const [ann, bob] = ["ann", "bob"].map((actorId) => ({ tenantId: "t", workspaceId: "w", actorId }));
  // Creates `root/attempt/token`. Passing an existing attempt with a new token adds a second
  // generation to it, and an undefined owner leaves the owner note out.
  async function execution(
    owner: typeof ann,
    use: ExecutionFolderUse,
    attempt: string = randomUUID(),
    token = 1,
  ) {
    const folder = path.join(root, attempt, String(token));
    await mkdir(path.join(folder, "workspace"), { recursive: true });
    await writeFile(path.join(folder, EXECUTION_NOTES.use), use);
    if (owner) await writeFile(path.join(folder, EXECUTION_NOTES.owner), workbenchOwnerKey(owner));
    return path.join(root, attempt);
  }
  const restarted = await execution(ann, "finished");
  // Both generations belong to ann and neither is undelivered, so the attempt is expected once, as
  // a whole.
  await execution(ann, "working", path.basename(restarted), 2);
  const undelivered = await execution(ann, "undelivered");
  await execution(bob, "finished");
  await execution(undefined, "finished");

  const gone = await executionFoldersOf(root, ann!);
  // Sorted on both sides, because the attempt names are random and their listing order is not
  // fixed.
  expect(gone.toSorted()).toEqual([restarted, path.join(undelivered, "1", "session")].toSorted());
  await rm(root, { recursive: true });
  // A root that does not exist gives an empty list, not an error.
  expect(await executionFoldersOf(root, ann!)).toEqual([]);
});
