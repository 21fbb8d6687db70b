/*
 * Runs the edit queue against a folder on disk, so that tests can check the requests sent, the
 * status and the files left behind. Each test stages edits for one fixed scope. Most then drain
 * them into a list, which takes a request only when it isn't refused, so the list shows what was
 * accepted and in which order.
 */
import type { CompanionMemoryEdit } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { createCompanionMemoryEditQueue } from "./editQueue.ts";

const scope = { tenantId: "t1", actorId: "ada", workspaceId: "w1" };

const edit = (version: number, texts: Readonly<Record<string, string>>, forgetIds: string[] = []) =>
  ({
    operation: "edit",
    version,
    edits: Object.entries(texts).map(([id, content]) => ({ id, content })),
    forgetIds,
  }) as CompanionMemoryEdit;

async function setUp() {
  const folder = await temporaryFolder();
  const queue = createCompanionMemoryEditQueue(folder);
  const sent: CompanionMemoryEdit[] = [];
  // Without an argument every request is accepted. A returned number becomes the status field of
  // the thrown error, which is where the queue looks to tell a refusal from other failures.
  const drain = (refuse: (request: CompanionMemoryEdit) => number | undefined = () => undefined) =>
    queue.drain(scope, async (request) => {
      const status = refuse(request);
      if (status !== undefined) throw Object.assign(new Error("REFUSED"), { status });
      sent.push(request);
    });
  return { folder, queue, sent, drain, stage: (request: CompanionMemoryEdit) => queue.stage(scope, request) };
}

test("edits of one version go together, and a forgotten fact takes its corrections along", async () => {
  const { folder, queue, sent, drain, stage } = await setUp();
  await Promise.all([stage(edit(1, { a: "old", b: "kept" })), stage(edit(1, { a: "new" }))]);
  await stage(edit(2, { c: "gone" }));
  // Forgetting c empties the version 2 request, which is dropped whole. That is why only versions
  // 1 and 3 are sent below.
  await stage(edit(3, {}, ["c"]));
  await expect(stage(edit(2, { c: "from a stale page" }))).rejects.toThrow("COMPANION_MEMORY_FORGET_PENDING");
  expect(await queue.status(scope)).toEqual({ conflicts: [], forgotten: ["c"], factIds: ["c", "a", "b"] });
  await drain();
  expect(sent).toEqual([edit(1, { a: "new", b: "kept" }), edit(3, {}, ["c"])]);
  expect(await readdir(folder)).toEqual([]);
});

test("a refused correction waits for the user, while the rest goes on", async () => {
  const { queue, sent, drain, stage } = await setUp();
  await stage(edit(1, { a: "late" }, ["b"]));
  await stage(edit(2, { c: "fine" }));
  // 503 doesn't count as a refusal: the drain fails and both requests stay queued for the next
  // one.
  await expect(drain(() => 503)).rejects.toThrow("REFUSED");
  // The refused request is split. Its correction of a stays as a conflict, while forgetting b is
  // sent on its own, still ahead of version 2.
  await drain(({ edits }) => (edits.some(({ id }) => id === "a") ? 412 : undefined));
  expect(sent).toEqual([edit(1, {}, ["b"]), edit(2, { c: "fine" })]);
  const { conflicts, factIds } = await queue.status(scope);
  expect([conflicts.length, factIds]).toEqual([1, ["a"]]);
  await queue.discard(scope, conflicts);
  expect(await queue.status(scope)).toEqual({ conflicts: [], forgotten: [], factIds: [] });
});

test("edits can be made while earlier ones are on their way, and follow them", async () => {
  const { queue, sent, stage } = await setUp();
  await stage(edit(1, { a: "old", b: "kept" }));
  await queue.drain(scope, async (request) => {
    sent.push(request);
    // This is awaited inside submit, so staging has to finish while the drain is still in
    // progress. Only a is sent again, as b hasn't changed.
    if (sent.length === 1) await stage(edit(1, { a: "new" }));
  });
  expect(sent).toEqual([edit(1, { a: "old", b: "kept" }), edit(1, { a: "new" })]);
  expect((await queue.status(scope)).factIds).toEqual([]);
});

test("a damaged queue is reported and kept", async () => {
  const { folder, queue, stage } = await setUp();
  await stage(edit(1, { a: "text" }));
  const [name = ""] = await readdir(folder);
  // The item lacks its conflict flag and its request, so reading fails before anything could be
  // saved over the file.
  await writeFile(path.join(folder, name), '[{"key":"k"}]');
  await expect(queue.status(scope)).rejects.toThrow(/^COMPANION_MEMORY_/);
  expect(await readdir(folder)).toEqual([name]);
});
