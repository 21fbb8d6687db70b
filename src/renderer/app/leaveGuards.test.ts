import { expect, onTestFinished, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { addLeaveGuard, askBeforeLeaving, askBeforeReloading } from "./leaveGuards.ts";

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

test("a shortcut reloads the page only when the recording may end", async () => {
  const reload = vi.fn();
  let mayLeave = false;
  onTestFinished(addLeaveGuard(async () => mayLeave));
  const stop = askBeforeReloading(reload);
  const press = async (key: string, modifiers: KeyboardEventInit = {}) => {
    const isFree = dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true, ...modifiers }));
    await Promise.resolve();
    return isFree;
  };
  expect([await press("F5"), await press("R", { ctrlKey: true, shiftKey: true }), await press("r")]).toEqual([
    false,
    false,
    true,
  ]);
  expect(reload).not.toHaveBeenCalled();
  mayLeave = true;
  await press("r", { metaKey: true });
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
  stop();
  expect(await press("F5")).toBe(true);
});
