/*
 * Checks that guards are asked before an account, a workspace or the window is left, and that a
 * refusal keeps everything as it was. The wrapped identity then resolves with the current account
 * instead of calling the host, while the window reports its answer to the host. Guards are
 * registered outside the objects under test, so each test removes its own, lest they answer in the
 * next one.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { registerCloseGuard } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { addLeaveGuard, askBeforeLeaving, guardWindow } from "./leaveGuards.ts";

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
  // Read anew at each request, so changing it later lets the same guard agree.
  let mayLeave = false;
  onTestFinished(addLeaveGuard(async () => mayLeave));
  const leave = () =>
    Promise.all([
      identity.selectWorkspace("sales"),
      identity.createWorkspace({ name: "New", slug: "new", workItemPrefix: "NEW" }),
      identity.logout(),
      identity.leaveWorkspace("design"),
    ]);
  // Each refused request still resolves, with the state that the user stays in.
  expect(await leave()).toEqual(channels.map(() => account));
  expect(asked).not.toHaveBeenCalled();
  mayLeave = true;
  await leave();
  // Sorted, as the four requests run side by side and their order doesn't matter.
  expect(asked.mock.calls.flat().toSorted()).toEqual(channels.toSorted());
});

test("unsaved texts of all tabs keep the account, and the window that the host asks for", async () => {
  const answered: unknown[] = [];
  const { desktop, push } = createTestHost({
    "shell:answer-leave": (payload: unknown) => void answered.push(payload),
    "identity:logout": () => ({ authenticated: false }),
  });
  onTestFinished(guardWindow(desktop.shell));
  const account = testSignedInState(["design"]);
  const identity = askBeforeLeaving(desktop.identity, () => account);
  // One for each attempt: the logout is refused, then the first request to close the window, and
  // the second is granted.
  const answers = [false, false, true];
  const ask = vi.fn<() => boolean | undefined>(() => answers.shift());
  // The first guard answers undefined, which doesn't hold anybody back: the last attempt succeeds
  // with it in place.
  const stops = [registerCloseGuard("a", () => undefined), registerCloseGuard("b", ask)];
  expect(await identity.logout()).toBe(account);
  push("shell:command", "window.leave");
  // The first answer must be in before the host asks again, so that each request takes its own
  // from the list.
  await vi.waitFor(() => expect(answered).toEqual([{ mayLeave: false }]));
  push("shell:command", "window.leave");
  await vi.waitFor(() => expect(answered.at(-1)).toEqual({ mayLeave: true }));
  expect(ask).toHaveBeenCalledTimes(3);
  for (const stop of stops) stop();
  // With both guards gone, the logout reaches the host and returns its answer.
  expect(await identity.logout()).toEqual({ authenticated: false });
});

test("what goes on in another workspace is asked about only before the sign-in or the page ends", async () => {
  const { desktop } = createTestHost({
    "identity:select-workspace": () => testSignedInState(["sales"]),
    "identity:logout": () => ({ authenticated: false }),
  });
  const account = testSignedInState(["design", "sales"]);
  const identity = askBeforeLeaving(desktop.identity, () => account);
  // A text that was there before: whoever gives it up hasn't ended what runs.
  const discard = vi.fn<() => boolean>(() => true);
  onTestFinished(registerCloseGuard("a", discard));
  // Always refuses, so the switch of workspace below can succeed only if this guard isn't asked.
  onTestFinished(registerCloseGuard(undefined, () => false, { outlivesWorkspace: true }));
  expect(await identity.selectWorkspace("sales")).not.toBe(account);
  expect(await identity.logout()).toBe(account);
  // Once for the switch and once for the logout, which the other guard refused.
  expect(discard).toHaveBeenCalledTimes(2);
});
