/*
 * Tests the cleanup loader alone, with a promise held open, and then the reminder component
 * against a fake bridge. The snapshots differ only in their counts and share one selection, so
 * that the selection sent for closing can be compared with the one shown.
 */
import type { SkillCleanupSnapshot } from "@corvane/client-sdk/skills/pageModels.ts";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { pageText, press, show, waitFor } from "../testing/page.tsx";
import { fakeShell } from "../testing/route.tsx";
import { createCleanupLoader } from "./cleanupLoader.ts";
import { DesktopSkillCleanupReminder } from "./DesktopSkillCleanupReminder.tsx";

const selection = { evaluatedAt: "2026-05-04T08:00:00.000Z", selectionToken: "token" };
const snapshot = (idleCount: number, enabledCount = 150): SkillCleanupSnapshot => ({
  ...selection,
  page: 1,
  pageSize: 10,
  enabledCount,
  idleCount,
  localTaskActive: false,
  items: [],
});

test("calls during a load coalesce into one more request, and the first result is dropped", async () => {
  const first = Promise.withResolvers<SkillCleanupSnapshot>();
  // The first load stays pending until the test resolves it, so the next two refreshes surely fall
  // within it.
  const load = vi.fn().mockReturnValueOnce(first.promise).mockResolvedValue(snapshot(2));
  const loader = createCleanupLoader(load);
  const shown: unknown[] = [];
  loader.subscribe(() => shown.push(loader.getState().snapshot?.idleCount));
  loader.refresh();
  loader.refresh({ refreshCatalog: true });
  // Asks for the page that is already loading, so only force gets it queued. It takes the place of
  // the query before it but keeps that one's refreshCatalog, which is why the second request has
  // the flag.
  loader.refresh({ page: 1 }, true);
  first.resolve(snapshot(1));
  await waitFor(() => expect(shown).toContain(2));
  expect(shown).not.toContain(1);
  expect(load.mock.calls).toEqual([
    [{ page: 1, pageSize: 10 }],
    [{ page: 1, pageSize: 10, refreshCatalog: true }],
  ]);
});

test("the reminder closes the selection that it shows, and then goes away", async () => {
  // Three idle skills at first and none in any later load, so that the reminder has a reason to go
  // away.
  const loadCleanup = vi.fn().mockResolvedValueOnce(snapshot(3)).mockResolvedValue(snapshot(0));
  const closeIdleSkills = vi.fn(async () => ({ disabledCount: 2, retainedCount: 1 }));
  const { bridge } = fakeBridge({ skills: { loadCleanup, closeIdleSkills } });
  await show(fakeShell().at("/skills", <DesktopSkillCleanupReminder />), { bridge, toasts: true });
  await waitFor(() => expect(pageText()).toContain("Skills unused for more than 7 days: 3"));
  expect(pageText()).not.toContain("Manage skills");
  await press("Disable idle skills");
  await waitFor(() => expect(pageText()).toContain("Kept because they changed: 1"));
  // The first argument may be any string. The second must be just evaluatedAt and the token from
  // the snapshot on show, without its counts or items.
  expect(closeIdleSkills).toHaveBeenCalledExactlyOnceWith(expect.any(String), selection);
  await waitFor(() => expect(pageText()).not.toContain("Tidy up your skills"));
});
