/*
 * Checks how failures are reduced to codes, for updates and for work items. The two readers differ
 * on what they don't recognise: for updates the result is undefined, for work items it is the
 * general code in `UNKNOWN`.
 */
import { expect, test } from "vitest";
import { desktopUpdateErrorCode, UpdateInstallerError } from "./updates/errors.ts";
import { desktopWorkItemMutationErrorCode } from "./workItems/errors.ts";

const UNKNOWN = "DESKTOP_WORK_ITEM_UPDATE_FAILED";

test("an update's code is read from whatever carries a message, and only from updates", () => {
  const prefix = "Error invoking remote method 'updates:check': ";
  for (const message of [`${prefix}Error: UPDATE_BUSY`, "Error: UPDATE_BUSY", "UPDATE_BUSY"]) {
    expect(desktopUpdateErrorCode({ message })).toBe("UPDATE_BUSY");
  }
  // Near misses: text after the code, the prefix of another channel, and a code that is not one
  // for updates.
  const others = [
    "UPDATE_BUSY: again",
    "Error invoking remote method 'tabs:load': UPDATE_BUSY",
    "WORK_DENIED",
  ];
  for (const message of others) expect(desktopUpdateErrorCode(new Error(message))).toBeUndefined();
  expect(desktopUpdateErrorCode("UPDATE_BUSY")).toBeUndefined();
});

test("a failed hand-off reports a system error's code, never its message", () => {
  const systemError = Object.assign(new Error("spawn /Users/jo/x ENOENT"), { code: "ENOENT" });
  const failure = new UpdateInstallerError("launcher-start-failed", {
    systemError,
    exitCode: null,
    launcherPid: 7,
  });
  expect(failure.message).toBe("UPDATE_INSTALLER_LAUNCH_FAILED");
  expect(failure.diagnostic).toEqual({ cause: failure.cause, systemErrorCode: "ENOENT", launcherPid: 7 });
  // The code is 41 characters long here and is left out of the diagnostic, while `exitCode` 1
  // stays; above, the null exit code was the one left out.
  const other = new UpdateInstallerError("handoff-timeout", {
    systemError: { code: "A".repeat(41) },
    exitCode: 1,
  });
  expect(other.message).toBe("UPDATE_INSTALLER_HANDOFF_FAILED");
  expect(other.diagnostic).toEqual({ cause: "handoff-timeout", exitCode: 1 });
});

test("a work item's failure is identified by its code, its status or a near cause", () => {
  // `causedBy(3)` wraps the code in three causes and is still found; `causedBy(4)` is one too deep
  // and gives `UNKNOWN`.
  const causedBy = (depth: number): unknown =>
    depth === 0 ? { code: "WORK_LOCKED" } : { message: "no code", cause: causedBy(depth - 1) };
  // The order matters: a failure's own code wins over its status, and its status wins over the
  // code of its cause.
  const failures = [
    [{ code: "WORK_LOCKED", status: 409 }, "WORK_LOCKED"],
    [new Error("Error invoking remote method 'workItems:update': Error: WORK_LOCKED"), "WORK_LOCKED"],
    [{ status: 409, cause: new Error("WORK_LOCKED") }, "WORK_VERSION_CONFLICT"],
    [causedBy(3), "WORK_LOCKED"],
    [causedBy(4), UNKNOWN],
    ["it failed", UNKNOWN],
    ["A", UNKNOWN],
    [undefined, UNKNOWN],
  ] as const;
  for (const [failure, code] of failures) expect(desktopWorkItemMutationErrorCode(failure)).toBe(code);
});
