import { expect, onTestFinished, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { addLeaveGuard, askBeforeLeaving } from "./leaveGuards.ts";

test("whoever would rather stay keeps account and workspace, whichever way they were leaving", async () => {
  const account = testSignedInState(["design", "sales"]);
  const asked = vi.fn<(channel: string) => void>();
  const answer = (channel: string) => () => {
    asked(channel);
    return { authenticated: false };
  };
  const channels = [
    "identity:select-workspace",
    "identity:create-workspace",
    "identity:logout",
    "identity:leave-workspace",
  ];
  const { desktop } = createTestHost(Object.fromEntries(channels.map((each) => [each, answer(each)])));
  const identity = askBeforeLeaving(desktop.identity, () => account);
  let mayLeave = false;
  onTestFinished(addLeaveGuard(async () => mayLeave));
  const leave = () =>
    Promise.all([
      identity.selectWorkspace("sales"),
      identity.createWorkspace({ name: "New", slug: "new", workItemPrefix: "NEW" }),
      identity.logout(),
      identity.leaveWorkspace("design"),
    ]);
  expect(await leave()).toEqual(channels.map(() => account));
  expect(asked).not.toHaveBeenCalled();
  mayLeave = true;
  await leave();
  expect(asked.mock.calls.flat().toSorted()).toEqual(channels.toSorted());
});
