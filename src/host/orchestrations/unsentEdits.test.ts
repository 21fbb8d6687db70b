/*
 * Drives the unsent edits operations against a sealed store on disk, with an identity whose
 * current member the test switches through `actorId`. Each `start` opens a fresh store over the
 * same folder, so what the second one returns must have come from the files of the first.
 */
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { LocalIdentity } from "../../main/identity/localScope.ts";
import { unsentEditsOperations } from "../../main/orchestrations/unsentEdits.ts";
import { testSignedInState, testWorkspace } from "../../shared/testing/authState.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { SealedUnsentEdits } from "./unsentEdits.ts";

const [workspaceId, orchestrationId] = [crypto.randomUUID(), crypto.randomUUID()];

test("edits are kept sealed for the member who made them, and go with their data", async () => {
  const root = await temporaryFolder();
  let actorId = "ada";
  const identity = {
    localStatus: async () => ({
      ...testSignedInState([workspaceId]),
      actorId,
      workspaces: [testWorkspace(workspaceId)],
    }),
    localSessionIdentity: async () => ({ actorId }),
  } as unknown as LocalIdentity;
  const start = async () => {
    const store = await SealedUnsentEdits.open(root, (failure) => expect.unreachable(String(failure)));
    return { store, ...unsentEditsOperations(identity, store, async () => undefined) };
  };
  const first = await start();
  await first.keepUnsentEdits(workspaceId, orchestrationId, "ada", "password: hunter2");
  // Without this the text would still wait in memory for the write timer, and the search below
  // would prove nothing.
  await first.store.flush();
  const files = (await readdir(root, { recursive: true, withFileTypes: true })).filter((file) =>
    file.isFile(),
  );
  // Reading as latin1 turns each byte into one character, so the plain text would be found even
  // amid binary content.
  for (const file of files)
    expect(await readFile(path.join(file.parentPath, file.name), "latin1")).not.toContain("hunter2");

  const second = await start();
  expect(await second.listUnsentEdits(workspaceId)).toEqual([orchestrationId]);
  expect(await second.loadUnsentEdits(workspaceId, orchestrationId)).toBe("password: hunter2");
  actorId = "ben";
  expect(await second.listUnsentEdits(workspaceId)).toEqual([]);
  await expect(second.keepUnsentEdits(workspaceId, orchestrationId, "ada", "late")).rejects.toThrow("DENIED");

  actorId = "ada";
  const { tenantId } = testWorkspace(workspaceId);
  await second.keepUnsentEdits(workspaceId, orchestrationId, "ada", "newer");
  const folder = await second.store.forget({ tenantId, workspaceId, actorId });
  expect(path.dirname(folder)).toBe(root);
  // `forget` only names the folder, so the file of the first start is still in it. Empty edits
  // remove that file when `list` flushes.
  await second.keepUnsentEdits(workspaceId, orchestrationId, "ada", "");
  expect(await second.listUnsentEdits(workspaceId)).toEqual([]);
});
