/*
 * Runs the mention hook against a fake bridge and follows one mounted component through four
 * stages: a working roster, a failing roster, a failing directory as well, and a retry once both
 * work again. The `failing` set is read at call time, so changing it affects the next load. Each
 * stage starts from the state the one before has left, so their order matters.
 */
import type { MentionRoster } from "@corvane/product-ui/composer/suggestions.ts";
import { act } from "react";
import { expect, test } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { show, waitFor } from "../testing/page.tsx";
import { useDesktopWorkbenchMentions } from "./mentions.ts";

test("digital employees come with the roster, or from their directory where it fails", async () => {
  const failing = new Set<string>();
  const answer = <Value,>(source: string, value: Value) =>
    failing.has(source) ? Promise.reject(new Error("OFFLINE")) : value;
  // Two pages, so that reading only the first would lose "both". The archived employee must not be
  // offered.
  const pages = [
    [
      { id: "new", name: "New", lifecycle: "ACTIVE" },
      { id: "old", name: "Old", lifecycle: "ARCHIVED" },
    ],
    [{ id: "both", name: "Both", lifecycle: "ACTIVE", roleTitle: "Buyer" }],
  ] as const;
  const { bridge } = fakeBridge({
    workItems: {
      loadMentionRoster: () =>
        answer("roster", {
          members: [{ id: "li", name: "Li" }],
          squads: [{ id: "crew", name: "Crew" }],
          digitalEmployees: [{ id: "both", name: "Both", avatarObjectId: "face", roleTitle: "Clerk" }],
        }),
    },
    agents: {
      loadDigitalEmployeePage: (_workspace, { page }) =>
        answer("directory", { items: pages[page - 1] ?? [], totalPages: 2 }),
    },
  });
  const seen: MentionRoster[] = [];
  // Renders nothing and records the hook's result on each render, so the last element is the
  // current one.
  const Probe = () => void seen.push(useDesktopWorkbenchMentions());
  const roster = () => seen.at(-1) ?? expect.unreachable();
  const shows = (ids: string[][], states: MentionRoster["mentionLoadStates"]) =>
    waitFor(() => {
      expect(roster().mentionGroups.map(({ values }) => values.map(({ id }) => id))).toEqual(ids);
      expect(roster().mentionLoadStates).toMatchObject(states ?? {});
    });

  await show(<Probe />, { bridge });
  // The order is that of the workbench: agents, squads, digital employees, orchestrations,
  // members.
  await shows([[], ["crew"], ["both"], [], ["li"]], { SQUAD: "ready", DIGITAL_EMPLOYEE: "ready" });
  expect(roster().mentionGroups[2]?.values[0]).toMatchObject({
    roleTitle: "Clerk",
    avatarUrl: expect.stringContaining("/face?inline=1"),
  });

  failing.add("roster");
  await act(async () => roster().onOpenMentionMenu?.());
  // "new" comes from the first page and "both" from the second. The squads and members loaded
  // before are gone, since a failed source offers nothing.
  await shows([[], [], ["new", "both"], [], []], { SQUAD: "error", DIGITAL_EMPLOYEE: "ready" });

  failing.add("directory");
  await act(async () => roster().onOpenMentionMenu?.());
  await shows([[], [], [], [], []], { DIGITAL_EMPLOYEE: "error" });

  failing.clear();
  // Retrying squads also restores the digital employees, because they come from the roster again
  // once it loads.
  await act(async () => roster().onRetryMentionCategory?.("SQUAD"));
  await shows([[], ["crew"], ["both"], [], ["li"]], { SQUAD: "ready", DIGITAL_EMPLOYEE: "ready" });
});
