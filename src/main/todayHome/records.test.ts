/*
 * Tests the records service against a test control plane, through a signed-in desktop with a
 * workspace of its own. Each test calls setUp for a fresh plane and then checks what the service
 * returns, what a later read shows, and which error code a refused call carries. Time is the
 * plane's: tests read it with plane.now() and move it with wait, and the expected dates depend on
 * it.
 */
import { expect, test } from "vitest";
import { postCompanionMessage } from "../../../platform/control-plane/todayHome/services.ts";
import type { SignedInState } from "../../shared/identity/authState.ts";
import { testDesktops } from "../identity/auth/testing/desktops.ts";
import { createDesktopTodayRecordsService } from "./records.ts";

async function setUp() {
  const { plane, client, wait, signedIn } = await testDesktops();
  const desktop = await signedIn("lin@example.com");
  const names = { name: "Team", slug: "team", workItemPrefix: "WI" };
  const {
    actorId,
    currentWorkspaceId: id = "",
    workspaces,
  } = (await desktop.createWorkspace(names)) as SignedInState;
  // The identity that messages are posted to. The empty defaults only satisfy the types; a created
  // workspace supplies the real ids.
  const member = { tenantId: workspaces[0]?.tenantId ?? "", workspaceId: id, actorId };
  return { plane, wait, id, actorId, member, today: createDesktopTodayRecordsService(client, desktop) };
}

test("of two desktops that change the same settings, the second one fails", async () => {
  const { today, id } = await setUp();
  const cards = await today.getTodayCardPreferences(id);
  const hidden = [{ editionId: "morning:2026-05-04", matterKey: "task:1", facet: "" }];
  const priorityTopics = [{ id: "topic-1", originMatterKey: "task:2", title: "Launch" }];
  const changed = { ...cards, hidden, priorityTopics };
  expect(await today.updateTodayCardPreferences(id, changed)).toEqual({ ...changed, version: 1 });
  // Both writes name the version that was read into cards. The first one moved it to 1, so this
  // one is out of date.
  await expect(today.updateTodayCardPreferences(id, cards)).rejects.toThrow("VERSION_CONFLICT");
  expect(await today.getTodayCardPreferences(id)).toMatchObject({ hidden, priorityTopics });
});

test("the brief's schedule is part of the companion policy, and a time can be switched off", async () => {
  const { today, id } = await setUp();
  // Taking eveningAt out is how a caller switches that time off: the service sends an empty string
  // for a time that is absent.
  const { eveningAt: _evening, ...morningOnly } = await today.getTodayBriefSchedule(id);
  const saved = await today.updateTodayBriefSchedule(id, { ...morningOnly, morningAt: "07:15" });
  expect(saved).toEqual({ ...morningOnly, morningAt: "07:15", version: 1 });
  const policy = await today.getTodayCompanionPolicy(id);
  expect(policy).toMatchObject({ morningAt: "07:15", version: 1 });
  expect(policy).not.toHaveProperty("eveningAt");

  // The policy and the schedule share one version: this write to the policy takes it from 1 to 2,
  // and the schedule then reads 2. The empty eveningAt comes back as an absent property.
  await today.updateTodayCompanionPolicy(id, { ...policy, timeZone: "Asia/Tokyo", eveningAt: "" });
  expect(await today.getTodayBriefSchedule(id)).toEqual({
    version: 2,
    timeZone: "Asia/Tokyo",
    morningAt: "07:15",
  });
  // Version 2 is current, so it is the hour without its leading zero that fails.
  await expect(today.updateTodayBriefSchedule(id, { version: 2, morningAt: "7:15" })).rejects.toThrow(
    "TODAY_BRIEF_SCHEDULE_INVALID",
  );
});

