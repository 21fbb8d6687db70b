/*
 * Tests the knowledge pages and the dialog for additions through what a user sees and does, with a
 * fake bridge in place of the server. Each test passes a table of answers keyed by resource path.
 * Many answers read local variables, so assigning to one plays a change made by somebody else.
 * Where a test goes on at another route, it checks the recorded navigation and then shows the page
 * again there. Promises that a test resolves itself hold a request open for as long as something
 * has to happen meanwhile.
 */
import { act, fireEvent, within } from "@testing-library/react";
import type { KnowledgeDocument, KnowledgeSearchHit } from "@corvane/client-sdk/knowledge/records.ts";
import { writeDraft } from "@corvane/product-ui/data/drafts.ts";
import { addableFile, requestKnowledgeAddition } from "@corvane/product-ui/knowledge/adding/requests.ts";
import { textDraftKey } from "@corvane/product-ui/knowledge/document/textDraft.tsx";
import { expect, onTestFinished, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { decide, press, screen, show, type, user, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { seeEverything } from "../testing/view.ts";
import { DesktopKnowledgeCenterPage } from "./DesktopKnowledgeCenterPage.tsx";
import { KnowledgeAdditions } from "./KnowledgeAdditions.tsx";

/**
 * A published Markdown text at revision 1 and rowVersion 3. Tests spread it and override what they
 * need, and several expect that 3 back in the bodies that are sent, so changing it here changes
 * what they have to assert.
 */
const document = (id: string, title: string): KnowledgeDocument => ({
  id,
  title,
  libraryId: "rules",
  libraryName: "Rules",
  folderId: null,
  folderPath: [],
  owner: { id: "ann", displayName: "Ann" },
  fileName: `${title}.md`,
  extension: "md",
  kind: "text",
  mediaType: "text/markdown",
  byteSize: 10,
  rowVersion: 3,
  revision: 1,
  parsedRevision: 1,
  publishedRevision: 1,
  reviewStatus: "published",
  indexing: { keywordReady: true },
  fileMeta: { parseStatus: "ready" },
  aiTagStatus: "completed",
  tags: [],
  tagsReviewed: false,
  favorite: false,
  actions: ["metadata"],
  canEdit: true,
  canShare: true,
  textEditable: true,
  createdAt: "2026-12-01T08:00:00.000Z",
  updatedAt: "2026-12-01T08:00:00.000Z",
});

/**
 * The body is typed never so that an answer may declare whatever body type it expects; with
 * unknown, the answers that name a narrower type would not be assignable.
 */
type Answers = Readonly<Record<string, (body: never, query: URLSearchParams) => unknown>>;

/** Answers by the resource's path; any other request fails. */
function knowledge(answers: Answers) {
  const request = vi.fn<(workspaceId: string, path: string, body?: unknown) => Promise<never>>(
    async (_workspaceId, path, body) => {
      // The base only makes a relative path parseable. A request for
      // "documents/d1/passages?revision=1" is looked up as "documents/d1/passages", once the
      // leading slash is cut off, and revision=1 reaches the answer as its second argument.
      const url = new URL(path, "https://test.invalid/");
      const answer = answers[url.pathname.slice(1)];
      // Thrown inside an async function, so the page gets a rejected promise, just as from an
      // answer that rejects by itself.
      if (!answer) throw new Error("notFound");
      return (await answer(body as never, url.searchParams)) as never;
    },
  );
  return { request, bridge: fakeBridge({ knowledgeCenter: { request } }).bridge };
}

/**
 * Returns an answer, not its result, so it can stand directly in a table; an answer that calls it
 * itself needs a second pair of parentheses.
 */
const passages = (content: string) => () => ({
  items: [{ ordinal: 0, headingPath: [], content }],
  total: 1,
  page: 1,
  pageSize: 50,
});

/**
 * The ordinal 0 is what a result's route names as passage=0.
 */
const hit = (found: KnowledgeDocument): KnowledgeSearchHit => ({
  document: found,
  title: [{ text: found.title, matched: false }],
  excerpt: [
    { text: "net 45 ", matched: false },
    { text: "payment", matched: true },
  ],
  passage: { ordinal: 0, headingPath: [] },
  score: 1,
});

test("results are read one after the other, and one that is no longer shared disappears", async () => {
  const [terms, manual] = [document("d1", "Terms"), document("d2", "Manual")];
  // The passages of d2 would still be answered although the document itself is refused. This makes
  // the last assertion meaningful: their text has to stay out of the page even when it can be
  // loaded.
  const { bridge } = knowledge({
    search: () => ({ items: [hit(terms), hit(manual)], total: 2, page: 1, pageSize: 30, searchSession: "s" }),
    "documents/d1": () => terms,
    "documents/d2": () => Promise.reject(new Error("notFound")),
    "documents/d1/passages": passages("Payment within 45 days"),
    "documents/d2/passages": passages("A secret"),
  });
  const { at, navigation } = fakeShell();
  await show(at("/knowledge/search?query=payment", <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("Payment within 45 days");
  // Enter acts on the focused result, and j later moves on from it to the next one.
  (await screen.findByRole("button", { name: "Terms" })).focus();
  await user.keyboard("{Enter}");
  // The route names the passage that was hit and the revision it was found in, so the tab opens at
  // the same text.
  expect(navigation.openNewTab).toHaveBeenCalledWith("/knowledge/documents/d1?passage=0&revision=1", "Terms");

  await user.keyboard("j");
  expect(screen.getByRole("button", { name: "Manual" })).toBe(globalThis.document.activeElement);
  await screen.findByText("This no longer exists, or is no longer open to you.");
  expect(screen.queryByText("A secret")).toBeNull();
});

test("who picks an earlier version of a result is shown that one", async () => {
  // With revision 2 as the newest, the single entry of the history, revision 1, is an earlier
  // version, and the route has to name it.
  const terms = { ...document("d1", "Terms"), revision: 2, publishedRevision: 2 };
  const { owner: author, createdAt } = terms;
  const { bridge } = knowledge({
    search: () => ({ items: [hit(terms)], total: 1, page: 1, pageSize: 30, searchSession: "s" }),
    "documents/d1": () => terms,
    "documents/d1/passages": passages("Payment within 45 days"),
    "lifecycle/d1": () => ({
      revisions: [{ revision: 1, author, createdAt, byteSize: 1 }],
      history: [],
    }),
  });
  const { at, navigation } = fakeShell();
  await show(at("/knowledge/search?query=payment", <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("Payment within 45 days");
  // More than one button can bear this name, so the last in the page is taken.
  await user.click(screen.getAllByRole("button", { name: "More actions" }).at(-1)!);
  await user.click(await screen.findByRole("menuitem", { name: "History" }));
  await user.click(await screen.findByRole("button", { name: "View" }));
  expect(navigation.openNewTab).toHaveBeenCalledWith("/knowledge/documents/d1?revision=1", "Terms");
});

test("a link to the knowledge centre of a workspace without one says so", async () => {
  // Every other request is refused here, and the page still has to explain itself instead of
  // showing an error.
  const { bridge } = knowledge({ bootstrap: () => ({ enabled: false }) });
  await show(fakeShell().at("/knowledge/libraries", <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("This workspace has no knowledge center");
});

test("a section of the settings stays until the tab has moved, as its unsaved changes may not be left", async () => {
  const { bridge } = knowledge({ bootstrap: () => ({ enabled: true, capabilities: {} }) });
  const { at, navigation } = fakeShell();
  // A navigation that never settles keeps the tab where it was, which is the state under test:
  // Libraries has been asked for, but leaving has not been agreed to.
  vi.mocked(navigation.navigate).mockReturnValue(new Promise(() => undefined));
  await show(at("/settings/knowledge?view=limits", <DesktopKnowledgeCenterPage />), { bridge });
  await user.click(await screen.findByRole("tab", { name: "Libraries" }));
  expect(navigation.navigate).toHaveBeenCalledWith("/settings/knowledge?view=libraries");
  // The view "limits" is the tab labelled Uploads. It has to remain selected, since switching
  // early would take the unsaved settings off the page.
  expect(screen.getByRole("tab", { selected: true }).textContent).toBe("Uploads");
});

test("a text that somebody else has saved meanwhile is compared, and neither gets lost", async () => {
  const opened = document("d1", "Terms");
  // Plays the stored copy. A save is accepted only with the current rowVersion, and then raises
  // both revision and rowVersion by one.
  let saved = { text: "first", mediaType: "text/markdown", revision: 1, rowVersion: 3 };
  const { bridge, request } = knowledge({
    "documents/d1": () => opened,
    "office/documents/d1/config": () => ({ provider: "text", title: "Terms", downloadUrl: "", revision: 1 }),
    "documents/d1/content"(body: { rowVersion: number; text: string } | undefined) {
      // The same path serves both directions: a request without a body reads, one with a body
      // saves.
      if (!body) return saved;
      if (body.rowVersion !== saved.rowVersion) throw new Error("conflict");
      saved = { ...saved, text: body.text, revision: saved.revision + 1, rowVersion: saved.rowVersion + 1 };
      return { ...opened, rowVersion: saved.rowVersion };
    },
  });
  const { at, navigation } = fakeShell();
  await show(at("/knowledge/documents/d1", <DesktopKnowledgeCenterPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Edit" }));
  expect(globalThis.document.title).toBe("Terms");
  // Another tab would only show this one again.
  expect(navigation.navigate).toHaveBeenCalledWith("/knowledge/documents/d1/edit");
  await show(at("/knowledge/documents/d1/edit", <DesktopKnowledgeCenterPage />), { bridge });
  const editor = await screen.findByRole("textbox", { name: "Terms" });
  editor.textContent = "mine";
  const save = await screen.findByRole("button", { name: "Save" });
  await waitFor(() => expect(save).toHaveProperty("disabled", false));
  // Cancelling the question has to leave the typed text alone, as the saves below still send it.
  await user.click(screen.getByRole("button", { name: "Discard changes" }));
  await user.click(await screen.findByRole("button", { name: "Cancel" }));
  // Somebody else's save lands after the editor has read rowVersion 3. The stored copy is now at
  // 5, so the next save is refused as a conflict.
  saved = { ...saved, text: "theirs", revision: 2, rowVersion: 5 };
  await user.click(save);
  await user.click(await screen.findByRole("button", { name: "Compare" }));
  // The refused save must not have replaced the other text before the user has chosen.
  expect(saved.text).toBe("theirs");
  await user.click(await screen.findByRole("button", { name: "Save mine" }));
  // Saving over the other text takes its rowVersion, 5, or it would be refused again. Revision 2
  // then becomes 3.
  await waitFor(() => expect(saved).toMatchObject({ text: "mine", revision: 3 }));
  // Two bodies in all, the refused save and the accepted one. Reads are left out because they have
  // no body.
  expect(request.mock.calls.filter(([, path, body]) => path.endsWith("content") && body)).toHaveLength(2);
});

test.each([true, false])(
  "a document's text is there until its pages are, unless it is read: %s",
  async (isRead) => {
    const page = { ...document("d1", "Tea"), kind: "document" as const, textEditable: false };
    // Holds back the layout, so that the text from the passages appears first and the test decides
    // when the pages arrive.
    const layout = Promise.withResolvers<object>();
    const { bridge } = knowledge({
      "documents/d1": () => page,
      "documents/d1/passages": passages("Tea likes acid soil"),
      "office/documents/d1/config": () => layout.promise,
    });
    await show(fakeShell().at("/knowledge/documents/d1", <DesktopKnowledgeCenterPage />), { bridge });
    const text = await screen.findByText("Tea likes acid soil");
    // Scrolling is what counts as reading. The event goes to the nearest ancestor with a tabindex,
    // or to the text itself when there is none.
    if (isRead) fireEvent.scroll(text.closest("[tabindex]") ?? text);
    layout.resolve({ provider: "html", title: "Tea", downloadUrl: "", frameUrl: "about:blank", revision: 1 });
    if (!isRead) await screen.findByTitle("Tea");
    // Looks at the very element found earlier, not at an equal one drawn anew: a text being read
    // stays connected, an unread one gives way to the original.
    await waitFor(() => expect(text.isConnected).toBe(isRead));
    screen.getByRole("radio", { name: isRead ? "Text" : "Original", checked: true });
  },
);

test("a PDF's text keeps its lines and columns, and its signs mean nothing", async () => {
  const pdf = { ...document("d1", "Prices"), kind: "document" as const, mediaType: "application/pdf" };
  // The layout never arrives, so the text from the passages stays on screen for the assertions.
  const { bridge } = knowledge({
    "documents/d1": () => pdf,
    "office/documents/d1/config": () => new Promise(() => undefined),
    "documents/d1/passages": passages("* Valid\n* from May\nName    Price\nTea        45"),
  });
  await show(fakeShell().at("/knowledge/documents/d1", <DesktopKnowledgeCenterPage />), { bridge });
  const text = await screen.findByText(/from May/);
  // The asterisks have to survive as plain characters, with both lines in one element, where
  // Markdown would have made a list of them. The lines with columns go to the next element, and
  // their runs of spaces are kept.
  expect(text.textContent).toBe("* Valid\n* from May");
  expect(text.nextElementSibling?.textContent).toBe("Name    Price\nTea        45");
});

test("a table that is no workbook keeps its lines", async () => {
  const table = { ...document("d1", "Prices"), kind: "sheet" as const, mediaType: "text/csv" };
  // The provider "none" leaves no original to show, so the passages are what is drawn, with the
  // line break between the rows intact.
  const { bridge } = knowledge({
    "documents/d1": () => table,
    "office/documents/d1/config": () => ({ provider: "none", title: "Prices", downloadUrl: "", revision: 1 }),
    "documents/d1/passages": passages("Name,Price\nTea,45"),
  });
  await show(fakeShell().at("/knowledge/documents/d1", <DesktopKnowledgeCenterPage />), { bridge });
  const text = await screen.findByText(/Tea/);
  expect(text.textContent).toBe("Name,Price\nTea,45");
});

test("what was typed right before the page is left is there when the text is edited again", async () => {
  const { bridge } = knowledge({
    "documents/d8": () => document("d8", "Terms"),
    "documents/d8/content": () => ({ text: "none", mediaType: "text/markdown", revision: 1, rowVersion: 3 }),
    "office/documents/d8/config": () => new Promise(() => undefined),
  });
  // Shows the same document with or without the editor. The bridge is shared, so its stored text
  // is "none" on every visit.
  const open = (route: string) =>
    show(fakeShell().at(`/knowledge/documents/d8${route}`, <DesktopKnowledgeCenterPage />), { bridge });
  await open("/edit");
  (await screen.findByRole("textbox", { name: "Terms" })).textContent = "mine";
  await waitFor(() => expect(screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", false));
  // Leaves without saving. As the bridge would still answer "none", finding "mine" on the way back
  // shows that the typed text was kept on this side.
  await open("");
  await open("/edit");
  expect((await screen.findByRole("textbox", { name: "Terms" })).textContent).toBe("mine");
});

test.each([
  ["gone", () => Promise.reject(new Error("notFound"))],
  ["only to be read", () => ({ ...document("d9", "Terms"), textEditable: false })],
])("what was typed into a document that is %s by now can be taken elsewhere", async (_, answer) => {
  // The draft has to lie under the workspace and the user that the page runs with, or the page
  // would not find it.
  const key = textDraftKey({ workspaceId: "design", actorId: "ann" }, "d9");
  writeDraft(key, { text: "mine", rowVersion: 3, revision: 1 });
  const { bridge } = knowledge({
    "documents/d9": answer,
    "office/documents/d9/config": () => new Promise(() => undefined),
  });
  await show(fakeShell().at("/knowledge/documents/d9/edit", <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("mine");
  await user.click(screen.getByRole("button", { name: "Delete" }));
  // Both buttons are called Delete, so the second is looked up inside the alert dialog.
  await user.click(within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }));
  await waitFor(() => expect(screen.queryByText("mine")).toBeNull());
});

test("a source opens in the version in which it was found, which is downloaded, while another can't be published", async () => {
  // The newest revision is an unpublished draft, 2, while publishedRevision stays at 1 from the
  // fixture. The route below asks for 1 and so shows something other than the newest.
  const newer = { revision: 2, parsedRevision: 2, reviewStatus: "draft", actions: ["submit"] };
  const draft = { ...document("d1", "Terms"), ...newer };
  // The passages depend on the query: revision=1 gets the payment terms, any other request the
  // text of the newest revision.
  const { bridge, request } = knowledge({
    "documents/d1": () => draft,
    "documents/d1/passages": (_, query) =>
      passages(query.get("revision") === "1" ? "Pay within 45 days" : "Contents")(),
    "office/documents/d1/config": () => ({ provider: "none" }),
    "libraries/rules": () => ({ reviewerIds: [], canManage: true }),
  });
  const route = "/knowledge/documents/d1?passage=0&revision=1";
  await show(fakeShell().at(route, <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("Pay within 45 days");
  await user.click(screen.getByRole("button", { name: "More actions" }));
  await user.click(await screen.findByRole("menuitem", { name: "Download" }));
  // The download has to name the revision on screen, 1. The fake has no answer for this path,
  // which doesn't matter, since only the request is checked.
  await waitFor(() =>
    expect(request).toHaveBeenCalledWith("design", "documents/d1/attachment?revision=1", undefined),
  );
  // Publishing would concern revision 2, which isn't the one being read. The button comes back
  // together with the newest text.
  expect(screen.queryByRole("button", { name: "Publish" })).toBeNull();
  await user.click(screen.getByRole("button", { name: "Back to the newest" }));
  await screen.findByText("Contents");
  await screen.findByRole("button", { name: "Publish" });
});

test("a member who manages no libraries is told so, and isn't offered to", async () => {
  const { bridge } = knowledge({
    // With an empty list and no right to manage libraries, the page must not invite the user to
    // make the first one.
    bootstrap: () => ({ enabled: true, capabilities: { manageLibraries: false } }),
    libraries: () => ({ items: [], total: 0, page: 1, pageSize: 20 }),
  });
  await show(fakeShell().at("/settings/knowledge", <DesktopKnowledgeCenterPage />), { bridge });
  await screen.findByText("You don't have permission to do this.");
  expect(screen.queryByRole("button", { name: "New library" })).toBeNull();
});

test("what is typed during a save stays, on the version that the save has made", async () => {
  const opened = document("d9", "Terms");
  // Holds the bodies in the order in which they were sent, while the next array holds the
  // functions that let the waiting saves finish.
  const sent: unknown[] = [];
  const answers: (() => void)[] = [];
  const { bridge } = knowledge({
    "documents/d9": () => opened,
    async "documents/d9/content"(body: { rowVersion: number; text: string } | undefined) {
      if (!body) return { text: "none", mediaType: "text/markdown", revision: 1, rowVersion: 3 };
      sent.push(body);
      // A save stays open until the test calls its function, which leaves time to type in between.
      await new Promise<void>((resolve) => void answers.push(resolve));
      // The first save goes from rowVersion 3 to 4 and from revision 1 to 2, the second to
      // rowVersion 5 and revision 3.
      return { ...opened, rowVersion: body.rowVersion + 1, revision: opened.revision + sent.length };
    },
  });
  const { at, navigation } = fakeShell();
  await show(at("/knowledge/documents/d9/edit", <DesktopKnowledgeCenterPage />), { bridge, toasts: true });
  const editor = await screen.findByRole("textbox", { name: "Terms" });
  // Saves by keyboard as soon as there is something to save, then waits until that many saves in
  // all have reached the bridge. It doesn't wait for their answers, which the test gives itself.
  const save = async (count: number) => {
    await waitFor(() =>
      expect(screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", false),
    );
    fireEvent.keyDown(editor, { key: "s", code: "KeyS", ctrlKey: true });
    await waitFor(() => expect(answers).toHaveLength(count));
  };
  editor.textContent = "one";
  await save(1);
  editor.textContent = "one two";
  await waitFor(() => expect(editor.textContent).toBe("one two"));
  // This confirms "one" while the editor already holds "one two". The answer must neither replace
  // the longer text nor mark it as saved, or the second save would find its button disabled.
  answers[0]?.();
  await screen.findByText("Saved");
  expect(editor.textContent).toBe("one two");
  await save(2);
  answers[1]?.();
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalledWith("/knowledge/documents/d9"));
  // The second body has to carry rowVersion 4, the one returned by the first save; with 3 it would
  // build on a version that is no longer current.
  expect(sent).toEqual([
    { rowVersion: 3, text: "one" },
    { rowVersion: 4, text: "one two" },
  ]);
});

test("the next document takes the place of the one that was decided on", async () => {
  // The ids are the titles in lower case, terms and manual, which the paths of the answers below
  // repeat.
  const submitted = ["Terms", "Manual"].map((title) => ({
    ...document(title.toLowerCase(), title),
    reviewStatus: "pending" as const,
    actions: ["approve", "reject"] as const,
  }));
  // Its length drives the other answers: after one decision the list starts at Manual and both
  // counts say 1, after two the list is empty.
  const decisions: object[] = [];
  const changesOf = (index: number) => () => ({
    document: submitted[index],
    published: "Before",
    submitted: "After",
  });
  // Bound to one document when the table is made, so an approval of Manual or a return of Terms
  // would find no answer and fail.
  const record = (index: number) => (body: object) => {
    decisions.push(body);
    return submitted[index];
  };
  const { bridge } = knowledge({
    bootstrap: () => ({ capabilities: { review: true }, pendingReviews: 2 - decisions.length }),
    reviews: () => ({ items: submitted.slice(decisions.length), total: 2 - decisions.length }),
    "reviews/terms": changesOf(0),
    "reviews/manual": changesOf(1),
    "lifecycle/terms/approve": record(0),
    "lifecycle/manual/reject": record(1),
  });
  const { at, navigation } = fakeShell();
  const open = (route: string) => show(at(route, <DesktopKnowledgeCenterPage />), { bridge });
  seeEverything();
  await open("/knowledge/reviews/terms");
  await decide("Approve");
  await waitFor(() => expect(navigation.navigate).toHaveBeenCalledWith("/knowledge/reviews"));
  // The list's own route names no document, so the page itself has to bring up Manual, the first
  // one still waiting.
  await open("/knowledge/reviews");
  await screen.findByRole("heading", { name: "Manual" });
  await user.click(screen.getByRole("button", { name: "Return" }));
  await user.type(await screen.findByRole("textbox"), "Name the source");
  // The first press asks for the note, this one sends it along with the decision.
  await user.click(screen.getByRole("button", { name: "Return" }));
  await screen.findByText("Nothing is waiting for your review");
  // An approval sends the rowVersion alone, a return also its note.
  expect(decisions).toEqual([{ rowVersion: 3 }, { rowVersion: 3, note: "Name the source" }]);
});

test("a folder's new name and a document's tags replace nothing that somebody else has entered unseen", async () => {
  // Folder and document play stored copies that refuse a change based on an older number. The
  // folder's answer throws, whereas the batch answers normally and lists the document as failed
  // with a count of 0, so the page has to notice both kinds of conflict.
  let folder = { id: "f", version: 1, name: "Contracts", parentId: null, documentCount: 0 };
  let terms = { ...document("d1", "Terms"), tags: ["draft"] };
  const { bridge } = knowledge({
    bootstrap: () => ({ enabled: true, capabilities: {} }),
    "libraries/rules": () => ({ id: "rules", name: "Rules", canManage: true }),
    "libraries/rules/folders": () => ({ items: [folder] }),
    "api/admin/libraries/rules/folders"(body: { version: number; name: string }) {
      if (body.version !== folder.version) throw new Error("conflict");
      folder = { ...folder, name: body.name, version: body.version + 1 };
      return { items: [folder] };
    },
    documents: () => ({ items: [terms], total: 1, page: 1, pageSize: 30 }),
    "documents/d1": () => terms,
    "lifecycle/batch"(body: { items: readonly { id: string; rowVersion: number }[]; tags: string[] }) {
      if (body.items[0]?.rowVersion !== terms.rowVersion)
        return { count: 0, failed: [{ id: "d1", code: "conflict" }] };
      terms = { ...terms, tags: body.tags, rowVersion: terms.rowVersion + 1 };
      return { count: 1, failed: [] };
    },
  });
  await show(fakeShell().at("/knowledge/libraries/rules", <DesktopKnowledgeCenterPage />), { bridge });
  await user.click(await screen.findByRole("button", { name: "Actions for “Contracts”" }));
  await user.click(await screen.findByRole("menuitem", { name: "Rename" }));
  // The dialog was opened on version 1, and somebody else's name makes it 2. The first Save is
  // therefore refused and shows "Agreements"; the second one, pressed with that name in sight, is
  // based on 2 and makes version 3.
  folder = { ...folder, name: "Agreements", version: 2 };
  await type("Name", "Deals");
  await press("Save");
  await screen.findByText(/Name is now: Agreements/);
  expect(folder.name).toBe("Agreements");
  await press("Save");
  await screen.findByRole("button", { name: "Actions for “Deals”" });

  // Opens the dialog for the tags and enters one more, but leaves saving to the caller, so that a
  // change can slip in before it.
  const addTag = async (tag: string) => {
    await user.click(screen.getByRole("button", { name: /More actions.*Terms/i }));
    await user.click(await screen.findByRole("menuitem", { name: "Edit tags" }));
    await user.type(await screen.findByRole("textbox", { name: "Tags" }), `${tag}{Enter}`);
  };
  await addTag("2027");
  // Another title raises rowVersion from 3 to 4 but touches no tags. The save has to go through
  // without a question, on the newer number.
  terms = { ...terms, title: "General terms", rowVersion: 4 };
  await press("Save");
  await waitFor(() => expect(terms.tags).toEqual(["draft", "2027"]));
  // The next round opens the same dialog, so this one has to be gone first.
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  await addTag("old");
  // This time the tags themselves were replaced, so the save has to stop and show them. Had it
  // merely taken the newer rowVersion, "final" would have been lost.
  terms = { ...terms, tags: ["final"], rowVersion: terms.rowVersion + 1 };
  await press("Save");
  await screen.findByText(/Tags is now: final/);
  expect(terms.tags).toEqual(["final"]);
});

test("a file that is chosen while another is being added isn't dropped with the closed dialog", async () => {
  const library = { id: "rules", name: "Rules", canContribute: true, canManage: false };
  const { request } = knowledge({
    bootstrap: () => ({ enabled: true, capabilities: {} }),
    libraries: () => ({ items: [library], total: 1 }),
    "libraries/rules": () => library,
    "libraries/rules/folders": () => ({ items: [] }),
    "sources/import": (body: { items: readonly { sourceId: string }[] }) => ({
      saved: body.items.map(({ sourceId }) => ({ sourceId, documentId: sourceId })),
      failed: [],
    }),
  });
  // Keeps the first upload running while the other files are chosen.
  const first = Promise.withResolvers<void>();
  const uploaded: string[] = [];
  const uploadFile = async (_workspace: string, _library: string, _maintenance: unknown, { name }: File) => {
    // Noted before the wait, so a name in this list means that the upload has begun, not that it
    // is finished.
    uploaded.push(name);
    if (name === "Film.md") await first.promise;
    return { sourceId: name };
  };
  const { bridge } = fakeBridge({ knowledgeCenter: { request, uploadFile } });
  await show(fakeShell().at("/inbox", <KnowledgeAdditions />), { bridge, toasts: true });
  const click = async (name: string) => user.click(await screen.findByRole("button", { name }));
  // Makes the request directly, as no page that offers additions is shown here. It runs in act
  // because the subscriber sets state outside a user event.
  const choose = (name: string, text = "text") =>
    act(async () =>
      requestKnowledgeAddition({ libraryId: "rules", files: [addableFile(new File([text], name))] }),
    );
  await choose("Film.md");
  await click("Add 1 item");
  await click("Continue in the background");
  // The two later files come in while Film.md is still uploading, and their dialogs are closed
  // without the files being confirmed.
  await choose("Notes.md");
  await click("Continue in the background");
  await choose("Empty.md", "");
  await click("Continue in the background");
  await act(async () => first.resolve());
  // Film.md is the one added. Notes.md was never confirmed and Empty.md has no content, which
  // makes two that are not.
  await screen.findByText("1 added, 2 not.");
  await click("Open");
  await click("Add 1 item");
  // After reopening, Notes.md can still be added. The empty file isn't counted in the button and
  // never reaches uploadFile.
  await waitFor(() => expect(uploaded).toEqual(["Film.md", "Notes.md"]));
});

test("a changed file becomes its document's next version, unless a colleague has added another meanwhile", async () => {
  const library = { id: "rules", name: "Rules", canContribute: true, canManage: false };
  let terms = { ...document("d1", "Terms"), fileName: "Terms.docx", extension: "docx", textEditable: false };
  const imported: unknown[] = [];
  const { request } = knowledge({
    bootstrap: () => ({ enabled: true, capabilities: {} }),
    libraries: () => ({ items: [library], total: 1 }),
    "libraries/rules": () => library,
    "libraries/rules/folders": () => ({ items: [] }),
    "documents/d1": () => terms,
    "documents/d1/passages": passages("Payment within 45 days"),
    "sources/import": ({
      items,
      submit,
    }: {
      readonly submit: boolean;
      readonly items: readonly { readonly replaces?: { readonly rowVersion: number } }[];
    }) => {
      // Records the submit flag first and the items after it, so one comparison covers both.
      imported.push([submit, ...items]);
      // The stored copy compares nothing but rowVersion. Whether the revision has moved has to be
      // noticed by the page, which decides if it may send the newer number.
      if (items[0]?.replaces?.rowVersion !== terms.rowVersion)
        return { saved: [], failed: [{ sourceId: "s", code: "conflict" }] };
      terms = { ...terms, revision: terms.revision + 1, rowVersion: terms.rowVersion + 1 };
      return { saved: [{ sourceId: "s", documentId: "d1", reviewerRequired: false }], failed: [] };
    },
  });
  const { bridge } = fakeBridge({
    knowledgeCenter: { request, uploadFile: async () => ({ sourceId: "s" }) },
  });
  const page = (
    <>
      <DesktopKnowledgeCenterPage />
      <KnowledgeAdditions />
    </>
  );
  await show(fakeShell().at("/knowledge/documents/d1", page), { bridge, toasts: true });
  // Other files were last kept as drafts.
  const last = { libraryId: "rules", folderId: null, publication: "draft" };
  // Replaces reading for every storage, whatever the key, so it has to be undone when the test
  // ends.
  const stored = vi.spyOn(Storage.prototype, "getItem").mockReturnValue(JSON.stringify(last));
  onTestFinished(() => stored.mockRestore());
  // Stops at the open dialog, before anything is confirmed, so that the document can change
  // between choosing the file and adding it.
  const choose = async () => {
    await user.click(await screen.findByRole("button", { name: "More actions" }));
    await user.click(await screen.findByRole("menuitem", { name: "New version from a file" }));
    const input = globalThis.document.querySelector("input[type=file]") as HTMLInputElement;
    await user.upload(input, new File(["text"], "Terms, corrected.docx"));
    await screen.findByRole("button", { name: "Add the new version" });
  };
  await choose();
  // Somebody has only changed its tags.
  terms = { ...terms, rowVersion: 7 };
  // The rowVersion went from 3 to 7 while the revision stayed at 1, so the import goes out with 7
  // and leaves the document at revision 2 and rowVersion 8.
  await press("Add the new version");
  await screen.findByText("New version added");
  // A new version is submitted, hence true, in spite of the remembered "draft". The single entry
  // also shows that no import with the old rowVersion was tried first.
  expect(imported).toEqual([[true, { sourceId: "s", replaces: { id: "d1", rowVersion: 7 } }]]);

  await choose();
  // Now the revision has moved as well, from 2 to 3: a colleague's version would be covered by
  // this file, so the page has to say so instead of adding it.
  terms = { ...terms, revision: 3, rowVersion: 9 };
  await press("Add the new version");
  await screen.findByText(/has got another version meanwhile/);
  // An accepted import would have made it 4.
  expect(terms.revision).toBe(3);
});

test("of two people who are taken off a document one after the other, neither keeps it", async () => {
  const share = (id: string) => ({
    id,
    documentId: "d1",
    title: "Terms",
    extension: "md",
    sharedBy: { id: "ann", displayName: "Ann" },
    sharedWith: { id, displayName: id },
    canEdit: false,
    createdAt: "2026-12-01T08:00:00.000Z",
  });
  // One promise holds back both endings, so the second person is taken off while the first request
  // is still unanswered.
  const answer = Promise.withResolvers<void>();
  const ended: string[] = [];
  // The id is noted only once the shared promise resolves, so the list tells which endings were
  // carried through.
  const end = (id: string) => () => answer.promise.then(() => void ended.push(id));
  const { bridge } = knowledge({
    bootstrap: () => ({ enabled: true, capabilities: {} }),
    collaborations: () => ({ items: [share("bob"), share("cem")], total: 2, page: 1, pageSize: 50 }),
    "collaborations/bob/end": end("bob"),
    "collaborations/cem/end": end("cem"),
  });
  await show(fakeShell().at("/knowledge/collaborations", <DesktopKnowledgeCenterPage />), { bridge });
  await user.click(await screen.findByText("By me"));
  // Nothing has been answered yet, so both rows keep their buttons and the second round finds the
  // other person at index 1.
  for (const at of [0, 1]) {
    await user.click((await screen.findAllByRole("button", { name: "Stop sharing" }))[at]!);
    await user.click(
      within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Stop sharing" }),
    );
  }
  answer.resolve();
  // Both have to arrive, in the order of the clicks; a second ending that replaced the first would
  // leave one name out.
  await waitFor(() => expect(ended).toEqual(["bob", "cem"]));
});
