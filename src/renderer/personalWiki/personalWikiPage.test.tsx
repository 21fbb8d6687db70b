/*
 * Drives the desktop wiki page against a fake host whose files live in a Map. Calling start()
 * builds a fresh host and hands out the page together with that Map, so a test can type as a user
 * does, change files behind the page's back with write or rename, and compare the screen with what
 * is stored. Versions run through the whole fake: a write gives the file a later modifiedAt, and a
 * save has to name the one it started from. Drafts lie in localStorage, outside start(), and are
 * therefore cleared before each test.
 */
import { ProductDocumentTab } from "@corvane/product-ui/shell/tabs/ProductDocumentTab.tsx";
import { act, fireEvent } from "@testing-library/react";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PersonalWikiQuery } from "../../shared/personalWiki/wikiIndex.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, waitFor } from "../testing/page.tsx";
import { DesktopPersonalWikiPage } from "./DesktopPersonalWikiPage.tsx";

const status = { state: "READY", discovered: 1, processed: 1, skipped: 0, revision: 1 } as const;
const entry = (path: string, modifiedAt = "2027-01-01T00:00:00.000Z") => ({
  kind: "MARKDOWN" as const,
  mediaType: "text/markdown",
  modifiedAt,
  name: path,
  parentPath: "",
  path,
  size: 4,
});

/**
 * The entries can stay empty: as index is set, the hook offers queryRepository to the screen and
 * does not look notes up in this list.
 */
const snapshot = (activeRepositoryId: string) => ({
  activeRepositoryId,
  repositories: ["one", "two"].map((id) => ({ id, name: `Wiki ${id}`, path: `/${id}`, createdAt: "" })),
  entries: [],
  graphNodes: [],
  graphEdges: [],
  generatedAt: "2027-01-01T00:00:00.000Z",
  index: status,
});

/**
 * State is kept in closures, so two tests share no files, clock or active wiki. The functions
 * below may use clock and active before their declarations, since they run only after start() has
 * passed those lines.
 */
