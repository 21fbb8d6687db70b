/*
 * Checks how paths are quoted in the command that sets up models, and which failures count as a
 * timeout.
 */
import { expect, test } from "vitest";
import { createWindowsModelSetupCommand, isAgentRuntimeVerificationTimeout } from "./runtimeHelpers.ts";

test("no folder's name can add to the command that sets the models up", () => {
  // PowerShell takes curly single quotes for quotes too, so all three kinds must come out doubled.
  const command = createWindowsModelSetupCommand("C:\\Corvane\\corvane.exe", "C:\\team's ’; calc; ‘files");
  expect(Buffer.from(command, "base64").toString("utf16le")).toBe(
    "& 'C:\\Corvane\\corvane.exe' agent setup --cwd 'C:\\team''s ’’; calc; ‘‘files'",
  );
  // Such paths are refused, not quoted.
  for (const cwd of ["", "C:\\a\nb"]) {
    expect(() => createWindowsModelSetupCommand("C:\\a.exe", cwd)).toThrow(
      "WORKBENCH_MODEL_SETUP_PATH_INVALID",
    );
  }
});

// A kill without a signal counts; SIGKILL doesn't.
test.each([
  [{ code: "ETIMEDOUT" }, true],
  [Object.assign(new Error("killed"), { killed: true, signal: "SIGTERM" }), true],
  [{ killed: true, signal: null }, true],
  [{ killed: true, signal: "SIGKILL" }, false],
  [{ killed: false, code: 1 }, false],
  [undefined, false],
])("%o is a verification timeout: %s", (failure, isTimeout) => {
  expect(isAgentRuntimeVerificationTimeout(failure)).toBe(isTimeout);
});