test("preferences belong to the account that the page shows", async () => {
  const { today, id, actorId } = await setUp();
  const empty = { version: 0, focusTopics: [], avoidTopics: ["golf"] };
  const editions = {
    morningFocusTopics: ["sales"],
    morningAvoidTopics: [],
    eveningFocusTopics: [],
    eveningAvoidTopics: ["sales"],
  };
  const saved = await today.updateTodayBriefPreferences(id, { ...empty, ...editions }, actorId);
  expect(saved).toEqual({ ...empty, ...editions, version: 1 });
  // A write replaces the preferences as a whole: the edition topics saved just before are gone,
  // not merged in.
  expect(await today.updateTodayBriefPreferences(id, { ...empty, version: 1 })).toEqual({
    ...empty,
    version: 2,
  });
  // All four edition lists were accepted above, and so was none of them; one alone is refused.
  await expect(
    today.updateTodayBriefPreferences(id, { ...empty, morningFocusTopics: [], version: 2 }),
  ).rejects.toThrow("TODAY_BRIEF_PREFERENCES_INVALID");

  const news = { version: 0, preferencePrompt: "Only local news" };
  await today.updateTodayInformationPreference(id, actorId, "news", news);
  expect(await today.getTodayInformationPreference(id, actorId, "news")).toEqual({ ...news, version: 1 });
  // Each kind has its own version, so saving news leaves moments at 0.
  expect(await today.getTodayInformationPreference(id, actorId, "moments")).toMatchObject({ version: 0 });
  await expect(today.getTodayInformationPreference(id, actorId, "weather")).rejects.toThrow(
    "TODAY_INFORMATION_PREFERENCE_INVALID",
  );
  // Here the workspace id stands in the place of the actor id, so it can't match the account that
  // is signed in.
  for (const call of [
    today.updateTodayBriefPreferences(id, saved, id),
    today.getTodayInformationPreference(id, id, "news"),
    today.updateTodayInformationPreference(id, id, "news", news),
  ]) {
    await expect(call).rejects.toThrow("WORKBENCH_IDENTITY_CHANGED");
  }
});

test("of an edition the newest batch is kept, in each language", async () => {
  const { today, id, plane, wait } = await setUp();
  const batch = (time: number, cards: readonly string[] = []) => ({
    id: "morning:2026-05-04",
    kind: "morning",
    generatedAt: new Date(time).toISOString(),
    narrative: { schemaVersion: 2, cards },
  });
  const first = batch(plane.now(), ["first"]);
  await today.saveTodayBriefBatch(id, "en-US", first);
  // Generated a second earlier than the stored batch. The call succeeds, but the list still shows
  // the first one.
  await today.saveTodayBriefBatch(id, "en-US", batch(plane.now() - 1000, ["of a slower desktop"]));
  expect(await today.listTodayBriefBatches(id, "en-US")).toEqual([first]);
  expect(await today.listTodayBriefBatches(id, "ja-JP")).toEqual([]);

  // 1e9 milliseconds is about eleven and a half days ahead. If that time were taken as it stands,
  // no batch of the present could replace this one, yet the batch saved a second later does.
  const ahead = batch(plane.now() + 1e9, ["of a desktop whose clock runs ahead"]);
  await today.saveTodayBriefBatch(id, "en-US", ahead);
  wait(1000);
  await today.saveTodayBriefBatch(id, "en-US", batch(plane.now()));
  expect(await today.listTodayBriefBatches(id, "en-US")).toEqual([batch(plane.now())]);
  // An absent value, a list in place of a batch, and an evening id on a batch whose kind is
  // morning.
  for (const invalid of [undefined, [first], { ...first, id: "evening:2026-05-04" }]) {
    await expect(today.saveTodayBriefBatch(id, "en-US", invalid)).rejects.toThrow(
      "TODAY_BRIEF_BATCH_INVALID",
    );
  }
});

