/*
 * Runs the resource port against a desktop of fakes and real temporary files, from the resolving
 * of paths to what reaches the opener, the clipboard and the dialogs. The refusals come first,
 * then the separation of owners, the previews and the actions on a file, and last the deliveries
 * and delegated tool calls. Files are written beside the task's folder as well as in it, so that a
 * test can tell a path that leaves the folder from one that is missing.
 */
import { randomUUID } from "node:crypto";
import { readFile, symlink } from "node:fs/promises";
import { pathToFileURL } from "node:url";
import { expect, test, vi } from "vitest";
import { workbenchOwnerDirectory } from "../../../main/identity/ownerAccess.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { macOsFileClipboardPropertyList } from "./fileClipboard.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { resolvePersonalWikiReferencedFile, resolveWorkbenchResource } from "./resolveResource.ts";
import type { ResourcePreviewers } from "./resourcePort.ts";
import { ann, asOwner, bob, testDesktop } from "./testing/desktop.ts";
import { createWorkbenchFiles } from "./workbenchFiles.ts";

/**
 * A bookmark of the product's own kind, for which no system access is begun on any platform.
 */
const BOOKMARK = "selection:test";
const DENIED = "WORKBENCH_RESOURCE_SCOPE_DENIED";

async function setUp(previewers: ResourcePreviewers = {}) {
  const desktop = await testDesktop();
  // Calling this again builds a new port over the same shell, so a test can see what outlasts the
  // first one.
  const start = () =>
    createWorkbenchFiles(desktop.shell, { previewers: () => previewers }).workbench.resources;
  return { ...desktop, start, resources: start() };
}

// The type follows from the whole name as well as from the extension. The last name is also a
// property that plain objects inherit, so a careless lookup in a table would find a function
// instead of falling back.
test.each([
  ["REPORT.PDF", "application/pdf"],
  ["doc", "application/msword"],
  [".env.local", "text/plain"],
  [".envrc", "application/octet-stream"],
  ["Dockerfile.prod", "text/x-dockerfile"],
  ["src/BUILD", "text/x-starlark"],
  ["build.gradle", "text/x-groovy"],
  ["constructor", "application/octet-stream"],
])("%s is %s", (name, mediaType) => {
  expect(workbenchAttachmentMediaType(name)).toBe(mediaType);
});

// The long name is one character over the limit of 4096, and the encoded zero is refused once the
// URL is decoded. A URL with a host is no local path except on Windows, where it names another
// computer. The folder itself lies inside the scope but is no regular file.
test.each([
  [" ", "WORKBENCH_RESOURCE_INVALID"],
  ["a".repeat(4097), "WORKBENCH_RESOURCE_INVALID"],
  ["FILE://server/share/a.md", process.platform === "win32" ? DENIED : "WORKBENCH_RESOURCE_INVALID"],
  ["file:///a%00b", "WORKBENCH_RESOURCE_INVALID"],
  [".", "WORKBENCH_RESOURCE_UNAVAILABLE"],
  ["missing.md", "WORKBENCH_RESOURCE_UNAVAILABLE"],
  ["../secret", DENIED],
  ["link", DENIED],
  [".corvane-agentic/goal.json.bak", DENIED],
  ["state", DENIED],
])("the resource %.30s is refused", async (input, code) => {
  const { cwd, at, write } = await testDesktop();
  // The link lies in the folder and its target does not; the real path decides.
  await symlink(await write("secret"), at("task/link"));
  await write("task/.corvane-agentic/goal.json.bak");
  // The name looks harmless, but it leads to the sessions in the hidden area, which belong to an
  // owner.
  await symlink(await write("task/.corvane-agentic/sessions/log"), at("task/state"));
  await expect(asOwner(ann, () => resolveWorkbenchResource(cwd, input))).rejects.toThrow(code);
});

