import { act } from "@testing-library/react";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { PersonalWikiQuery } from "../../shared/personalWiki/wikiIndex.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show } from "../testing/page.tsx";
import { DesktopPersonalWikiPage } from "./DesktopPersonalWikiPage.tsx";

const status = { state: "READY", discovered: 1, processed: 1, skipped: 0, revision: 1 } as const;
const entry = (path: string) => ({
  kind: "MARKDOWN" as const,
  mediaType: "text/markdown",
  modifiedAt: "2027-01-01T00:00:00.000Z",
  name: path,
  parentPath: "",
  path,
  size: 4,
});

const snapshot = (activeRepositoryId: string) => ({
  activeRepositoryId,
  repositories: ["one", "two"].map((id) => ({ id, name: `Wiki ${id}`, path: `/${id}`, createdAt: "" })),
  entries: [],
  graphNodes: [],
  graphEdges: [],
  generatedAt: "2027-01-01T00:00:00.000Z",
  index: status,
});

function start() {
  const files = ["Plan.md"];
  let isBroken = true;
  let answerFirst = () => {};
  const { bridge } = fakeBridge({
    personalWiki: {
      localSnapshot(workspaceId) {
        if (workspaceId === "slow")
          return new Promise((resolve) => (answerFirst = () => resolve(snapshot("one"))));
        if (workspaceId === "broken" && isBroken) {
          isBroken = false;
          throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_STATE_READ_FAILED");
        }
        return snapshot("two");
      },
      selectRepository: (_workspaceId, id) => snapshot(id),
      queryRepository(_workspaceId, _repositoryId, { kind, path = "" }: PersonalWikiQuery) {
        const found = files.filter((file) => kind === "entries" || file === path).map(entry);
        return {
          entries: found,
          page: 1,
          total: found.length,
          index: status,
          graphNodes: [],
          graphEdges: [],
        };
      },
      readRepositoryDocument: (_workspaceId, repositoryId, path) => ({
        ...entry(path),
        repositoryId,
        title: path,
        bodyMarkdown: `text of ${path}`,
      }),
    },
  });
  const open = (workspaceId: string, route = "/wiki") =>
    show(
      <DesktopPersonalWikiPage
        actorId="ann"
        controller={bridge.personalWiki}
        locale="en-US"
        onNavigate={() => undefined}
        route={route}
        workspaceId={workspaceId}
      />,
      { bridge },
    );
  return { open, answerFirst: () => act(async () => answerFirst()) };
}

beforeEach(() => localStorage.clear());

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
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { open } = start();
  await open("broken");
  expect(screen.getByRole("alert").textContent).toContain("Try again");
  expect(screen.queryByRole("button", { name: "Open a folder" })).toBeNull();
  await act(() => vi.runOnlyPendingTimersAsync());
  expect(screen.getByRole("button", { name: "Wiki two" })).toBeTruthy();
});

test("a route names the wiki and the note to open", async () => {
  const { open } = start();
  await open("fast", "/wiki?repository=one&path=Plan.md");
  await screen.findByRole("textbox", { name: "Plan.md" });
  expect(screen.getByRole("button", { name: "Wiki one" })).toBeTruthy();
  expect(screen.getByRole("tab").textContent).toBe("Plan");
});

test("an unsaved text from before drafts named their workspace is still there, and goes with it", async () => {
  const { open } = start();
  const draft = JSON.stringify({ body: "An old thought", modifiedAt: "2026-12-01T00:00:00.000Z" });
  localStorage.setItem("cvn.draft.v1:wiki:one:Plan.md", draft);
  await open("fast", "/wiki?repository=one&path=Plan.md");
  const note = await screen.findByRole("textbox", { name: "Plan.md" });
  expect(note.textContent).toBe("An old thought");
  expect(Object.keys(localStorage).filter((key) => key.endsWith("Plan.md"))).toEqual([
    "cvn.draft.v1:wiki:ann:fast:one:Plan.md",
  ]);
});
