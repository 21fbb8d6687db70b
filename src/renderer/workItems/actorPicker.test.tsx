/*
 * Drives the actor picker through a rendered page as a user would, and checks how assignees are
 * labelled. A small host component keeps the selection in state and prints the chosen ids into an
 * output element, which the tests read to learn what was applied. Actors come from a fixed list
 * through an in-memory page loader. Recent choices belong to a scope, so each picker test names
 * its own.
 */
import type { ActorOption, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { ActorPicker } from "@corvane/product-ui/actors/ActorPicker.tsx";
import { WorkspaceMemberNamesProvider } from "@corvane/product-ui/components/identity/memberDirectory.ts";
import { WorkAssignees } from "@corvane/product-ui/workItems/fields/chips.tsx";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import { screen, show, user, waitFor, within } from "../testing/page.tsx";

/**
 * Vi is the one marked as a viewer, which the extended view spells out beside the name.
 */
const ACTORS: readonly ActorOption[] = [
  { type: "MEMBER", id: "ann", name: "Ann" },
  { type: "MEMBER", id: "bo", name: "Bo" },
  { type: "MEMBER", id: "vi", name: "Vi", isViewer: true },
  { type: "AGENT", id: "analyst", name: "Analyst" },
];

/**
 * Matching is case-sensitive, and all matches come back whatever the page size. Created by me
 * removes just Analyst, which leaves the agents empty.
 */
async function loadPage({ category, query, page, pageSize, createdByMe }: ActorPageRequest) {
  const items = ACTORS.filter(
    ({ type, name }) => type === category && name.includes(query) && !(createdByMe && name === "Analyst"),
  );
  return { items, total: items.length, page, pageSize };
}

/**
 * A non-empty initial selection also switches the picker to multiple choice.
 */
function Picker({ scope, initial = [] }: { readonly scope: string; readonly initial?: ActorOption[] }) {
  const [selected, setSelected] = useState(initial);
  return (
    <WorkspaceMemberNamesProvider
      value={{ profiles: new Map(), viewerActorId: "ann", recentSelectionScope: scope }}
    >
      <ActorPicker
        label="Assignee"
        categories={["MEMBER", "AGENT"]}
        multiple={initial.length > 0}
        {...{ selected, loadPage }}
        onChange={setSelected}
      />
      <output>{selected.map(({ id }) => id).join()}</output>
    </WorkspaceMemberNamesProvider>
  );
}

const open = () => user.click(screen.getByRole("button", { name: "Assignee" }));
// Gives localStorage its real setItem back after the run that makes it throw.
afterEach(() => void vi.restoreAllMocks());

// The scope's name contains the flag, so the second run can't pass on what the first one stored.
// With setItem throwing, the recent choice still has to appear.
test.each([false, true])("a choice is offered again in its own scope (storage full: %s)", async (full) => {
  if (full) {
    vi.spyOn(localStorage, "setItem").mockImplementation(() => {
      throw new Error("full");
    });
  }
  await show(<Picker scope={`one-${full}`} />);
  await open();
  await user.click(await screen.findByRole("option", { name: "Analyst" }));
  // Bo replaces Analyst as the selection, so Analyst can be under Recent only as an earlier
  // choice.
  await open();
  await user.click(await screen.findByRole("option", { name: "Bo" }));
  await open();
  expect((await screen.findByRole("group", { name: "Recent" })).textContent).toContain("Analyst");

  await show(<Picker scope="two" />);
  expect(screen.queryByRole("group", { name: "Recent" })).toBeNull();
});

test("typing a name and Enter picks it", async () => {
  await show(<Picker scope="typing" />);
  await open();
  await screen.findByRole("option", { name: "Ann" });
  // Nothing clicks into a field first, so opening the picker has to put the focus where typing
  // filters.
  await user.keyboard("Bo");
  // Enter must wait for the filtered list, or it could act on the old one.
  await waitFor(() => expect(screen.getAllByRole("option")).toHaveLength(1));
  await user.keyboard("{Enter}");
  expect(document.querySelector("output")?.textContent).toBe("bo");
});

test("the extended view drops what it does not offer, and applies its choice on confirming", async () => {
  // SQUAD is not among the offered categories, so the squad is gone once the choice is confirmed.
  await show(<Picker scope="more" initial={[{ type: "SQUAD", id: "squad", name: "Squad" }]} />);
  await open();
  await user.click(screen.getByRole("button", { name: "Browse all…" }));
  const dialog = within(screen.getByRole("dialog"));
  await dialog.findByRole("button", { name: "Vi Can only read" });
  await user.click(await dialog.findByRole("button", { name: "Bo" }));
  await user.click(dialog.getByRole("radio", { name: "Agents" }));
  await user.click(dialog.getByRole("checkbox", { name: "Created by me" }));
  await dialog.findByText("No results");
  await user.click(dialog.getByRole("checkbox", { name: "Created by me" }));
  await user.click(await dialog.findByRole("button", { name: "Analyst" }));
  // Bo and Analyst are already marked in the dialog, yet the selection outside it stays as it was
  // until Confirm.
  expect(document.querySelector("output")?.textContent).toBe("squad");
  await user.click(dialog.getByRole("button", { name: "Confirm" }));
  expect(document.querySelector("output")?.textContent).toBe("bo,analyst");
});

test("a task says that its assignee has left, or is archived", async () => {
  const analyst = { type: "AGENT", id: "analyst", displayName: "Analyst", memberStatus: "ARCHIVED" };
  await show(<WorkAssignees showNames assignees={[analyst]} />);
  await screen.findByText("Analyst (archived)");
  const bo = { type: "MEMBER", id: "bo", displayName: "Bo" };
  await show(<WorkAssignees showNames assignees={[{ ...bo, memberStatus: "REMOVED" }]} />);
  await screen.findByText("Bo (left)");
  await show(<WorkAssignees showNames assignees={[{ ...bo, memberStatus: "ACTIVE" }]} />);
  // The match is on the full text, so "Bo (left)" would not satisfy it.
  await screen.findByText("Bo");
});