test("owners who share a folder reach only their own attachments and state", async () => {
  const { cwd, write } = await testDesktop();
  const id = randomUUID();
  const file = await write(
    `${workbenchOwnerDirectory(`${cwd}/.corvane-agentic/attachments`, ann)}/${id}/a.md`,
  );
  const state = await write(`${workbenchOwnerDirectory(`${cwd}/.corvane-agentic`, ann)}/memory`);
  await asOwner(ann, async () => {
    // This path names no owner, so the partition of the owner who asks is filled in.
    const neutral = `.corvane-agentic/attachments/${id}/a.md`;
    expect(await resolvePersonalWikiReferencedFile(cwd, neutral)).toMatchObject({
      name: "a.md",
      path: file,
      size: 7,
    });
    // Ann reaches her own state as a resource, yet a note may not embed it: of the hidden area,
    // notes get deliveries and attachments.
    expect((await resolveWorkbenchResource(cwd, pathToFileURL(state).href)).path).toBe(state);
    await expect(resolvePersonalWikiReferencedFile(cwd, state)).rejects.toThrow(DENIED);
  });
  // Absolute paths are taken as they are, without filling in an owner, so it is the check of
  // ownership that refuses Bob.
  for (const input of [file, state]) {
    await expect(asOwner(bob, () => resolveWorkbenchResource(cwd, input))).rejects.toThrow(DENIED);
  }
});

// All rows read the same two bytes. The second is not valid UTF-8, so the text row also shows that
// such a file is still decoded, as "aÿ". A download carries its media type in place of content.
test.each([
  ["a.png", "IMAGE", Uint8Array.of(0x61, 0xff)],
  ["a.pdf", "PDF", Uint8Array.of(0x61, 0xff)],
  ["a.mov", "VIDEO", Uint8Array.of(0x61, 0xff)],
  ["a.md", "TEXT", "aÿ"],
  ["a.docx", "OFFICE", "viewer of w1"],
  ["a.heic", "DOWNLOAD", "image/heic"],
])("%s previews as %s", async (name, kind, content) => {
  const { resources, cwd, write } = await setUp({
    previewOfficeDocument: async (workspaceId, file) => ({
      ...file,
      kind: "OFFICE",
      content: `viewer of ${workspaceId}`,
    }),
  });
  await write(`task/${name}`, Uint8Array.of(0x61, 0xff));
  expect(await resources.preview("w1", cwd, BOOKMARK, name)).toMatchObject({ kind, content, name });
});

test("a file opens, copies and saves", async () => {
  const { resources, cwd, at, write, opener, clipboard, dialogs } = await setUp();
  const file = await write("task/a b.md", "new");
  // An address goes to the browser in its normal form: lower case, without the default port and
  // with a closing slash.
  await resources.open(cwd, BOOKMARK, "HTTPS://Example.com:443");
  expect(opener.openUrl.mock.calls).toEqual([["https://example.com/"]]);
  // An address with a user name is not opened as a page. It is then looked up as a file, and there
  // is none of that name.
  await expect(resources.open(cwd, BOOKMARK, "https://user@example.com")).rejects.toThrow(
    "RESOURCE_UNAVAILABLE",
  );
  // Agents write those unasked, and a link of theirs may call them a report.
  const program = await write("task/report.VBS", "");
  await resources.open(cwd, BOOKMARK, "report.VBS");
  expect([opener.openPath.mock.calls, opener.revealPath.mock.calls]).toEqual([[], [[program]]]);
  // The shell's own message holds the path; the caller gets the code as the message instead.
  opener.openPath.mockRejectedValue(new Error(file));
  await expect(resources.open(cwd, BOOKMARK, "a b.md")).rejects.toThrow("WORKBENCH_RESOURCE_OPEN_FAILED");

  await resources.copy(cwd, BOOKMARK, "a b.md");
  expect(clipboard.writeItem.mock.calls).toEqual([
    ["text/uri-list", Buffer.from(`${pathToFileURL(file).href}\r\n`)],
  ]);
  expect(String(macOsFileClipboardPropertyList("/a&<b>"))).toContain("<string>/a&amp;&lt;b&gt;</string>");

  // The dialog has given no target yet, which counts as cancelled and is no error.
  expect(await resources.save(cwd, BOOKMARK, "a b.md")).toBe(false);
  dialogs.save.mockResolvedValue(await write("saved.md", "old"));
  expect(await resources.save(cwd, BOOKMARK, "a b.md")).toBe(true);
  expect(await readFile(at("saved.md"), "utf8")).toBe("new");
});

