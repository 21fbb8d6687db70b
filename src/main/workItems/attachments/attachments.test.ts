/*
 * Exercises the life of a work item's attachment: upload, listing, versioning, preview, streaming
 * and deletion, plus the in-memory store of prepared copies. The tests other than the last begin
 * with setUp, which starts a team and creates one work item, then act through the owner's client
 * or a second member's. An upload runs in three steps, authorisation, PUT of the bytes and commit,
 * and the early tests cut or delay those steps to see how many files end up listed. The last test
 * needs no team and drives the store directly under a fixed clock.
 */
import { TEXT_PREVIEW_CHUNK_BYTES } from "@corvane/client-sdk/files/textPreview.ts";
import { expect, test, vi } from "vitest";
import { attachmentsOf, cutOnce, textFile } from "../testing/attachments.ts";
import { startTeam } from "../testing/team.ts";
import { createPreparedAttachments } from "./preparedAttachments.ts";

async function setUp() {
  const team = await startTeam();
  const { owner, workspaceId } = team;
  const { id } = owner.create("Report");
  const files = attachmentsOf(team, owner);
  return {
    ...team,
    id,
    files,
    // Spreading more last lets a caller override what textFile built, such as bytes, or add a
    // field such as purpose.
    attach: (name: string, text: string, more?: object) =>
      files.uploadAttachment(workspaceId, id, { ...textFile(name, text), ...more }),
    listed: async () => (await owner.items.loadResources(workspaceId, id)).files,
  };
}

// The last column is how many files are listed after the retry. A lost commit request leaves 0,
// because nothing was committed and the retry is refused; a lost commit response leaves 1, because
// the first attempt did land.
test.each([
  ["authorisation", /files:authorize/, "request", 1],
  ["authorisation", /files:authorize/, "response", 1],
  ["bytes", /^PUT/, "request", 1],
  ["bytes", /^PUT/, "response", 1],
  ["commit", /:commit/, "request", 0],
  ["commit", /:commit/, "response", 1],
] as const)(
  "a retry after losing the %s (%s, %s) never attaches the file twice",
  async (step, pattern, lost, count) => {
    const { owner, attach, listed } = await setUp();
    cutOnce(owner, pattern, lost);
    await expect(attach("a.txt", "one")).rejects.toThrow();
    const retry = attach("a.txt", "one");
    // Once a commit has been cut, the retry must fail whichever half was lost, so the same error
    // is expected for both counts. After the earlier steps nothing has been attached yet, and the
    // retry simply goes through.
    await (step === "commit" ? expect(retry).rejects.toThrow("DESENSITIZATION_TRANSFER_UNCONFIRMED") : retry);
    expect(await listed()).toHaveLength(count);
  },
);

test("overlapping uploads of one file share a commit, and a later one is a second attachment", async () => {
  const { owner, attach, listed } = await setUp();
  const bothSent = Promise.withResolvers<void>();
  let puts = 0;
  // Holds back each PUT response until two have arrived, so neither upload can commit before the
  // other's bytes are stored. Without this gate the first could finish early and the second would
  // count as a later upload with its own id. The third PUT passes straight through, as the promise
  // is already resolved.
  owner.network.fetch = async (url, init) => {
    const response = await fetch(url, init);
    if (init?.method === "PUT" && ++puts === 2) bothSent.resolve();
    if (init?.method === "PUT") await bothSent.promise;
    return response;
  };
  const [first, second] = await Promise.all([attach("a.txt", "one"), attach("a.txt", "one")]);
  expect(second.id).toBe(first.id);
  await attach("a.txt", "one");
  expect(await listed()).toHaveLength(2);
});

