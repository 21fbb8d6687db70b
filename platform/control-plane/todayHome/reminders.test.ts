import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { fireDueSchedules } from "../triggers/schedules.ts";
import { triggers } from "../triggers/services.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const reminder = { title: "Call Wen", timeZone: "Europe/Berlin", localTime: "10:30" } as const;

async function setUp() {
  const { plane, client, scope, wait, addMember } = await startTestWorkspace();
  const { workspaceId } = scope;
  return {
    plane,
    client,
    workspaceId,
    member: addMember("VIEWER"),
    pass(milliseconds: number) {
      wait(milliseconds);
      fireDueSchedules(plane);
    },
    inbox: async (token: string) =>
      (await client.listNotificationPageV1(workspaceId, { page: 1, pageSize: 10, unreadOnly: false }, token))
        .items,
  };
}

test("a reminder reaches its member once for each due time, and once after days of sleep", async () => {
  const { client, workspaceId, member, pass, inbox } = await setUp();
  const { accessToken } = member;
  const daily = { ...reminder, recurrence: "DAILY" } as const;
  const once = { ...reminder, title: "Leave", recurrence: "ONCE", localDate: "2026-05-04" } as const;
  const { id } = await client.createTodayReminderV1(workspaceId, daily, accessToken);
  await client.createTodayReminderV1(workspaceId, once, accessToken);
  const next = async () =>
    (await client.listTodayRemindersV1(workspaceId, 1, 10, accessToken)).items.map(
      ({ title, nextFireAt }) => [title, nextFireAt],
    );

  pass(30 * MINUTE);
  pass(MINUTE);
  const items = await inbox(accessToken);
  expect(items.map(({ title }) => title).sort()).toEqual(["Call Wen", "Leave"]);
  expect(items.find(({ targetId }) => targetId === id)).toMatchObject({
    kind: "SUBSCRIPTION",
    targetType: "TODAY_REMINDER",
    context: { desktopEligible: true },
  });
  expect(await next()).toEqual([
    ["Call Wen", "2026-05-05T08:30:00.000Z"],
    ["Leave", undefined],
  ]);

  pass(3 * DAY);
  expect(await inbox(accessToken)).toHaveLength(3);
  expect((await next())[0]).toEqual(["Call Wen", "2026-05-08T08:30:00.000Z"]);
});

test("a reminder ends when it is deleted, and when its member leaves", async () => {
  const { plane, client, workspaceId, member, pass, inbox } = await setUp();
  const { accessToken } = member;
  const daily = { ...reminder, recurrence: "DAILY" } as const;
  const deleted = await client.createTodayReminderV1(workspaceId, daily, accessToken);
  await client.deleteTodayReminderV1(workspaceId, deleted.id, '"1"', accessToken);
  pass(DAY);
  expect(await inbox(accessToken)).toEqual([]);

  const { id } = await client.createTodayReminderV1(workspaceId, daily, accessToken);
  plane.sql.run`DELETE FROM memberships WHERE actor_id = ${member.actorId}`;
  pass(DAY);
  const trigger = { ...member, type: "today_reminder", id };
  expect(plane.service(triggers).nextDueAt(trigger)).toBeUndefined();
});
