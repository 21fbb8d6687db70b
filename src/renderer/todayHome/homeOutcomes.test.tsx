/*
 * Shows the outcomes of companion tool calls and memory changes with the real useHomeOutcomes hook
 * over a fake bridge, presses their buttons and checks what reaches the bridge. Answer passes one
 * finished tool call through OutcomeContext, and Changes asks AfterSegmentContext about a stretch
 * of the history. The arguments of a mock's last call show what taking a change back sends.
 */
import { HomeOutcomes } from "@corvane/product-ui/todayHome/companion/HomeOutcomes.tsx";
import { AfterSegmentContext } from "@corvane/product-ui/transcript/Transcript.tsx";
import { OutcomeContext } from "@corvane/product-ui/transcript/Turn.tsx";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import { use } from "react";
import { expect, test, vi } from "vitest";
import { fakeBridge } from "../testing/fakeBridge.ts";
import { press, screen, show } from "../testing/page.tsx";
import { useHomeOutcomes } from "./useHomeOutcomes.ts";

/**
 * A component of its own because a context is read from the providers above it: Answer renders
 * HomeOutcomes and so stands outside of what that provides.
 */
const Outcome = ({ call }: { readonly call: WorkbenchToolCall }) => use(OutcomeContext)?.(call);

function Answer({ name, output }: Pick<WorkbenchToolCall, "name" | "output">) {
  // Only name and output differ between the tests; the status says that the call has ended.
  const call = { id: "1", title: "", kind: "other", status: "completed", name, output } as WorkbenchToolCall;
  return (
    <HomeOutcomes source={useHomeOutcomes()}>
      <Outcome call={call} />
    </HomeOutcomes>
  );
}

const hidden = { editionId: "morning:2026-05-04", matterKey: "news:1", facet: "" };
const reminder = {
  id: "00000000-0000-4000-8000-000000000001",
  title: "Call Ann",
  timeZone: "UTC",
  recurrence: "DAILY" as const,
  localTime: "09:00",
};

test("a hidden card comes back, and a changed reminder is as before", async () => {
  const updateTodayCardPreferences = vi.fn(async () => ({}));
  const updateTodayReminder = vi.fn(async () => ({}));
  const changed = { ...reminder, localTime: "08:00", version: 2 };
  const listTodayReminders = async () => ({ items: [changed], total: 1, page: 1, pageSize: 100 });
  const { bridge } = fakeBridge({
    productSettings: { updateTodayCardPreferences, updateTodayReminder, listTodayReminders },
  });
  const cards = {
    setting: "cards",
    before: { version: 1, hidden: [], priorityTopics: [] },
    after: { version: 2, hidden: [hidden], priorityTopics: [] },
  };
  await show(<Answer name="corvane_update_card_preferences" output={{ ok: true, settingReceipt: cards }} />, {
    bridge,
  });
  await press("Undo");
  // Undo sends the old content with the newest version: the preferences were at version 1 before
  // and 2 after the change, so the empty lists of 1 go out with version 2.
  expect(updateTodayCardPreferences.mock.lastCall).toEqual([
    expect.any(String),
    { ...cards.before, version: 2 },
  ]);

  // The change went from 09:00 at version 1 to 08:00 at version 2. Undo is to name version 2 as
  // the current one and bring back 09:00.
  const receipt = { outcome: "saved", reminder: changed, before: { ...reminder, version: 1 } };
  await show(<Answer name="corvane_update_reminder" output={{ ok: true, reminderReceipt: receipt }} />, {
    bridge,
  });
  await screen.findByText(/Call Ann/);
  await press("Undo");
  // The id travels as an argument of its own, so it is taken out of the expected fields, which
  // hold no version either.
  const { id, ...before } = reminder;
  expect(updateTodayReminder.mock.lastCall).toEqual([expect.any(String), id, 2, before]);
});

test("a deleted reminder is restored once, whenever its answer is read again", async () => {
  // A next time this far ahead keeps the reminder from being past when the test runs.
  const deleted = { ...reminder, version: 2, nextFireAt: "2099-01-01T09:00:00Z" };
  const output = { ok: true, reminderReceipt: { outcome: "deleted", reminder: deleted } };
  // Shared by both fakes below: creating adds a reminder with the id "2", and lists read after
  // that contain it.
  const items: object[] = [];
  const productSettings = {
    listTodayReminders: async () => ({ items, total: items.length, page: 1, pageSize: 100 }) as never,
    createTodayReminder: vi.fn(async () => void items.push({ ...deleted, id: "2", version: 1 }) as never),
  };
  const answer = <Answer name="corvane_delete_reminder" output={output} />;
  const { bridge } = fakeBridge({ productSettings });
  await show(answer, { bridge });
  await screen.findByRole("button", { name: "Restore" });
  await press("Restore");
  await screen.findByText("Undone");
  // An empty page in between makes the second showing a new one, not an update of the first.
  await show(<></>, { bridge });
  await show(answer, { bridge });
  // The title is awaited first because queryByRole doesn't wait, and would also find no button on
  // a page that is still loading.
  await screen.findByText(/Call Ann/);
  expect(screen.queryByRole("button", { name: "Restore" })).toBeNull();
});

const AfterSegment = ({ from, to }: { readonly from: number; readonly to: number }) =>
  use(AfterSegmentContext)?.({ sessionId: "s", from, to });

function Changes(place: { readonly from: number; readonly to: number }) {
  return (
    <HomeOutcomes source={useHomeOutcomes()}>
      <AfterSegment {...place} />
    </HomeOutcomes>
  );
}

test("what was remembered and forgotten for a message can be taken back under its answer", async () => {
  const tea = { id: "tea", content: "Likes tea" };
  const [unrememberMemory, restoreMemories] = [vi.fn(async () => ({})), vi.fn(async () => ({}))];
  // Noon in UTC falls on May 4 from UTC-12 to UTC+11, so the date expected below holds across
  // those time zones.
  const until = "2028-05-04T12:00:00.000Z";
  // The changes sit at sequences 1 and 5. The stretch from 1 to 4 takes in only the first, and
  // that from 5 to 9 only the second, so each showing is about one change.
  const memoryChanges = async () => [
    { kind: "remembered" as const, sequence: 1, memories: [tea], state: "done" as const, until },
    {
      kind: "forgotten" as const,
      sequence: 5,
      memories: [tea, { id: "b", content: "Works in Berlin" }],
      state: "done" as const,
    },
  ];
  const { bridge } = fakeBridge({ digitalCompanion: { memoryChanges, unrememberMemory, restoreMemories } });
  await show(<Changes from={1} to={4} />, { bridge });
  await screen.findByText("Remembered: Likes tea");
  screen.getByText(/Kept until May 4, 2028/);
  await press("Undo");
  expect(unrememberMemory.mock.lastCall).toEqual([expect.any(String), "tea"]);
  await show(<Changes from={5} to={9} />, { bridge });
  await screen.findByText("Works in Berlin");
  // Both forgotten memories go back in one call with a list of ids, where a remembered one was
  // taken back by its single id.
  await press("Undo");
  expect(restoreMemories.mock.lastCall).toEqual([expect.any(String), ["tea", "b"]]);
});
