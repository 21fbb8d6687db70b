/*
 * Runs reminders through a test workspace whose clock the tests move by hand. The setup signs in a
 * member with the role of a viewer and wraps the client's calls, and the tests then let time pass
 * and look at the inbox, the list and the stored trigger.
 */
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { fireDueSchedules } from "../triggers/schedules.ts";
import { triggers } from "../triggers/services.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const EMAIL = "ann@example.com";
const daily = {
  title: "Call Wen",
  timeZone: "Europe/Berlin",
  localTime: "10:30",
  recurrence: "DAILY",
} as const;

async function setUp() {
  const { plane, client, scope, wait, addMember, signIn } = await startTestWorkspace();
  const { workspaceId } = scope;
  const member = addMember("VIEWER", EMAIL);
  // Logins end during the days that pass.
  const token = () => signIn(EMAIL).accessToken;
  const page = { page: 1, pageSize: 10, unreadOnly: false };
  return {
    plane,
    member,
    create: (reminder: Parameters<typeof client.createTodayReminderV1>[1]) =>
      client.createTodayReminderV1(workspaceId, reminder, undefined, token()),
    // The tag is version 1, the one a new reminder is stored with, so this fits reminders that
    // haven't been updated.
    remove: (id: string) => client.deleteTodayReminderV1(workspaceId, id, '"1"', token()),
    list: async () => (await client.listTodayRemindersV1(workspaceId, 1, 10, token())).items,
    inbox: async () => (await client.listNotificationPageV1(workspaceId, page, token())).items,
    // Moves the clock in one jump and only then fires what is due, so a long jump stands for a
    // time in which nothing ran.
    pass: (milliseconds: number) => {
      wait(milliseconds);
      fireDueSchedules(plane);
    },
  };
}

test("a reminder reaches its member once for each due time, and once after days of sleep", async () => {
  const { create, list, inbox, pass } = await setUp();
  const { id } = await create(daily);
  await create({ ...daily, title: "Leave", recurrence: "ONCE", localDate: "2026-05-04" });
  const nextTimes = async () => (await list()).map(({ title, nextFireAt }) => [title, nextFireAt]);

  // Two passes around one due time: what the first has fired must not be fired again by the
  // second.
  pass(30 * MINUTE);
  pass(MINUTE);
  const items = await inbox();
  expect(items.map(({ title }) => title).sort()).toEqual(["Call Wen", "Leave"]);
  expect(items.find(({ targetId }) => targetId === id)).toMatchObject({
    kind: "SUBSCRIPTION",
    targetType: "TODAY_REMINDER",
    context: { desktopEligible: true },
  });
  // In May, 10:30 in Berlin is 08:30 UTC. The one-time reminder has no next time left and
  // therefore comes last.
  expect(await nextTimes()).toEqual([
    ["Call Wen", "2026-05-05T08:30:00.000Z"],
    ["Leave", undefined],
  ]);

  // The due times of 5, 6 and 7 May go by in one jump, and only the latest makes a notification.
  // It is late, so it alone has a body, which names its date.
  pass(3 * DAY + 10 * MINUTE);
  const bodies = (await inbox()).map(({ body }) => body);
  expect(bodies.filter(Boolean)).toEqual([expect.stringContaining("5月7日")]);
  expect(bodies).toHaveLength(3);
  expect((await nextTimes())[0]).toEqual(["Call Wen", "2026-05-08T08:30:00.000Z"]);
});

test("a reminder ends when it is deleted, and when its member leaves", async () => {
  const { plane, member, create, remove, inbox, pass } = await setUp();
  await remove((await create(daily)).id);
  pass(DAY);
  expect(await inbox()).toEqual([]);

  const trigger = { ...member, type: "today_reminder", id: (await create(daily)).id };
  // The cascade takes the reminder's row but not its trigger, which stays until its next due time
  // finds no row.
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${member.actorId}`;
  expect(plane.service(triggers).nextDueAt(trigger)).toBeDefined();
  pass(DAY);
  expect(plane.service(triggers).nextDueAt(trigger)).toBeUndefined();
});