test("a script opens in its editor, but on Windows, which would run it, is shown where it lies", async () => {
  const { resources, cwd, write, application, opener } = await setUp();
  const script = await write("task/report.js", "");
  await resources.open(cwd, BOOKMARK, "report.js");
  // The platform is read on each call, so the same port now behaves as on Windows.
  application.platform = "win32";
  await resources.open(cwd, BOOKMARK, "report.js");
  expect([opener.openPath.mock.calls, opener.revealPath.mock.calls]).toEqual([[[script]], [[script]]]);
});

test("a share reads a file lazily, and never an empty one", async () => {
  const { resources, cwd, write } = await setUp();
  const share = await resources.readForShare(cwd, BOOKMARK, await write("task/a.md", "shared"));
  // The digest is worked out here, after the call that opened the file has returned.
  expect(await share.sha256()).toBe(sha256Bytes("shared"));
  const empty = await write("task/empty.md", "");
  await expect(resources.readForShare(cwd, BOOKMARK, empty)).rejects.toThrow(
    "CONVERSATION_SHARE_FILE_CHANGED",
  );
});

test("a delivery is linked to its source only when that is identical and inside the folder", async () => {
  const { resources, start, cwd, at, write, opener } = await setUp();
  const path = `.corvane-agentic/deliveries/${randomUUID()}/a.md`;
  const uri = pathToFileURL(await write(`task/${path}`, "same")).href;
  const link = async (source: string, content: string) =>
    resources.resolveAttachment(cwd, BOOKMARK, {
      uri,
      sourceUri: pathToFileURL(await write(source, content)).href,
    });

  const record = { id: expect.any(String), mediaType: "text/markdown", name: "a.md", path, size: 4 };
  // The content is identical, but the source lies beside the task's folder, so no source path is
  // given.
  expect(await link("a.md", "same")).toEqual(record);
  // Both files have four bytes, so comparing sizes alone would link them wrongly.
  expect(await link("task/out/a.md", "diff")).toEqual(record);
  expect(await link("task/out/a.md", "same")).toEqual({ ...record, sourcePath: "out/a.md" });
  // A plain path is no file URL. The failure comes back as no attachment, not as a rejection.
  expect(await resources.resolveAttachment(cwd, BOOKMARK, { uri: path })).toBeUndefined();

  // A new port still knows the origin, so it is not kept in the first port's memory alone.
  expect(await start().resolveAttachmentSourcePath(cwd, BOOKMARK, path)).toBe("out/a.md");
  await start().reveal(cwd, BOOKMARK, path);
  expect(opener.revealPath.mock.calls).toEqual([[at("task/out/a.md")]]);
});

test("only the tool calls of delegated agents are mirrored", async () => {
  const mirror = vi.fn(async (_host: unknown, _attemptId: string, call: AcpToolCall) => call);
  const { resources, cwd } = await setUp({ mirrorDelegatedToolImagePreviews: mirror });
  const attemptId = randomUUID();
  // The first id has a letter right before the UUID. It must stand at the start or after a colon,
  // so only the second is mirrored.
  for (const id of [`x${attemptId}:remote-tool:1`, `x:${attemptId}:remote-tool:1`]) {
    await resources.mirrorDelegatedToolPreviews(cwd, BOOKMARK, { id } as AcpToolCall);
  }
  expect(mirror.mock.calls).toEqual([[{ cwd }, attemptId, { id: `x:${attemptId}:remote-tool:1` }]]);
});
