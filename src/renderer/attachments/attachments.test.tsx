/*
 * Tests the preview page, the work item's attachment list and the script inside office previews.
 * The components run against a fake bridge and shell: a test picks the route and the bridge's
 * answers, acts as the user, then checks the visible text or the recorded calls. Where a file
 * changes during a test, the fake bridge reads a variable that the test reassigns.
 */
import {
  ANNOTATION_STATE,
  OFFICE_ANNOTATION_SCRIPT,
} from "@corvane/client-sdk/documents/annotationScripts.ts";
import {
  attachmentEvidenceLocatorFromCitation,
  attachmentEvidencePreviewHref,
} from "@corvane/client-sdk/files/evidence.ts";
import type { AttachmentPreview } from "@corvane/client-sdk/workItems/attachments.ts";
import type { WorkItemFile } from "@corvane/client-sdk/workItems/records.ts";
import { fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, show, type, user } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { DesktopAttachmentPreviewPage } from "./DesktopAttachmentPreviewPage.tsx";
import { DesktopWorkItemAttachments } from "./DesktopWorkItemAttachments.tsx";

/**
 * Serves as file, work item and chunk id alike, because the page drops ids that aren't UUIDs.
 */
const id = "0b5a7d1c-9d0e-4a11-8b22-0123456789ab";
/**
 * Has the length of a SHA-256 digest in hex; a test that needs a changed file repeats another
 * letter.
 */
const sha256 = "a".repeat(64);

/**
 * Offsets count bytes, but this adds the string's length, so the content has to be ASCII. For
 * example, "one " at 0 gives a next offset of 4.
 */
const text = (content: string, offset: number, totalBytes: number, digest = sha256): AttachmentPreview => ({
  status: "ready",
  kind: "TEXT",
  mediaType: "text/plain",
  textChunk: {
    content,
    encoding: "utf-8",
    sha256: digest,
    offset,
    nextOffset: offset + content.length,
    totalBytes,
  },
});

/**
 * Renders the page with a queue of bridge answers, used up in order, one for each load. An Error
 * in the queue becomes a rejection.
 */
async function showPreview(route: string, ...responses: (AttachmentPreview | Error)[]) {
  const { at, navigation } = fakeShell();
  const loadAttachmentPreview = async () => {
    // A load beyond the given answers throws here instead of returning undefined to the page.
    const response = responses.shift() ?? expect.unreachable();
    return response instanceof Error ? Promise.reject(response) : response;
  };
  await show(at(route, <DesktopAttachmentPreviewPage />), {
    bridge: fakeBridge({ workItems: { loadAttachmentPreview } }).bridge,
  });
  return { navigation };
}

