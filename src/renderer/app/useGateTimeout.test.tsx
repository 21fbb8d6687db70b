/*
 * Starts the whole app against a host whose gate requests stay open, and moves a fake clock to
 * just before and then onto the time limit. The two cases differ in whether the invitations are
 * answered.
 */
import { act } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { testSignedInState } from "../../shared/testing/authState.ts";
import { createTestHost } from "../testing/host.ts";
import { show } from "../testing/page.tsx";
import { DesktopApp } from "./DesktopApp.tsx";
import { DesktopFrame } from "./desktopFrame.ts";
import { gateOf } from "./gates.ts";

const never = () => new Promise(() => undefined);

test.each([
  ["the first", never],
  ["only the second", () => []],
])(
  "when %s gate gets no response, the workspace opens after three seconds",
  async (_name, listInvitations) => {
    // Only these two are faked; promises go on settling by themselves.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    let stalled = false;
    // Turns true once a request is made that gets no answer. In the second case the empty list of
    // invitations doesn't count, so the wait below goes on to a later request.
    const stall = (respond: () => unknown) => () => ((stalled ||= respond === never), respond());
    const { desktop } = createTestHost({
      "app:get-info": () => ({ os: "linux", systemLocale: "en-US" }),
      "shell:window-state": () => ({ maximized: false }),
      "identity:restore": () => ({ ...testSignedInState(["design"]), canCreateFirstWorkspace: false }),
      "identity:list-personal-invitations": stall(listInvitations),
      "identity:load-account-settings": stall(never),
      "productSettings:get-personal-preferences": stall(never),
      "tabs:load": never,
    });
    const frame = new DesktopFrame(desktop);
    onTestFinished(() => frame.dispose());
    await show(<DesktopApp frame={frame} />, { isOutsideTabs: true });
    // Moves no time, only lets pending work run, so that the count starts with the unanswered
    // request.
    while (!stalled) await act(() => vi.advanceTimersByTimeAsync(0));

    await act(() => vi.advanceTimersByTimeAsync(2900));
    expect(gateOf(frame.state()).shows).not.toBe("shell");
    // 2900 and 100 make the 3000 of GATE_TIMEOUT_MS.
    await act(() => vi.advanceTimersByTimeAsync(100));
    expect(gateOf(frame.state()).shows).toBe("shell");
  },
);
