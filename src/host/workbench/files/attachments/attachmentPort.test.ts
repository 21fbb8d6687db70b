import { execFileSync } from "node:child_process";
import { hash, randomUUID } from "node:crypto";
import { readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { afterEach, expect, test, vi } from "vitest";
import { configureDesensitizationPreparation } from "../../../../main/desensitization/gateway.ts";
import { testSummary } from "../../../../main/desensitization/testing/summary.ts";
import { ann, asOwner, bob, testDesktop } from "../testing/desktop.ts";
import { keepHiddenAreaOutOfGit } from "../hiddenArea.ts";
import { createWorkbenchFiles } from "../workbenchFiles.ts";
import { HeldOriginals } from "./heldOriginals.ts";

const UNAVAILABLE = "WORKBENCH_ATTACHMENT_UNAVAILABLE";
const DENIED = "WORKBENCH_ATTACHMENT_SCOPE_DENIED";
const RESELECT = "WORKBENCH_ATTACHMENT_RESELECT_REQUIRED";

/**
 * Shared by the whole module, since the gateway is configured once below; afterEach sets it back,
 * or one test's redaction would leak into the next.
 */
let isRedacting = false;
const turnRedactionOn = () => void (isRedacting = true);

/**
 * The type says nothing about the content, so the port has to derive text/markdown from the new
 * name. The three bytes differ from the seven of "content", which lets tests tell the sizes apart.
 */
const redacted = {
  fileName: "redacted.md",
  mediaType: "application/octet-stream",
  bytes: Buffer.from("***"),
  desensitization: testSummary(),
};

configureDesensitizationPreparation({
  requiresOriginals: async () => isRedacting,
  // Redacts when either the policy or the single request asks for it; otherwise the same file
  // object comes back.
  prepare: async (_workspaceId, file, enabled) => (isRedacting || enabled ? redacted : file),
});

afterEach(() => {
  isRedacting = false;
  vi.useRealTimers();
});

const byteFile = (relativePath?: string) => ({
  name: "a.md",
  mediaType: "text/markdown",
  bytes: Buffer.from("content"),
  relativePath,
});

/**
 * Each call to start makes a port with an empty memory over the same folder and the same desktop.
 */
async function setUp() {
  const desktop = await testDesktop();
  const start = () => createWorkbenchFiles(desktop.shell).workbench;
  const read = (copy: string) => readFile(path.join(desktop.cwd, copy), "utf8");
  return { ...desktop, ...start(), start, read };
}

test("picked files are copied apart, for their owner and folder only", async () => {
  const { attachments, resources, cwd, at, write, read, application, dialogs, opener } = await setUp();
  expect(await attachments.pick(cwd)).toEqual([]);
  dialogs.open.mockResolvedValue([await write("one/a.md", "one"), await write("two/a.md", "two")]);
  const staged = await asOwner(ann, () => attachments.pick(cwd));
  // Reversed, to show that resolve answers in the order of the ids asked for, not in that of
  // staging.
  const ids = staged.map(({ id }) => id).toReversed();

  await asOwner(ann, async () => {
    const resolved = await attachments.resolve(cwd, ids);
    expect(await Promise.all(resolved.map(({ uri }) => readFile(new URL(uri), "utf8")))).toEqual([
      "two",
      "one",
    ]);
    // The sources lie outside the working folder, so neither answer may give away where.
    expect(JSON.stringify([staged, resolved])).not.toContain(at("one"));
    await resources.reveal(cwd, "", staged[0]!.path);
    expect(opener.revealPath.mock.calls).toEqual([[at("one/a.md")]]);
    // The same copy opens as itself on macOS and as the user's own file on Windows, hence the two
    // expected paths.
    application.platform = "darwin";
    await resources.open(cwd, "", staged[0]!.path);
    application.platform = "win32";
    await resources.open(cwd, "", staged[0]!.path);
    expect(opener.openPath.mock.calls).toEqual([[path.join(cwd, staged[0]!.path)], [at("one/a.md")]]);
    await expect(attachments.resolve(at("one"), ids)).rejects.toThrow(DENIED);

    // What the user has changed there goes along, but never past redaction.
    await writeFile(path.join(cwd, staged[0]!.path), "resized");
    // Files picked without redaction have no original in memory, so asking for redaction now has
    // nothing to work on and must fail.
    await expect(attachments.resolve(cwd, ids, true)).rejects.toThrow();
    // "resized" has 7 bytes where "one" had 3, so the changed size alone shows the correction.
    expect(await attachments.resolve(cwd, ids)).toContainEqual(expect.objectContaining({ size: 7 }));
    expect(await read(staged[0]!.path)).toBe("resized");
  });
  await expect(asOwner(bob, () => attachments.resolve(cwd, ids))).rejects.toThrow(DENIED);
  expect(await read(staged[1]!.path)).toBe("two");
});

test("a correction in a pasted file's copy stays, also one that leaves its size", async () => {
  const { attachments, cwd, read } = await setUp();
  const [staged] = await attachments.stage(cwd, [byteFile()]);
  await attachments.resolve(cwd, [staged!.id]);
  // Still 7 bytes, so only the modification time can show this change.
  await writeFile(path.join(cwd, staged!.path), "CONTENT");
  // Restoring must keep the recorded time. Without it the correction would go unnoticed, and the
  // held "content" would be written over it.
  for (let sent = 0; sent < 2; sent += 1) {
    // As when they try again
    await attachments.restore(cwd, [staged!]);
    await attachments.resolve(cwd, [staged!.id]);
  }
  expect(await read(staged!.path)).toBe("CONTENT");
});

test("what is attached in a repository isn't committed with it, also where it lies there already", async () => {
  const { attachments, cwd } = await setUp();
  const git = (...args: string[]) => execFileSync("git", ["-C", cwd, ...args], { encoding: "utf8" });
  git("init", "-q");
  await attachments.stage(cwd, [byteFile()]);
  expect(git("status", "--porcelain")).toBe("");
  // Without its own ignore file the area shows up in the status, which proves that the empty
  // status before came from that file.
  await rm(path.join(cwd, ".corvane-agentic/.gitignore"));
  expect(git("status", "--porcelain")).toContain(".corvane-agentic/");
  await keepHiddenAreaOutOfGit(cwd);
  expect(git("status", "--porcelain")).toBe("");
});

// Each case breaks one thing in an otherwise valid announcement of a 7-byte a.md: the size, the
// name, the absolute path or the place within a folder.
test.each([{ size: 6 }, { name: "b.md" }, { sourcePath: "a.md" }, { relativePath: "../a.md" }])(
  "a native file announced with %o is refused",
  async (changes) => {
    const { attachments, cwd, write } = await setUp();
    const file = { sourcePath: await write("a.md"), name: "a.md", size: 7, ...changes };
    await expect(attachments.stageNative(cwd, file)).rejects.toThrow(UNAVAILABLE);
    // Refused before any directory is made, so not even the hidden area is there.
    expect(await readdir(cwd)).toEqual([]);
  },
);

test("a linked hidden area gets none of the user's files", async () => {
  const { attachments, cwd, at, write } = await setUp();
  const sourcePath = await write("outside/a.md");
  // The hidden area is now a link to a folder outside, and following it would write there.
  await symlink(at("outside"), at("task/.corvane-agentic"));
  await expect(attachments.stage(cwd, [byteFile()])).rejects.toThrow(DENIED);
  await expect(attachments.stageNative(cwd, { sourcePath, name: "a.md", size: 7 })).rejects.toThrow(DENIED);
  // Just the source written above; neither attempt has added a copy.
  expect(await readdir(at("outside"))).toEqual(["a.md"]);
});

test("a claimed source is revealed only when it holds the staged bytes", async () => {
  const { attachments, resources, cwd, write, opener } = await setUp();
  // Both sources have the staged name and the staged length of 7 bytes, but the second differs in
  // its letters. Its claim fails, and the copy itself is revealed.
  const sources = [await write("same/a.md"), await write("other/a.md", "CONTENT")];
  const staged = await attachments.stage(
    cwd,
    sources.map((sourcePath) => ({ ...byteFile(), sourcePath })),
  );
  for (const { path: copy } of staged) await resources.reveal(cwd, "", copy);
  expect(opener.revealPath.mock.calls.flat()).toEqual([sources[0], path.join(cwd, staged[1]!.path)]);
});

test("redaction turned on before submission replaces the copy and hides its folders", async () => {
  const { attachments, resources, cwd, read } = await setUp();
  // Staged while redaction is off, so the real folder names are on disk at first and have to go
  // when the copies are replaced.
  const staged = await attachments.stage(cwd, [byteFile("客户/合同/a.md"), byteFile("客户/a.md")]);
  turnRedactionOn();
  const [first, second] = await attachments.resolve(
    cwd,
    staged.map(({ id }) => id),
  );

  expect(first).toMatchObject({ name: "redacted.md", mediaType: "text/markdown", size: 3 });
  // One 16-digit id for each of the two folders, then the new name.
  expect(first!.relativePath).toMatch(/^[0-9a-f]{16}\/[0-9a-f]{16}\/redacted\.md$/);
  // Both files lie under the same top folder and so share its id, which keeps the tree's shape
  // without its names.
  expect(second!.relativePath).toBe(`${first!.relativePath!.slice(0, 16)}/redacted.md`);
  expect(await read(first!.path)).toBe("***");
  expect(String(await readdir(cwd, { recursive: true }))).not.toMatch(/客户|a\.md/);
  // The path given out at staging still leads to the moved copy, though for its owner only.
  expect(await resources.resolve(cwd, "", staged[0]!.path)).toBe(path.join(cwd, first!.path));
  await expect(asOwner(bob, () => resources.resolve(cwd, "", staged[0]!.path))).rejects.toThrow(DENIED);
});

test("a discarded copy is gone from the agent's folder, also after a restart", async () => {
  const { attachments, cwd, start, read } = await setUp();
  const staged = await attachments.stage(cwd, [byteFile("客户/a.md"), byteFile(), byteFile()]);
  const [first, second, kept] = staged.map(({ id }) => id);
  await attachments.discard(cwd, [first!]);
  // The first copy is gone already, so discarding it again must pass quietly and still let the
  // second be removed.
  await start().attachments.discard(cwd, [first!, second!]);
  await expect(read(staged[0]!.path)).rejects.toThrow("ENOENT");
  await expect(read(staged[1]!.path)).rejects.toThrow("ENOENT");
  // The id is no longer known and no copy is left to recall it from.
  await expect(attachments.resolve(cwd, [first!])).rejects.toThrow(DENIED);
  expect(await attachments.resolve(cwd, [kept!])).toHaveLength(1);
});

test("with redaction on, only redacted copies are written", async () => {
  const { attachments, cwd, write, read, dialogs } = await setUp();
  const sourcePath = await write("a.md");
  dialogs.open.mockResolvedValue([sourcePath]);
  // Redaction is asked for by this call alone, while the policy is still off.
  const demanded = await attachments.pick(cwd, true);
  turnRedactionOn();
  const native = await attachments.stageNative(cwd, { sourcePath, name: "a.md", size: 7 });
  // Three ways in give the same result: 3 bytes on disk, and the 7 of the user's file as the
  // source size.
  for (const [staged] of [demanded, await attachments.pick(cwd), native]) {
    expect([staged!.size, staged!.sourceSize, await read(staged!.path)]).toEqual([3, 7, "***"]);
  }
  // With the policy on, an unsupported format is refused instead of being copied as it is.
  dialogs.open.mockResolvedValue([await write("a.exe")]);
  await expect(attachments.pick(cwd)).rejects.toThrow("DESENSITIZATION_FORMAT_UNSUPPORTED");
});

test("an attachment whose original is gone is sent only while redaction is off", async () => {
  const { attachments, cwd } = await setUp();
  const ids = (await attachments.stage(cwd, [byteFile()])).map(({ id }) => id);
  // An hour on, the held original has expired while the copy still lies on disk.
  vi.setSystemTime(Date.now() + 3_600_000);
  expect(await attachments.resolve(cwd, ids)).toHaveLength(1);
  expect(await attachments.missing(cwd, ids)).toEqual([]);
  turnRedactionOn();
  await expect(attachments.resolve(cwd, ids)).rejects.toThrow(RESELECT);
  // Staged at the later time, so its original is still held and it isn't reported.
  const [held] = await attachments.stage(cwd, [byteFile()]);
  const unknown = randomUUID();
  // The old ids lack their original, and the random one has no copy at all.
  expect(await attachments.missing(cwd, [...ids, held!.id, unknown])).toEqual([...ids, unknown]);
});

test("held originals are bounded, and dropped with their scope", () => {
  // Room for two files of 10 bytes. The output is the same object as the file and takes no room of
  // its own, or "a" and "b" wouldn't fit together.
  const originals = new HeldOriginals(20);
  const file = { lineageId: "", fileName: "a", mediaType: "", bytes: new Uint8Array(10) };
  const hold = (id: string, scope = "one") =>
    originals.hold(id, { file, output: file, scope, relativePath: undefined });
  const held = () => ["a", "b", "c", "d"].filter((id) => originals.get(id));
  hold("a");
  hold("b");
  // Makes "b" the one used longest ago, so it and not "a" gives way to "c".
  originals.touch("a");
  hold("c");
  expect(held()).toEqual(["a", "c"]);
  // A file from another scope drops those of the former one, although there would be room for one
  // of them.
  hold("d", "two");
  expect(held()).toEqual(["d"]);
});

test("of files that were saved anew since they were attached, each version is named once", async () => {
  const { attachments, start, cwd, write, dialogs } = await setUp();
  // One source lies outside the working folder and the other directly in it, which decides what
  // isInFolder says.
  const files = [await write("prices.csv", "100"), path.join(cwd, "plan.md")];
  await writeFile(files[1]!, "first");
  dialogs.open.mockResolvedValue(files);
  const copies = await attachments.pick(cwd);
  const find = (isNew: boolean, port = attachments) =>
    port.outdated(
      cwd,
      copies.map(({ name, path: place }) => ({ name, path: place, isNew })),
      "",
    );
  const save = async (text: string) => {
    // Sets the modification time clearly apart from that of the copy and of the save before.
    await setTimeout(20);
    for (const file of files) await writeFile(file, text);
  };
  // For plan.md this writes the bytes it had already, so a newer time alone must not report it;
  // prices.csv really changes.
  await save("first");
  expect(await find(true)).toMatchObject([{ name: "prices.csv" }]);
  await save("1200");
  // With isNew false, the file in the folder is left out, though it has changed too.
  expect(await find(false)).toEqual([{ name: "prices.csv", isInFolder: false }]);
  // prices.csv isn't repeated, since this version was named a moment ago; plan.md is named for the
  // first time.
  expect(await find(true)).toEqual([{ name: "plan.md", isInFolder: true }]);
  expect(await find(true)).toEqual([]);
  // After a restart
  expect(await find(false, start().attachments)).toEqual([{ name: "prices.csv", isInFolder: false }]);
  // Copies of the current versions now stand beside the old ones, and the old ones no longer count
  // as outdated.
  copies.push(...(await attachments.pick(cwd)));
  expect(await find(false, start().attachments)).toEqual([]);
  // Where files are redacted, no agent is led to one that isn't.
  turnRedactionOn();
  await save("Ann Miller");
  // Both have changed and are still named, but plan.md is no longer pointed out as lying in the
  // folder.
  expect(await find(true)).toEqual([
    { name: "prices.csv", isInFolder: false },
    { name: "plan.md", isInFolder: false },
  ]);
});

test("an agent in the cloud learns once that the user has changed the copy of what it has sent", async () => {
  const { attachments, cwd } = await setUp();
  // No attachment is staged here: the digest of what was sent is all there is to compare with.
  const sent = { name: "plan.md", path: "plan.md", isNew: false, sentSha256: hash("sha256", "first") };
  const find = () => attachments.outdated(cwd, [sent], "");
  await writeFile(path.join(cwd, sent.path), "first");
  expect(await find()).toEqual([]);
  await setTimeout(20);
  // As long as "first", so the size doesn't give the change away.
  await writeFile(path.join(cwd, sent.path), "right");
  expect(await find()).toEqual([{ name: "plan.md", isInFolder: false }]);
  expect(await find()).toEqual([]);
});

test("of a file in the working folder, the agent learns which one it is, unless files are redacted", async () => {
  const { attachments, resources: own, start, cwd, write, dialogs } = await setUp();
  const file = await write("task/src/a.md");
  dialogs.open.mockResolvedValue([file, await write("b.md")]);
  const picked = await attachments.pick(cwd);
  const staged = await attachments.stage(cwd, [{ ...byteFile(), sourcePath: file }]);
  const sourcesOf = async (files: readonly { id: string }[], port = attachments) => {
    const resolved = await port.resolve(
      cwd,
      files.map(({ id }) => id),
    );
    return resolved.map(({ sourceUri }) => sourceUri);
  };
  const { href } = pathToFileURL(file);
  // b.md lies outside the folder and gets no source. The staged file gets one because its claimed
  // path holds the same bytes.
  expect(await sourcesOf([...picked, ...staged])).toEqual([href, undefined, href]);
  // The origin is read back from disk, since the new port hasn't staged anything.
  expect(await sourcesOf(picked, start().attachments)).toEqual([href, undefined]);
  turnRedactionOn();
  // The copy holds "***" by now and no longer matches the user's file.
  expect(await sourcesOf(staged)).toEqual([undefined]);

  // The host knows it also once the file has changed.
  await writeFile(file, "changed");
  const copies = [...picked, ...(await attachments.stage(cwd, [byteFile()]))];
  for (const { resources } of [{ resources: own }, start()]) {
    const sources = copies.map((copy) => resources.resolveAttachmentSourcePath(cwd, "", copy.path));
    // Here the recorded origin counts without comparing contents, so the changed a.md is still
    // found. The last copy was staged without a source.
    expect(await Promise.all(sources)).toEqual(["src/a.md", undefined, undefined]);
  }
});

test("after a restart an attachment is restored from its copy, never through a link", async () => {
  const { attachments, start, cwd, at } = await setUp();
  const stored = (await attachments.stage(cwd, [byteFile("docs/a.md")]))[0]!;
  const restarted = start().attachments;
  // An id that would lead out of its folder is refused before a path is made from it.
  await expect(restarted.restore(cwd, [{ ...stored, id: ".." }])).rejects.toThrow(DENIED);
  await restarted.restore(cwd, [stored]);
  expect(await restarted.resolve(cwd, [stored.id])).toMatchObject([
    { path: stored.path, relativePath: "docs/a.md" },
  ]);

  const folder = path.dirname(path.join(cwd, stored.path));
  await rename(folder, at("moved"));
  // The same file is still reachable at the same path, but through a link, which is enough to
  // refuse it.
  await symlink(at("moved"), folder);
  await expect(restarted.restore(cwd, [stored])).rejects.toThrow(DENIED);
  await expect(restarted.resolve(cwd, [stored.id])).rejects.toThrow(UNAVAILABLE);
});

test("files that wait in a draft can still be sent after a restart, by their owner only", async () => {
  const { attachments, cwd, start } = await setUp();
  const [plain, inFolder] = await asOwner(ann, () =>
    attachments.stage(cwd, [byteFile(), byteFile("notes/day one/a.md")]),
  );
  const ids = [plain!.id, inFolder!.id];
  const restarted = start().attachments;
  // Bob asks first, and his refused attempt must not keep Ann from her files afterwards.
  await expect(asOwner(bob, () => restarted.resolve(cwd, ids))).rejects.toThrow(DENIED);
  expect(await asOwner(ann, () => restarted.resolve(cwd, ids))).toMatchObject([
    { name: "a.md", path: plain!.path },
    { name: "a.md", path: inFolder!.path, relativePath: "notes/day one/a.md" },
  ]);
});