function start() {
  const files = new Map(
    ["Plan.md", "Old.md", "Shared.md", "Doomed.md", "Disputed.md", "Closed.md"].map((path) => [
      path,
      { text: `text of ${path}`, modifiedAt: "2027-01-01T00:00:00.000Z" },
    ]),
  );
  // Moves the clock on by a millisecond, so two writes never share a version. The first one after
  // the start gets 2027-01-02T00:00:00.001Z, later than what the prepared files have.
  const write = (path: string, text: string) =>
    files.set(path, { text, modifiedAt: new Date((clock += 1)).toISOString() });
  // Holds the text a note had at the moment it was deleted, which files can no longer tell.
  const trash: string[] = [];
  let clock = Date.parse("2027-01-02");
  let isBroken = true;
  // Set by selectRepository and read by later snapshots, so a wiki chosen through a route stays
  // active when the page refreshes.
  let active = "two";
  // Does nothing until the workspace "slow" has been asked for; from then on it resolves that
  // pending request.
  let answerFirst = () => {};
  const { bridge } = fakeBridge({
    personalWiki: {
      localSnapshot(workspaceId) {
        if (workspaceId === "slow")
          return new Promise((resolve) => (answerFirst = () => resolve(snapshot("one"))));
        // Fails for the first call only. The flag is cleared before the throw, so the retry gets a
        // snapshot.
        if (workspaceId === "broken" && isBroken) {
          isBroken = false;
          throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_READ_FAILED");
        }
        return snapshot(active);
      },
      selectRepository: (_workspaceId, id) => snapshot((active = id)),
      queryRepository(_workspaceId, _repositoryId, { kind, path = "" }: PersonalWikiQuery) {
        // The kind "entries" lists all files, any other kind just the one with this path. Without
        // a path nothing is found, as no file here has an empty one.
        const found = [...files]
          .filter(([file]) => kind === "entries" || file === path)
          .map(([file, { modifiedAt }]) => entry(file, modifiedAt));
        return {
          entries: found,
          page: 1,
          total: found.length,
          index: status,
          graphNodes: [],
          graphEdges: [],
        };
      },
      readRepositoryDocument(_workspaceId, _repositoryId, path) {
        const found = read(path);
        // This one body stands for a file that exists but can't be decoded as a note. The preview
        // below still answers for it.
        if (found.bodyMarkdown === "in GB 18030") throw new Error("DESKTOP_PERSONAL_WIKI_DOCUMENT_INVALID");
        return found;
      },
      readRepositoryFilePreview: (_workspaceId, _repositoryId, path) => ({
        kind: "TEXT",
        mediaType: "text/markdown",
        name: path,
        path,
        content: `text of ${path} in letters`,
      }),
      async saveRepositoryDocument(_workspaceId, _repositoryId, path, body, expected) {
        // A save is accepted only for the version it was based on. If the file was written at .001
        // and the page still names .000, it is refused and the file keeps its text.
        if (read(path).modifiedAt !== expected)
          throw new Error("DESKTOP_PERSONAL_WIKI_DOCUMENT_VERSION_CONFLICT");
        write(path, body);
        // Read before the wait, so the answer names the version of this save even if another write
        // comes in during the 20 ms.
        const saved = read(path);
        // The answer takes its time, and pages may read the file before it.
        await new Promise((resolve) => setTimeout(resolve, 20));
        return saved;
      },
      saveRepositoryDocumentCopy(_workspaceId, _repositoryId, { title, bodyMarkdown }) {
        write(`${title}.md`, bodyMarkdown);
        return read(`${title}.md`);
      },
      // The new name comes from the text: a note that starts with "# Trip" is moved to Trip.md,
      // and the caller learns the new path.
      nameRepositoryDocument(_workspaceId, _repositoryId, path) {
        const named = `${read(path).title}.md`;
        return (rename(path, named), { path: named });
      },
      renameRepositoryEntry(_workspaceId, repositoryId, path, _kind, name) {
        rename(path, `${name}.md`);
        return snapshot(repositoryId);
      },
      createRepositoryEntry(_workspaceId, repositoryId, { name }) {
        // The first free name wins: while Untitled.md exists, a new note becomes Untitled 1.md,
        // and once it has been renamed, Untitled.md is given out again.
        const path = [`${name}.md`, `${name} 1.md`].find((each) => !files.has(each)) ?? "";
        write(path, "");
        return { path, snapshot: snapshot(repositoryId) };
      },
      deleteRepositoryEntry(_workspaceId, repositoryId, path) {
        // Has to come before the deletion, because read throws for a path that is gone.
        trash.push(read(path).bodyMarkdown);
        files.delete(path);
        return snapshot(repositoryId);
      },
    },
  });
  // Moves the record as it is, with its modifiedAt. A page that knows the old version can
  // therefore save under the new path without a conflict.
  function rename(from: string, to: string): void {
    files.set(to, files.get(from) as { text: string; modifiedAt: string });
    files.delete(from);
  }
  function read(path: string) {
    const file = files.get(path);
    if (!file) throw new Error("DESKTOP_PERSONAL_WIKI_ENTRY_UNAVAILABLE");
    // The title is a heading on the very first line, since the pattern has no multiline flag;
    // otherwise the path stands in. "# Trip" gives "Trip", "text of Plan.md" gives "Plan.md".
    return {
      ...entry(path, file.modifiedAt),
      repositoryId: "one",
      title: /^# (.*)/.exec(file.text)?.[1] ?? path,
      bodyMarkdown: file.text,
    };
  }
  const page = (workspaceId: string, route = "/wiki") => (
    <DesktopPersonalWikiPage
      actorId="ann"
      controller={bridge.personalWiki}
      locale="en-US"
      onNavigate={() => undefined}
      route={route}
      workspaceId={workspaceId}
    />
  );
  const open = (workspaceId: string, route?: string) =>
    show(page(workspaceId, route), { bridge, toasts: true });
  return {
    open,
    page,
    bridge,
    files,
    write,
    rename,
    trash,
    // The inner arrow looks answerFirst up when it is called. Handing out the variable itself
    // would give the test the empty function from the start.
    answerFirst: () => act(async () => answerFirst()),
  };
}

