/*
 * Checks that the zone a desktop reports reaches both the companion policy and the brief's
 * schedule, and that saving the policy in between doesn't pin the old zone.
 */
import { expect, test } from "vitest";
import { startTestWorkspace } from "../testing/controlPlane.ts";

test("quiet hours and the brief's times are those of the desktop that the member is at", async () => {
  const { client, scope } = await startTestWorkspace();
  const { workspaceId, accessToken: token } = scope;
  const zones = async () => {
    const policy = await client.getTodayCompanionPolicyV1(workspaceId, token);
    const schedule = await client.getTodayBriefScheduleV1(workspaceId, token);
    return [policy.timeZone, schedule.timeZone];
  };
  await client.reportTimeZoneV1(workspaceId, { timeZone: "Asia/Shanghai" }, token);
  expect(await zones()).toEqual(["Asia/Shanghai", "Asia/Shanghai"]);

  // Saved with the zone in which they were read, as the settings page does.
  const { version, ...policy } = await client.getTodayCompanionPolicyV1(workspaceId, token);
  const quietLater = { ...policy, morningAt: "08:30", eveningAt: "", quietStart: "23:00" };
  // The policy still carries Asia/Shanghai, which is the member's zone at this point, so the save
  // leaves it out. If it were stored, the report of Europe/Berlin below would change nothing here.
  await client.updateTodayCompanionPolicyV1(workspaceId, `"${version}"`, quietLater, token);
  await client.reportTimeZoneV1(workspaceId, { timeZone: "Europe/Berlin" }, token);
  expect(await zones()).toEqual(["Europe/Berlin", "Europe/Berlin"]);
});