test("the companion's messages are listed newest first and read once", async () => {
  const { today, id, plane, wait, member } = await setUp();
  const post = plane.service(postCompanionMessage);
  post(member, { category: "brief", title: "Your brief", body: "", sourceRef: { editionSignal: "true" } });
  wait(1000);
  const moment = post(member, { category: "moment", title: "A milestone", body: "Done" });
  await today.readTodayCompanionMessage(id, moment);
  // Reading it again must not fail as not found, and must not lower the unread count a second
  // time: of two messages, one stays unread.
  await today.readTodayCompanionMessage(id, moment);
  const page = await today.listTodayCompanionMessages(id, 1, 10);
  expect(page).toMatchObject({ total: 2, unreadCount: 1 });
  expect(page.items.map(({ title, read }) => [title, read])).toEqual([
    ["A milestone", true],
    ["Your brief", false],
  ]);
  await expect(today.readTodayCompanionMessage(id, id)).rejects.toThrow("TODAY_COMPANION_MESSAGE_NOT_FOUND");
  // A page below the first, one above the limit of a million, and a size that is not offered.
  for (const [number, size] of [
    [0, 10],
    [1_000_001, 10],
    [1, 25],
  ] as const) {
    await expect(today.listTodayCompanionMessages(id, number, size)).rejects.toThrow(
      "TODAY_COMPANION_MESSAGES_QUERY_INVALID",
    );
  }
});

const call = { title: "Call Wen", timeZone: "Europe/Berlin", localTime: "09:00" };

test("reminders are listed by their next time, and one in the past is refused", async () => {
  const { today, id } = await setUp();
  // 4 May 2026 is a Monday, and 09:00 in Berlin, 07:00 UTC in summer, has already passed on the
  // test's clock. So the weekly reminder falls on 11 May, while the one at 10:01 is still to come
  // that day.
  const weekly = await today.createTodayReminder(id, { ...call, recurrence: "WEEKLY", weekDay: 1 });
  const once = { ...call, recurrence: "ONCE", localDate: "2026-05-04" };
  const first = await today.createTodayReminder(id, { ...once, localTime: "10:01" });
  expect([weekly.nextFireAt, first.nextFireAt]).toEqual([
    "2026-05-11T07:00:00.000Z",
    "2026-05-04T08:01:00.000Z",
  ]);
  await expect(today.createTodayReminder(id, once)).rejects.toThrow("TODAY_REMINDER_TIME_PAST");
  // Created second but listed first, because its time comes a week before the weekly one's.
  expect(await today.listTodayReminders(id, 1, 10)).toEqual({
    items: [first, weekly],
    page: 1,
    pageSize: 10,
    total: 2,
  });

  // The new content replaces the old, so weekDay is gone, and the next 09:00 is that of 5 May.
  const daily = await today.updateTodayReminder(id, weekly.id, 1, { ...call, recurrence: "DAILY" });
  expect(daily).toEqual({
    ...call,
    recurrence: "DAILY",
    id: weekly.id,
    version: 2,
    nextFireAt: "2026-05-05T07:00:00.000Z",
  });
  // The update made it version 2, so a delete that names 1 is refused and the reminder stays.
  await expect(today.deleteTodayReminder(id, daily.id, 1)).rejects.toThrow("VERSION_CONFLICT");
  await today.deleteTodayReminder(id, daily.id, 2);
  await expect(today.deleteTodayReminder(id, daily.id, 2)).rejects.toThrow("TODAY_REMINDER_NOT_FOUND");
  await expect(today.listTodayReminders(id, 1, 25)).rejects.toThrow("TODAY_REMINDER_PAGE_INVALID");
});

// A weekly reminder without its weekday, a date that February doesn't have, a name that is no time
// zone, and an hour past 23.
test.each([
  { ...call, recurrence: "WEEKLY" },
  { ...call, recurrence: "ONCE", localDate: "2026-02-30" },
  { ...call, recurrence: "DAILY", timeZone: "__browser__" },
  { ...call, recurrence: "DAILY", localTime: "24:00" },
])("the reminder %j is invalid", async (reminder) => {
  const { today, id } = await setUp();
  await expect(today.createTodayReminder(id, reminder)).rejects.toThrow("TODAY_REMINDER_INVALID");
});