/**
 * Types by changing the DOM of the editor's first line, at its end or in place of `replaced`. With
 * "# Untitled" there, the text "Trip" and replaced "Untitled" leave "# Trip". The name is the
 * textbox's label, which may lag behind the file's name after a rename.
 */
const typeInto = async (name: string, text: string, replaced = "") => {
  const editor = await screen.findByRole("textbox", { name });
  await act(async () => {
    const line = editor.querySelector(".cm-line");
    if (replaced) line?.replaceChildren(line.textContent.replace(replaced, text));
    else line?.append(text);
    // The editor reads what has changed in its element.
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
};

/**
 * Looks the button up at once and throws if it isn't there, so a test has to wait for the page to
 * be ready first.
 */
const press = (name: string) => act(async () => screen.getByRole("button", { name }).click());

beforeEach(() => localStorage.clear());

// The request for "slow" is still pending when "fast" is opened. Its answer would show Wiki one,
// so the absence of that button proves that it was dropped.
test("an answer for the workspace that was left is dropped", async () => {
  const { open, answerFirst } = start();
  await open("slow");
  expect(screen.getByRole("status").textContent).toBe("Loading…");
  await open("fast");
  await screen.findByRole("button", { name: "Wiki two" });
  await answerFirst();
  expect(screen.queryByRole("button", { name: "Wiki one" })).toBeNull();
});

test("a wiki that could not be read is read again, and nobody is asked for a first folder", async () => {
  // Replaces just the timeout functions, so the retry, which waits five seconds, can be fired at
  // once. The real ones come back even if the test fails.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { open } = start();
  await open("broken");
  expect(screen.getByRole("alert").textContent).toContain("Try again");
  expect(screen.queryByRole("button", { name: "Open a folder" })).toBeNull();
  await act(() => vi.runOnlyPendingTimersAsync());
  expect(screen.getByRole("button", { name: "Wiki two" })).toBeTruthy();
});

// The host starts with wiki two active, so seeing Wiki one means that the route's repository was
// selected before its path was opened.
test("a route names the wiki and the note to open", async () => {
  const { open } = start();
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  expect(screen.getByRole("button", { name: "Wiki one" })).toBeTruthy();
  expect(screen.getByRole("tab").textContent).toBe("Plan");
});

// The reading mode is left for the new note: a textbox appears, where a mode that was kept would
// show a document.
test("a new note can be written in, also by whoever was reading", async () => {
  const { open } = start();
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  await act(async () => screen.getByRole("radio", { name: "Read" }).click());
  await screen.findByRole("document", { name: "Plan.md" });
  await press("New note");
  await screen.findByRole("textbox", { name: "Untitled.md" });
});

test("a new note is called what its first title says, and whoever writes it goes on undisturbed", async () => {
  const { open, files } = start();
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  await press("New note");
  // This element is kept to check later that the rename did not replace the editor, which would
  // cost the writer the cursor.
  const editor = await screen.findByRole("textbox", { name: "Untitled.md" });
  await typeInto("Untitled.md", "# Untitled");
  await waitFor(() => expect(files.get("Untitled.md")?.text).toBe("# Untitled"));
  await typeInto("Untitled.md", "Trip", "Untitled");
  await waitFor(() => expect(files.get("Untitled.md")?.text).toBe("# Trip"));
  // Leaving the editor and coming back to the window is what lets the note take its name here.
  await act(async () => {
    editor.blur();
    dispatchEvent(new Event("focus"));
  });
  await waitFor(() => expect(screen.getByRole("tab").textContent).toBe("Trip"));
  expect([...files.keys()]).not.toContain("Untitled.md");
  expect(editor.isConnected).toBe(true);
  // The label is still Untitled.md because the editor was not rebuilt, yet the text must now reach
  // Trip.md.
  await typeInto("Untitled.md", " to Rome");
  await waitFor(() => expect(files.get("Trip.md")?.text).toBe("# Trip to Rome"));
});

test("of notes that are written one after the other, each keeps its text", async () => {
  const { open, files } = start();
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  // The names show when renaming happens. The second note is Untitled 1 because the first still
  // holds Untitled.md when it is created; by the third, the first has become Trip.md and the name
  // is free again.
  for (const [name, title] of [
    ["Untitled", "Trip"],
    ["Untitled 1", "Costs"],
    ["Untitled", "Team"],
  ] as const) {
    await press("New note");
    await screen.findByRole("textbox", { name: `${name}.md` });
    await typeInto(`${name}.md`, `# ${name}`);
    await waitFor(() => expect(files.get(`${name}.md`)?.text).toBe(`# ${name}`));
    await typeInto(`${name}.md`, title, name);
    await waitFor(() => expect(files.get(`${name}.md`)?.text).toBe(`# ${title}`));
  }
  // Leaves the third note, so that it takes its name as the others did.
  await press("New note");
  await waitFor(() => expect(files.get("Team.md")?.text).toBe("# Team"));
  expect([files.get("Trip.md")?.text, files.get("Costs.md")?.text]).toEqual(["# Trip", "# Costs"]);
});

test("a note that another desktop renames stays open under its new name", async () => {
  const { open, files, rename } = start();
  await open("fast", "/wiki?repository=one&path=Shared.md");
  await typeInto("Shared.md", " one");
  await waitFor(() => expect(files.get("Shared.md")?.text).toBe("text of Shared.md one"));
  // Happens on the host alone, without a change notice; the page finds out when the window gets
  // the focus.
  rename("Shared.md", "Budget.md");
  await act(async () => void dispatchEvent(new Event("focus")));
  await waitFor(() => expect(screen.getByRole("tab").textContent).toBe("Budget"));
  await typeInto("Shared.md", " two");
  await waitFor(() => expect(files.get("Budget.md")?.text).toBe("text of Shared.md one two"));
  expect(screen.queryByRole("alert")).toBeNull();
});

// The old key names just the wiki and the path. Opening the note shows the draft and leaves a
// single key, which also has the actor and the workspace, "ann:fast".
test("an unsaved text from before drafts named their workspace is still there, and goes with it", async () => {
  const { open } = start();
  const draft = JSON.stringify({ body: "An old thought", modifiedAt: "2026-12-01T00:00:00.000Z" });
  localStorage.setItem("cvn.draft.v1:wiki:one:Old.md", draft);
  await open("fast", "/wiki?repository=one&path=Old.md");
  const note = await screen.findByRole("textbox", { name: "Old.md" });
  expect(note.textContent).toBe("An old thought");
  expect(Object.keys(localStorage).filter((key) => key.endsWith("Old.md"))).toEqual([
    "cvn.draft.v1:wiki:ann:fast:one:Old.md",
  ]);
});

// Both pages have the same note open and save in turn. A page that still named the version from
// before the other's save would be refused by the fake, and the conflict message would show.
test("whoever goes on typing in another page of the window is in no conflict with himself", async () => {
  const { page, bridge, files } = start();
  const route = "/wiki?repository=one&path=Shared.md";
  const activate = (active: "workbench" | "tab") =>
    show(
      ["workbench", "tab"].map((id) => (
        <ProductDocumentTab
          key={id}
          id={id}
          active={id === active}
          // As the workbench, which keeps running.
          retained={id === "workbench"}
          onReplaceRoute={async () => true}
        >
          {page("fast", route)}
        </ProductDocumentTab>
      )),
      { bridge },
    );
  await activate("workbench");
  await typeInto("Shared.md", " one");
  await activate("tab");
  await typeInto("Shared.md", " two");
  await activate("workbench");
  await typeInto("Shared.md", " three");
  await waitFor(() => expect(files.get("Shared.md")?.text).toBe("text of Shared.md one two three"));
  expect(screen.queryByText("Another program has just changed this note")).toBeNull();
});

test("a note that is closed and chosen again has the text that its file has by then", async () => {
  const { open, files, write } = start();
  await open("fast", "/wiki?repository=one&path=Closed.md");
  await typeInto("Closed.md", " mine");
  await act(async () => void fireEvent.keyDown(screen.getByRole("tab"), { key: "Delete" }));
  await waitFor(() => expect(screen.queryByRole("textbox", { name: "Closed.md" })).toBeNull());
  // Checked without waiting: by the time the textbox is gone, the last words must be in the file.
  expect(files.get("Closed.md")?.text).toBe("text of Closed.md mine");
  write("Closed.md", "newer");
  // The keys do nothing until the tree has its entries.
  await vi.waitFor(async () => {
    for (const key of ["End", "Enter"])
      await act(async () => void fireEvent.keyDown(screen.getByRole("tree"), { key }));
    // Throws while the note isn't open, which makes waitFor press both keys again.
    screen.getByRole("textbox", { name: "Closed.md" });
  });
  await waitFor(() => expect(screen.getByRole("textbox").textContent).toBe("newer"));
});

// Reading fails with DOCUMENT_INVALID, which the hook does not report. The text comes from the
// preview, and no editor may appear, as saving from it would replace the file's bytes.
test("a note in another encoding can be read", async () => {
  const { open, write } = start();
  write("Plan.md", "in GB 18030");
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByText("text of Plan.md in letters");
  expect(screen.queryByRole("textbox", { name: "Plan.md" })).toBeNull();
});

test("a text whose file is gone is named, shown and saved as a new note", async () => {
  const { open, files } = start();
  // A draft for a path that the host doesn't have, so the text exists nowhere else. It may be
  // removed only once the copy has been saved.
  const key = "cvn.draft.v1:wiki:ann:fast:one:plans/Gone.md";
  localStorage.setItem(key, JSON.stringify({ body: "A thought", modifiedAt: "2026-12-01T00:00:00.000Z" }));
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  await act(async () => (await screen.findByRole("button", { name: "Gone" })).click());
  expect((await screen.findByRole("textbox", { name: "Gone" })).textContent).toBe("A thought");
  await press("Save as a new note");
  const copy = await screen.findByRole("textbox", { name: "Gone (my version).md" });
  expect([copy.textContent, files.get("Gone (my version).md")?.text]).toEqual(["A thought", "A thought"]);
  await waitFor(() => expect(screen.queryByRole("button", { name: "Gone" })).toBeNull());
  expect(localStorage.getItem(key)).toBeNull();
});

// Deleting saves pending words first. Doomed.md goes with " mine" in it; for Disputed.md that save
// is refused, so the deletion must stop and leave both texts.
test("a note in conflict is not deleted, and any other with its last words", async () => {
  const { open, files, write, trash } = start();
  const remove = async () => {
    const tree = await screen.findByRole("tree");
    await act(async () => void fireEvent.keyDown(tree, { key: "Delete" }));
    await press("Delete");
  };
  await open("fast", "/wiki?repository=one&path=Doomed.md");
  await typeInto("Doomed.md", " mine");
  await remove();
  await screen.findByText("1 deleted");
  expect(trash).toEqual(["text of Doomed.md mine"]);

  await open("fast", "/wiki?repository=one&path=Disputed.md");
  await typeInto("Disputed.md", " mine");
  // Gives the file a newer version than the page knows, so the typed word can't be saved.
  write("Disputed.md", "theirs");
  await remove();
  await screen.findByText("A note here is not in its file yet. Settle that first.");
  expect(files.get("Disputed.md")?.text).toBe("theirs");
});
