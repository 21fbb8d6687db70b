import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { watchCompanion } from "./companion.ts";

const message = (id: string, createdAt: string, read = false) => ({
  id,
  category: "moment",
  title: "New",
  body: "Report is done.",
  read,
  createdAt,
});

test("the companion's new messages are handed over once, in their order; older and read ones aren't", async () => {
  const items = [
    message("new", "2027-01-03"),
    message("old", "2026-12-31"),
    message("read", "2027-01-03", true),
  ];
  const deliver = vi.fn<(...values: unknown[]) => Promise<void>>(async () => undefined);
  const listTodayCompanionMessages = vi.fn<() => Promise<object>>(async () => ({ items }));
  const controller = new AbortController();
  watchCompanion({
    bridge: {
      inbox: { getPreferences: async () => ({}) },
      shell: { notificationPermission: async () => ({ state: "granted" }) },
      productSettings: {
        getPersonalPreferences: async () => ({ nativeNotifications: true }),
        listTodayCompanionMessages,
        deliverTodayMomentNotification: deliver,
      },
    },
    workspaceId: "w",
    startedAt: Date.parse("2027-01-01"),
    signal: controller.signal,
    current: () => ({ t: createTranslator("en-US"), workspaceSlug: "acme" }),
  } as never);
  const announce = () => dispatchEvent(new Event(todaySignalEvent("messages")));
  announce();
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledOnce());
  items.unshift(message("newest", "2027-01-05"), message("newer", "2027-01-04"));
  announce();
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledTimes(3));
  expect(deliver.mock.calls.map(([, id]) => id)).toEqual(["new", "newer", "newest"]);
  controller.abort();
  announce();
  expect(listTodayCompanionMessages).toHaveBeenCalledTimes(2);
});