// The cases are an id that is no UUID, a refusal by the bridge, an image without bytes, a first
// chunk that starts at 4 instead of 0, and a pending conversion that is asked for again after 1
// ms.
test.each([
  ["/attachments/x/preview", [], /couldn't be loaded/],
  [`/files/${id}`, [new Error("DESKTOP_WORK_FILE_SCOPE_DENIED")], /don't have access/],
  [`/files/${id}`, [{ status: "ready", kind: "IMAGE", mediaType: "image/png" }], /couldn't be recognized/],
  [`/files/${id}`, [text("late", 4, 8)], /has changed/],
  [`/files/${id}`, [{ status: "pending", retryAfterMs: 1 }, text("converted", 0, 9)], /converted/],
] as const)("%s shows what became of its preview (%#)", async (route, responses, expected) => {
  // `//elsewhere` begins with a slash but names another host, so Back has to end at the
  // workspace's issues in every case.
  const { navigation } = await showPreview(`${route}?returnTo=//elsewhere`, ...responses);
  await screen.findByText(expected);
  await user.click(screen.getByRole("button", { name: "Back" }));
  expect(navigation.returnFromAttachment).toHaveBeenCalledWith(
    "tab-1",
    expect.stringMatching(/^\/[\w-]+\/issues$/),
  );
});

// The second chunk starts at 4, just where the first one ended, and the total is the same. Only
// its digest tells that the file is a different one.
test("a further chunk of a file that has changed is refused", async () => {
  await showPreview(`/files/${id}`, text("one ", 0, 7), text("two", 4, 7, "b".repeat(64)));
  await user.click(await screen.findByRole("button", { name: /load more/i }));
  await screen.findByText(/has changed/);
  expect(screen.queryByText(/two/)).toBeNull();
});

// "Before " fills bytes 0 to 7 and the passage starts the second chunk, which ends at 7 + 15 = 22.
// Nothing is clicked, so the page has to load on by itself until it finds the passage.
test("a cited passage is found in a later chunk", async () => {
  const citation = {
    sourceStatus: "READY",
    sourceContentSha256: sha256,
    currentSourceContentSha256: sha256,
    chunkId: id,
  };
  const target = attachmentEvidenceLocatorFromCitation({
    ...citation,
    chunkOrdinal: 1,
    sourceChunkCount: 2,
    excerpt: "the passage",
  });
  // The shell's routes don't include the workspace slug, so the leading "/s" is cut off.
  const route = attachmentEvidencePreviewHref("s", id, "a.txt", "/s/inbox", target).slice("/s".length);
  await showPreview(route, text("Before ", 0, 22), text("the passage end", 7, 22));
  await waitFor(() => expect(document.querySelector("mark")?.textContent).toBe("the passage"));
});

// The passage comes without spaces and spans two text elements, so it can only be found across
// their border and with white space ignored. The scroll goes to the element where it begins.
test("an office viewer's frame scrolls to a passage, however its lines break", () => {
  document.body.innerHTML = `<section data-page="1"><svg><text>The end.</text><text>Paid within</text><text>thirty days</text></svg></section>`;
  // Records in its contexts which element was asked to scroll.
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  // oxlint-disable-next-line no-implied-eval, typescript/no-implied-eval -- the frame runs it as a script.
  new Function(OFFICE_ANNOTATION_SCRIPT)();
  const data = { type: ANNOTATION_STATE, active: false, marks: [], passage: "Paidwithinthirtydays" };
  // The test's window is its own parent, so this message carries the source that one from an
  // embedding page would have.
  window.dispatchEvent(new MessageEvent("message", { source: window, data }));
  expect(scroll.mock.contexts.map((element) => (element as Element).textContent)).toEqual(["Paid within"]);
  scroll.mockRestore();
  document.body.replaceChildren();
});

test("an office file opens in the editor, and the page then shows what was saved", async () => {
  // Read anew at each bridge call, so the assignment further down changes what the next load
  // returns.
  let content = "old";
  const file = { id, fileName: "plan.docx", ownerType: "WORK_ITEM", ownerId: id, canManage: true };
  const { bridge } = fakeBridge({
    workItems: {
      loadAttachmentPreview: async () => text(content, 0, content.length),
      // The length follows the content, so the "6 B" expected at the end shows that the listing
      // was loaded again and not only the preview.
      loadResources: async () => ({ files: [{ ...file, length: content.length }] }) as never,
      // The Edit button needs this flag together with an office file name and a listed file that
      // the user can manage.
      loadAttachmentVersions: async () => ({ items: [], hasOfficeEditor: true }),
      openAttachmentEditor: async () => "about:blank#editor",
    },
  });
  const route = `/attachments/${id}/preview?name=plan.docx&workItemId=${id}`;
  await show(fakeShell().at(route, <DesktopAttachmentPreviewPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Edit" }));
  await waitFor(() => expect(document.querySelector("iframe")?.src).toBe("about:blank#editor"));
  // Changed before the editor is closed, because closing it is what triggers the reload.
  content = "edited";
  await user.click(screen.getByRole("button", { name: /Done|Finish/ }));
  await screen.findByText("edited");
  await screen.findByText("6 B");
});

test("a file that has been replaced says so, and leads to the newest", async () => {
  // Changes only the first two characters, so the result is still a valid UUID and differs from
  // the open file's id.
  const newest = { id: id.replace("0b", "0c"), fileName: "offer 2.md", ownerType: "WORK_ITEM", ownerId: id };
  // Includes the open file, without which the page wouldn't take the last entry for its successor.
  const versions = [{ fileId: id }, { fileId: newest.id }];
  const { bridge } = fakeBridge({
    workItems: {
      loadAttachmentPreview: async () => text("900 EUR", 0, 7),
      loadResources: async () => ({ files: [newest] }) as never,
      loadAttachmentVersions: async () => ({ items: versions, hasOfficeEditor: false }) as never,
    },
  });
  const { at, navigation } = fakeShell();
  const route = `/attachments/${id}/preview?name=offer.md&workItemId=${id}&returnTo=%2Facme%2Fissues`;
  await show(at(route, <DesktopAttachmentPreviewPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Open the newest" }));
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalled());
  const opened = new URL(navigation.navigate.mock.lastCall?.[0] ?? "", "http://localhost");
  expect(opened.pathname).toBe(`/attachments/${newest.id}/preview`);
  // The name is the one from the listing, since the version records here have none. The return
  // path is carried over from the first page, and no returnTabId appears because the query had
  // none.
  expect(Object.fromEntries(opened.searchParams)).toEqual({
    name: "offer 2.md",
    workItemId: id,
    returnTo: "/acme/issues",
  });
});

// DECIDE among the allowed actions and a .pdf name together make the page load the extracted text
// and show it before the original.
test("whoever has to decide first reads a file as agents do", async () => {
  const { bridge } = fakeBridge({
    workItems: {
      get: async () => ({ allowedActions: ["DECIDE"] }) as never,
      loadResources: async () => ({ files: [] }) as never,
      loadAttachmentPreview: async () => text("Its look", 0, 8),
      loadAttachmentText: async () => "We pay 412,000\u200b",
    },
  });
  const route = `/attachments/${id}/preview?name=letter.pdf&workItemId=${id}`;
  await show(fakeShell().at(route, <DesktopAttachmentPreviewPage />), { bridge });
  // The text ends in a zero-width space, which has to appear as a written escape so that the
  // reader notices a character that is otherwise invisible.
  await screen.findByText("We pay 412,000\\u{200b}");
  await press("Original");
  await screen.findByText("Its look");
});

test("a failed upload keeps the remaining files for a retry, and a new version replaces its file", async () => {
  const file = {
    id,
    fileName: "plan.md",
    ownerType: "WORK_ITEM",
    version: 3,
    length: 1,
    canManage: true,
  } as WorkItemFile;
  const upload = vi.fn<(name: string, purpose?: string) => Promise<WorkItemFile>>(async () => ({
    ...file,
    id: "new",
  }));
  const mutateAttachmentReference = vi.fn<() => Promise<void>>(async () => {});
  const { bridge } = fakeBridge({
    workItems: {
      uploadAttachment: (_workspaceId, _id, { fileName, purpose }) => upload(fileName, purpose),
      mutateAttachmentReference,
    },
    productSettings: { desensitization: {} as never },
  });
  await show(
    fakeShell().at(
      "/issues/1",
      <DesktopWorkItemAttachments workItemId="item" files={[file]} editable onChanged={() => {}} />,
    ),
    { bridge },
  );
  const choose = (...names: string[]) =>
    fireEvent.change(document.querySelector("input[type=file]") as Element, {
      target: { files: names.map((name) => new File(["x"], name)) },
    });

  // "a" succeeds and "b" fails, which stops the batch before "c". The retry starts at "b" and
  // falls back to the default mock, which gives the order a, b, b, c without a second upload of
  // "a".
  upload.mockResolvedValueOnce(file).mockRejectedValueOnce(new Error("DESKTOP_WORK_FILE_UPLOAD_FAILED"));
  await press("Add files");
  choose("a", "b", "c");
  await screen.findByText("Not added: b, c");
  await press("Try again");
  await waitFor(() => expect(upload.mock.calls.map(([name]) => name)).toEqual(["a", "b", "b", "c"]));

  await user.click(screen.getByRole("button", { name: "Actions for plan.md" }));
  await user.click(await screen.findByRole("menuitem", { name: "Upload a new version" }));
  choose("plan.md");
  // Checks the arguments by position: 2 is the file to replace, 3 the version it is expected to
  // have and 6 the id of the uploaded replacement.
  await waitFor(() =>
    expect(mutateAttachmentReference.mock.calls).toMatchObject([{ 2: id, 3: 3, 6: "new" }]),
  );
  expect(upload).toHaveBeenLastCalledWith("plan.md", "COMMENT");
});

test("a file's new name doesn't replace a colleague's unseen", async () => {
  let file = {
    id,
    fileName: "plan.md",
    ownerType: "WORK_ITEM",
    version: 3,
    length: 1,
    canManage: true,
  } as WorkItemFile;
  const { bridge } = fakeBridge({
    workItems: {
      loadResources: () => ({ files: [file] }),
      mutateAttachmentReference(_workspaceId, _itemId, _fileId, version, fileName = "") {
        // Accepts a change only for the current version, so a form that was opened on an older one
        // is refused.
        if (version !== file.version) throw new Error("VERSION_CONFLICT");
        file = { ...file, fileName, version: version + 1 };
      },
    },
  });
  // Called a second time to render the list again with the file as it then is, while the rename
  // form is open.
  const page = () =>
    show(
      fakeShell().at(
        "/issues/1",
        <DesktopWorkItemAttachments workItemId="item" files={[file]} editable onChanged={() => {}} />,
      ),
      { bridge },
    );
  await page();
  await user.click(screen.getByRole("button", { name: "Actions for plan.md" }));
  await user.click(await screen.findByRole("menuitem", { name: "Rename" }));
  // Stands for a colleague's rename: the form was opened at version 3 and the file is now at 4.
  file = { ...file, fileName: "plan 2027.md", version: 4 };
  // The list behind the form has the newer name already.
  await page();
  await type("Name", "offer.md");
  await press("Save");
  // The first save must still send version 3, although the list behind it already has 4; with 4 it
  // would overwrite the new name unseen. After the refusal has shown that name, the second save
  // goes through.
  await screen.findByText(/Name is now: plan 2027.md/);
  expect(file.fileName).toBe("plan 2027.md");
  await press("Save");
  await waitFor(() => expect(file.fileName).toBe("offer.md"));
});
