/*
 * Runs the window for outside Markdown files against a fake bridge that keeps the texts in memory.
 * The tests push documents as the host would, close tabs by keyboard and type into the real
 * editor. What was saved and reported is collected in two arrays that the tests read at the end.
 */
import { act, fireEvent } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, waitFor } from "../testing/page.tsx";
import { DesktopExternalMarkdownWindow } from "./DesktopExternalMarkdownWindow.tsx";

/**
 * Ids in the shape of a UUID, such as aaaaaaaa-1111-4111-8111-aaaaaaaaaaaa. The first letter also
 * serves as the document's name, path and text.
 */
const IDS = ["a", "b", "c"].map((digit) => `${digit.repeat(8)}-1111-4111-8111-${digit.repeat(12)}`);
const [first = "", second = "", third = ""] = IDS;

/**
 * Filled by the fake bridge and shared by all tests, so they are emptied before each one.
 */
const saved: string[] = [];
const reported: boolean[] = [];

async function open() {
  // Made anew for each window, so a save in one test does not show in the next.
  const texts = new Map(IDS.map((id) => [id, `text ${id[0]}`]));
  // Reads the text when called, so the answer to a save already holds the new body.
  const describe = (sourceId: string) => ({
    sourceId,
    repositoryId: `external:${sourceId}`,
    path: `/notes/${sourceId[0]}.md`,
    title: `${sourceId[0]}`,
    bodyMarkdown: texts.get(sourceId) ?? "",
    modifiedAt: "2027-01-01T00:00:00.000Z",
    size: 6,
  });
  const { bridge, emit } = fakeBridge({
    personalWiki: {
      localSnapshot: () => ({
        repositories: [],
        entries: [],
        graphNodes: [],
        graphEdges: [],
        generatedAt: "2027",
      }),
      readExternalMarkdown: describe,
      saveExternalMarkdown(sourceId, body) {
        texts.set(sourceId, body);
        saved.push(body);
        return describe(sourceId);
      },
      reportUnsavedExternalMarkdown: (hasUnsavedText) => void reported.push(hasUnsavedText),
    },
  });
  // Has to come before the window is shown, which reads its first tab from the address on the
  // first render.
  history.replaceState(
    null,
    "",
    `/?surface=external-markdown&sourceId=${first}&title=a.md&titlebarInset=false`,
  );
  await show(<DesktopExternalMarkdownWindow />, { bridge });
  const push = (sourceId: string, title: string) =>
    emit(bridge.personalWiki.onExternalMarkdownOpened, { sourceId, title });
  return { push, closeWindow: () => emit(bridge.personalWiki.onExternalMarkdownClosing) };
}

/** Their names, the active one with a star. */
const tabs = () =>
  screen
    .getAllByRole("tab")
    .map((tab) => tab.title + (tab.getAttribute("aria-selected") === "true" ? "*" : ""));
const closeTab = (title: string) =>
  act(async () => void fireEvent.keyDown(screen.getByTitle(title), { key: "Delete" }));
/**
 * Changes the editor's element directly, as a browser would when a key is pressed.
 */
const typeInto = async (name: string) => {
  const editor = await screen.findByRole("textbox", { name });
  await act(async () => {
    editor.querySelector(".cm-line")?.append("!");
    // The editor reads what has changed in its element.
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
};

beforeEach(() => {
  saved.length = 0;
  reported.length = 0;
  localStorage.clear();
});

test("further documents become tabs; a known one keeps its place, and closing moves on to the next", async () => {
  const { push } = await open();
  await push(second, "b.md");
  await push(third, "c.md");
  // The id is known, so the tab keeps the middle place, takes the new title and becomes active.
  await push(second, "renamed.md");
  expect(tabs()).toEqual(["a.md", "renamed.md*", "c.md"]);
  expect(document.title).toBe("renamed.md");
  // The active tab was at index 1; c.md moves up to that index and becomes active.
  await closeTab("renamed.md");
  expect(tabs()).toEqual(["a.md", "c.md*"]);
  // This tab was not the active one, so c.md stays active.
  await closeTab("a.md");
  expect(tabs()).toEqual(["c.md*"]);
  // Replaced before the last tab goes, because the window then closes itself.
  const close = vi.spyOn(window, "close").mockReturnValue();
  await closeTab("c.md");
  await waitFor(() => expect(close).toHaveBeenCalled());
});

test("unsaved text is asked for before its tab or the window closes", async () => {
  const { closeWindow } = await open();
  await typeInto("a");
  // Closing before the page has reported its change would remove the tab without a question.
  await waitFor(() => expect(reported.at(-1)).toBe(true));
  await closeTab("a.md");
  // After Cancel the tab is still there and nothing has been written.
  await act(async () => screen.getByRole("button", { name: "Cancel" }).click());
  expect([tabs(), saved]).toEqual([["a.md*"], []]);

  const close = vi.spyOn(window, "close").mockReturnValue();
  await closeWindow();
  // There may be more than one Save button on the screen; the last is the dialog's, drawn after
  // the tabs.
  const buttons = screen.getAllByRole("button", { name: "Save" });
  await act(async () => buttons.at(-1)?.click());
  await waitFor(() => expect(close).toHaveBeenCalled());
  // The window must have reported false before it closed, after the one save of "text a" with its
  // added "!".
  expect([saved, reported.at(-1)]).toEqual([["text a!"], false]);
});