test("a replaced file stays readable as a version until the attachment is deleted", async () => {
  const team = await setUp();
  const { files, workspaceId, id, attach, listed } = team;
  const colleague = attachmentsOf(team, team.join("MEMBER"));
  const first = await attach("plan.md", "one");
  // Uploaded for a comment, the draft is unreadable to the colleague until it becomes a version of
  // the listed file.
  const draft = await attach("plan.md", "two", { purpose: "COMMENT" });
  await expect(colleague.loadAttachmentPreview(workspaceId, draft.id)).rejects.toThrow("FILE_NOT_FOUND");
  await expect(colleague.mutateAttachmentReference(workspaceId, id, first.id, 1, "x.md")).rejects.toThrow(
    "FILE_ACCESS_DENIED",
  );
  await expect(files.mutateAttachmentReference(workspaceId, id, first.id, 1, "../x.md")).rejects.toThrow(
    "REQUEST_INVALID",
  );
  // Passing no new name but a replacement id swaps the content: the entry is now listed under the
  // draft's id, and its version goes from 1 to 2.
  await files.mutateAttachmentReference(workspaceId, id, first.id, 1, undefined, undefined, draft.id);

  expect(await listed()).toMatchObject([{ id: draft.id, version: 2 }]);
  // Either file id leads to the same history, oldest first.
  for (const version of [first, draft]) {
    const { items } = await colleague.loadAttachmentVersions(workspaceId, id, version.id);
    expect(items.map(({ fileId }) => fileId)).toEqual([first.id, draft.id]);
  }
  expect(await colleague.loadAttachmentPreview(workspaceId, first.id)).toMatchObject({ content: "one" });
  await expect(files.openAttachmentEditor(workspaceId, id, draft.id, "en-US", "dark")).rejects.toThrow(
    "OFFICE_EDITOR_UNAVAILABLE",
  );

  // Version 1 went stale with the replacement, so this delete is refused. With 2 it succeeds and
  // takes the older file's content along.
  await expect(files.deleteAttachment(workspaceId, id, draft.id, 1)).rejects.toThrow(
    "DESKTOP_WORK_FILE_SCOPE_DENIED",
  );
  await files.deleteAttachment(workspaceId, id, draft.id, 2);
  await expect(files.loadAttachmentPreview(workspaceId, first.id)).rejects.toThrow("FILE_NOT_FOUND");
});

test("a comment's file is in use, and the files of a private project are hidden from others", async () => {
  const team = await setUp();
  const { owner, files, workspaceId, id, attach } = team;
  const draft = await attach("note.txt", "hi", { purpose: "COMMENT" });
  const blocks = [{ kind: "PARAGRAPH", text: "See this" }] as const;
  await owner.items.collaborate(workspaceId, id, { command: "create", blocks, attachmentIds: [draft.id] });
  await expect(files.deleteAttachment(workspaceId, id, draft.id, 1)).rejects.toThrow(
    "FILE_ATTACHMENT_IN_USE_CONFLICT",
  );

  const secret = owner.create("Secret", { projectId: (await owner.createProject("Merger")).id });
  const file = await files.uploadAttachment(workspaceId, secret.id, textFile("terms.txt", "42"));
  const colleague = attachmentsOf(team, team.join("MEMBER"));
  await expect(colleague.streamAttachment(workspaceId, file.id, { inline: false })).rejects.toThrow(
    "FILE_NOT_FOUND",
  );
  await expect(colleague.loadAttachmentText(workspaceId, file.id)).rejects.toThrow("FILE_NOT_FOUND");
  await expect(colleague.uploadAttachment(workspaceId, secret.id, textFile("a.txt", "x"))).rejects.toThrow(
    "WORK_ITEM_UNAVAILABLE",
  );
  // The comment id, read from the listed file, goes with the colleague's save. The path in the
  // suggested name is dropped, leaving note.txt.
  const comment = (await team.listed())[0]?.commentIds?.[0];
  expect(await colleague.saveAttachment(workspaceId, draft.id, "../../note.txt", comment)).toBe(true);
  expect([...colleague.saved]).toEqual([["note.txt", "hi"]]);
});

test("text comes in chunks that end on whole characters", async () => {
  const { files, workspaceId, attach } = await setUp();
  // The text puts a three-byte UTF-8 character one byte before the chunk limit. The first chunk
  // must stop ahead of it, so nextOffset is the limit minus 1, counted in bytes.
  const text = `${"a".repeat(TEXT_PREVIEW_CHUNK_BYTES - 1)}中文`;
  const { id, sha256 } = await attach("long.txt", text);
  const offset = TEXT_PREVIEW_CHUNK_BYTES - 1;
  expect(await files.loadAttachmentPreview(workspaceId, id)).toMatchObject({
    textChunk: { nextOffset: offset },
  });
  expect(await files.loadAttachmentPreview(workspaceId, id, { offset, sha256 })).toMatchObject({
    content: "中文",
  });
  // The hash ties a continued read to the content the offset came from; a different hash is
  // refused rather than served from a wrong position.
  await expect(
    files.loadAttachmentPreview(workspaceId, id, { offset, sha256: "0".repeat(64) }),
  ).rejects.toThrow("FILE_TEXT_PREVIEW_CHANGED");
  // These bytes are not valid UTF-8, so the preview has to fall back to another encoding to yield
  // the text.
  const table = await attach("gbk.txt", "", { bytes: Buffer.from("d6d0cec4", "hex") });
  expect(await files.loadAttachmentPreview(workspaceId, table.id)).toMatchObject({ content: "中文" });
});

