/*
 * Runs the view of copied documents against a fake bridge whose state sits in two closure
 * variables: the list of pages and whether a wiki has been opened. The test reads a copy, opens a
 * wiki folder, edits the copy and deletes it. The order matters, because each step starts from
 * what the one before left on screen and in those variables.
 */
import { WikiCopies } from "@corvane/product-ui/personalWiki/copies/WikiCopies.tsx";
import { act, fireEvent } from "@testing-library/react";
import { expect, test } from "vitest";
import { bindWorkspace } from "../data/pageContext.ts";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { screen, show, waitFor } from "../testing/page.tsx";
import { wikiNoteSave } from "./wikiDestinations.ts";

test("what was copied from the knowledge centre can be read, changed and deleted", async () => {
  // Reassigned by update and delete, so each later snapshot call answers with what the last write
  // left.
  let pages = [
    { id: "p1", title: "Travel rules", bodyMarkdown: "Fly **rarely**.", updatedAt: "2027-01-01" },
  ].map((page) => ({
    ...page,
    fileId: "f1",
    summary: "",
    sourceName: "rules.md",
    mediaType: "",
    status: "READY",
  }));
  let hasWiki = false;
  const { bridge } = fakeBridge({
    personalWiki: {
      snapshot: () => ({ pages }),
      // The stamp is split off so that it is checked against the one the view was shown, but not
      // stored as part of the page.
      update: (_workspaceId, _id, { expectedUpdatedAt, ...changes }) => {
        expect(expectedUpdatedAt).toBe("2027-01-01");
        pages = pages.map((page) => ({ ...page, ...changes, updatedAt: "2027-01-02" }));
        return { id: "p1" };
      },
      delete: () => void (pages = []),
      openRepository() {
        hasWiki = true;
        return {};
      },
      listWorkbenchWikiDirectories() {
        // Thrown until openRepository has run, which is the state in which the test expects "Open
        // a folder" to be offered.
        if (!hasWiki) throw new Error("DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND");
        return { repositoryId: "r1", repositoryName: "Notes" };
      },
      queryRepository: () => ({ entries: [] }),
    },
  });
  const press = (name: string) => act(async () => screen.getByRole("button", { name }).click());
  await show(
    <WikiCopies
      actions={bindWorkspace(bridge, "w1").personalWiki}
      wikiSave={wikiNoteSave(bridge.personalWiki, "w1", () => undefined)}
      onChanges={() => () => {}}
      openId="p1"
      onOpen={() => {}}
      onBack={() => {}}
    />,
    { bridge },
  );
  expect((await screen.findByText("rarely")).tagName).toBe("STRONG");

  // Agents read them only as long as there is no wiki.
  await screen.findByText(/your agents look there while they work/);
  await press("Add to wiki");
  await act(async () => (await screen.findByRole("button", { name: "Open a folder" })).click());
  await screen.findByText(/read a copy once you add it to your wiki/);
  await press("Cancel");

  await press("Edit");
  fireEvent.change(screen.getByRole("textbox", { name: "Text" }), { target: { value: "Take the train." } });
  await press("Save");
  await screen.findByText("Take the train.");

  await press("Delete");
  // More than one button can be called "Delete" here, on which getByRole would throw, so the last
  // one in document order is pressed.
  await act(async () => screen.getAllByRole("button", { name: "Delete" }).at(-1)?.click());
  await waitFor(() => screen.getByText("No copied documents yet"));
});
