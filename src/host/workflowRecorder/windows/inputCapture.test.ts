import { readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import {
  isWorkflowRecorderDesktopClickEvent,
  type WorkflowRecorderDesktopClickEvent,
} from "../../../shared/workflowRecorder/control.ts";
import { encodePowerShell } from "../../processes/powerShell.ts";
import { powerShellErrors, standInPowerShell } from "../../testing/powerShell.ts";
import { WindowsWorkflowInputCaptureService } from "./inputCapture.ts";
import { parseWindowsMouseMessage } from "./inputMessages.ts";
import { mouseHookScript } from "./inputScript.ts";

test("the hook program is PowerShell, and fits into a command line", async () => {
  expect(await powerShellErrors(mouseHookScript())).toEqual([]);
  // Windows limits a command line to 32,767 characters, and the encoded script is much longer than
  // its source. The lower bound leaves some room for the program's name and switches.
  expect(encodePowerShell(mouseHookScript()).length).toBeLessThan(32_000);
});

const target = { provider: "windows-uia", role: "Edit" };
const click = { type: "click", button: "left", x: -5, y: 7, processId: 4 };

// A bad field of the event itself discards the whole line, while inside semanticTarget just that
// field goes, or the whole target when its role is blank. In the last row the name shrinks to "a
// b" and 497 more characters, 500 in all; of 22 capabilities the number and the blank are dropped
// and 16 of the 20 others stay; confidence 2 becomes 1. Keys the parser doesn't know, such as text
// and value, must not come through.
test.each<[line: object, parsed: object | undefined]>([
  [{ type: "ready", processId: 0 }, { type: "ready" }],
  [click, click],
  [{ ...click, x: 100_001 }, undefined],
  [{ ...click, button: "wheel" }, undefined],
  [{ ...click, processId: 0 }, undefined],
  [{ type: "type", inputKind: "text", characterCount: 10_001, processId: 4 }, undefined],
  [
    { type: "type", inputKind: "text", characterCount: 1, processId: 4, text: "secret", key: 65 },
    { type: "type", inputKind: "text", characterCount: 1, processId: 4 },
  ],
  [
    { type: "focus", processId: 4, semanticTarget: { ...target, role: " \u0001\n" } },
    { type: "focus", processId: 4 },
  ],
  [
    {
      type: "focus",
      processId: 4,
      semanticTarget: {
        ...target,
        name: ` a\u0000\t b${"c".repeat(600)}`,
        className: " ",
        bounds: { x: 1e9, y: 0, width: 0, height: 0 },
        capabilities: [3, " ", ...Array.from({ length: 20 }, () => " type ")],
        confidence: 2,
        value: "secret",
      },
    },
    {
      type: "focus",
      processId: 4,
      semanticTarget: {
        ...target,
        name: `a b${"c".repeat(497)}`,
        capabilities: Array.from({ length: 16 }, () => "type"),
        confidence: 1,
      },
    },
  ],
])("a line of the hook program gives what a recording may hold (%#)", (line, parsed) => {
  expect(parseWindowsMouseMessage(JSON.stringify(line))).toEqual(parsed);
});

test("the capture starts nothing where there is no Windows", async () => {
  const capture = new WindowsWorkflowInputCaptureService(() => undefined, "linux");
  expect(await capture.start("one")).toBe(false);
  // The id is checked before the platform, so a bad one rejects even where capturing would just
  // answer false.
  await expect(capture.start("no id")).rejects.toThrow("WORKFLOW_RECORDER_INPUT_SESSION_INVALID");
});

/** Says when it starts and ends, and what it was told. */
const HOOKS = `const { appendFileSync } = require("node:fs");
  const log = (text) => appendFileSync(__dirname + "/log", text + "\\n");
  log("start");
  process.stdin.on("data", (text) => log(String(text).trim())).on("end", () => (log("end"), process.exit()));
  process.stdout.write('{"type":"ready"}\\r\\n{"type":"focus","proc');
  setTimeout(() => process.stdout.write('essId":7}\\r\\nnoise\\r\\n'), 20);`;

test.skipIf(process.platform === "win32")("one program listens, for the latest recording", async () => {
  const folder = await standInPowerShell(HOOKS);
  const events: WorkflowRecorderDesktopClickEvent[] = [];
  const capture = new WindowsWorkflowInputCaptureService((event) => events.push(event), "win32");
  const log = async () => (await readFile(path.join(folder, "log"), "utf8")).trim().split("\n");

  expect(await capture.start("one")).toBe(true);
  await vi.waitFor(() => expect(events).toMatchObject([{ sessionId: "one", action: "focus", processId: 7 }]));
  expect(events.every(isWorkflowRecorderDesktopClickEvent)).toBe(true);
  // A stop for a recording that isn't the current one must leave the program alone, so the log
  // still holds nothing but the start.
  await capture.stop("two");
  expect(await log()).toEqual(["start"]);

  // Two recordings want the program while the first one's still ends.
  const overtaken = expect(capture.start("two")).rejects.toThrow("WORKFLOW_RECORDER_INPUT_START_FAILED");
  expect(await capture.start("three")).toBe(true);
  // The rejection was given its handler before "three" was awaited; otherwise Node could report it
  // as unhandled in the meantime.
  await overtaken;
  await capture.stop("three");
  await vi.waitFor(async () => expect((await log()).filter((line) => line === "end")).toHaveLength(2));
  // Two starts for three recordings: "one" and "three" had a program, "two" was overtaken before
  // it got one. Sorted, since the lines come from separate processes.
  expect((await log()).toSorted()).toEqual(["end", "end", "start", "start", "stop", "stop"]);

  // A recording may be over before its program starts.
  await capture.start("four");
  const late = expect(capture.start("five")).rejects.toThrow("WORKFLOW_RECORDER_INPUT_START_FAILED");
  await capture.stop("five");
  await late;
  // The third start belongs to "four"; "five" was stopped before a program ran for it.
  expect((await log()).filter((line) => line === "start")).toHaveLength(3);
});

// The failure ends in the exit code, or "signal" for a killed program, and then its error output
// on one line. "unknown" stands in when it wrote none.
test.skipIf(process.platform === "win32").each([
  [`console.error("no\\nhook"); process.exitCode = 1;`, "WORKFLOW_RECORDER_INPUT_START_FAILED:1:no hook"],
  [`process.kill(process.pid, "SIGKILL");`, "WORKFLOW_RECORDER_INPUT_START_FAILED:signal:unknown"],
])("a program that doesn't start says why (%#)", async (program, failure) => {
  await standInPowerShell(program);
  const capture = new WindowsWorkflowInputCaptureService(() => undefined, "win32");
  await expect(capture.start("one")).rejects.toThrow(failure);
});