test("a video supports range requests", async () => {
  const { files, workspaceId, attach } = await setUp();
  const { id } = await attach("片.mp4", "0123456789");
  const read = async (range: string) => {
    const response = await files.streamAttachment(workspaceId, id, {
      inline: true,
      filename: "片.mp4",
      range,
    });
    return [response.status, response.headers.get("Content-Range"), await response.text()];
  };
  // Range ends are inclusive: 2-4 gives three bytes, and -2 means the last two of ten, 8-9. A
  // start of 10 equals the length, hence 416 with an empty body, while an unknown unit is ignored
  // and the whole file returned.
  expect(await read("bytes=2-4")).toEqual([206, "bytes 2-4/10", "234"]);
  expect(await read("bytes=7-")).toEqual([206, "bytes 7-9/10", "789"]);
  expect(await read("bytes=-2")).toEqual([206, "bytes 8-9/10", "89"]);
  expect(await read("bytes=10-")).toEqual([416, "bytes */10", ""]);
  expect(await read("lines=1")).toEqual([200, null, "0123456789"]);
});

test("HTML is never inline content, and its web preview has an opaque origin", async () => {
  const { files, workspaceId, attach } = await setUp();
  const [page, text] = [await attach("page.html", "<script>1</script>"), await attach("a.txt", "x")];
  const { headers } = await files.streamAttachment(workspaceId, page.id, {
    inline: true,
    filename: "page.html",
  });
  expect(headers.get("Content-Disposition")).toMatch(/^attachment/);
  const policy = (await files.streamAttachmentWebPreview(workspaceId, page.id)).headers.get(
    "Content-Security-Policy",
  );
  expect(policy).toMatch(/connect-src 'none'.*sandbox /);
  expect(policy).not.toMatch(/allow-same-origin|https?:(?!\/\/)/);
  // Calling a text file a.html does not make it open as a page.
  await expect(files.openHtmlAttachment(workspaceId, text.id, "a.html")).rejects.toThrow(
    "DESKTOP_ATTACHMENT_DOWNLOAD_UNAVAILABLE",
  );
  await files.openHtmlAttachment(workspaceId, page.id, "PAGE.HTM");
  expect([...files.saved.keys()]).toEqual(["PAGE.HTM"]);
});

test("a prepared copy serves only its own source and owner, until it expires or is pushed out", async () => {
  // The using declaration restores Date.now when the test ends, even after a failure.
  using clock = vi.spyOn(Date, "now").mockReturnValue(0);
  const prepared = createPreparedAttachments();
  const owner = { tenantId: "t", workspaceId: "w", actorId: "a" };
  const [source, redacted] = [textFile("a.txt", "secret"), textFile("a.txt", "***")];
  const id = await prepared.add(owner, source, redacted);
  // Spaces around the file name do not matter, but other content or another actor raises an error
  // instead of returning undefined.
  expect(await prepared.find(owner, { ...source, fileName: " a.txt " }, id)).toBe(redacted);
  await expect(prepared.find(owner, redacted, id)).rejects.toThrow("DESENSITIZATION_SCOPE_CHANGED");
  await expect(prepared.find({ ...owner, actorId: "b" }, source, id)).rejects.toThrow(
    "DESENSITIZATION_SCOPE_CHANGED",
  );
  let last = "";
  // With the first copy already stored, 128 more push it out, so its id now finds nothing.
  for (let count = 0; count < 128; count += 1) last = await prepared.add(owner, source, redacted);
  expect(await prepared.find(owner, source, id)).toBeUndefined();
  // The last copy was added at time 0, so at exactly 30 minutes it already counts as expired.
  clock.mockReturnValue(30 * 60_000);
  expect(await prepared.find(owner, source, last)).toBeUndefined();
});
