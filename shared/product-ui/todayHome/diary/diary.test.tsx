/*
 * Checks that composing a page hands over all the day's events, oldest first, with local times and
 * with the activity of others described.
 */
import { expect, test, vi } from "vitest";
import { screen, show, user } from "../../../../src/renderer/testing/page.tsx";
import { TodayHomeContext, type TodayHome } from "../context.ts";
import { Diary } from "./Diary.tsx";

test("a page is written from the whole day, by its member's clock", async () => {
  // setHours works in local time and returns a timestamp, so this is the member's midnight
  // whatever zone the test runs in.
  const begun = new Date().setHours(0, 0, 0, 0);
  // Twelve talks, one a minute from 00:00 to 00:11, turned round so that the newest comes first
  // and the diary has to sort them.
  const talks = Array.from({ length: 12 }, (_, minute) => ({
    title: `Talk ${minute}`,
    updatedAt: new Date(begun + minute * 60_000).toISOString(),
  })).toReversed();
  const done = { kind: "STATUS_CHANGED", summary: "DONE", actorName: "Ben" };
  const workSource = {
    // The small default would drop nine talks if the diary asked without a size.
    loadConversations: async (size = 3) => talks.slice(0, size),
    loadActivity: async () => ({
      items: [
        { title: "Budget", latestActivity: { ...done, occurredAt: new Date(begun + 3_600_000).toJSON() } },
      ],
    }),
  };
  const compose = vi.fn(async () => ({ title: "Busy", text: "Twelve talks." }));
  const store = { list: async () => ({ items: [], hasMore: false }) };
  await show(
    <TodayHomeContext value={{ workSource, hasModel: true } as unknown as TodayHome}>
      <Diary source={{ store, compose } as never} />
    </TodayHomeContext>,
  );
  await user.click(await screen.findByRole("button", { name: "Have it written from the day" }));
  await screen.findByDisplayValue("Twelve talks.");
  // Index 0 is talk 11 and gets "00:11"; the expectation below reverses the list again.
  const events = talks.map(({ title }, index) => ({
    title,
    time: `00:${String(11 - index).padStart(2, "0")}`,
  }));
  expect(compose).toHaveBeenCalledWith(expect.any(String), [
    ...events.toReversed(),
    // The diary is its member's, who hasn't done this.
    { title: "Budget", time: "01:00", text: expect.stringContaining("Ben") },
  ]);
});
