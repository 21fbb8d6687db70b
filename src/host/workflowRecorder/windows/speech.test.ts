import { readFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import type { WorkflowRecorderSpeechEvent } from "../../../shared/workflowRecorder/control.ts";
import { powerShellErrors, standInPowerShell } from "../../testing/powerShell.ts";
import { WindowsWorkflowRecorderSpeechService } from "./speech.ts";
import { availabilityScript, recognitionScript, windowsSpeechLanguageCandidates } from "./speechScripts.ts";

test("the speech programs are PowerShell", async () => {
  expect(await powerShellErrors(availabilityScript(["zh-CN", "zh-TW"]))).toEqual([]);
  expect(await powerShellErrors(recognitionScript("zh-CN"))).toEqual([]);
});

test.each([
  ["zh-CN", ["zh-CN", "zh-TW"]],
  ["zh", ["zh", "zh-CN", "zh-TW"]],
  ["en-GB", ["en-GB", "en-US"]],
  ["fr-FR", ["fr-FR"]],
  [" ja-JP ", ["ja-JP"]],
])("%j may be taken down as %j", (language, candidates) => {
  expect(windowsSpeechLanguageCandidates(language)).toEqual(candidates);
});

test("a language is checked, and nothing is available without Windows", async () => {
  const speech = new WindowsWorkflowRecorderSpeechService(() => undefined, "linux");
  for (const language of ["", "e", "zh_CN", "zh-Hant-TW", "engl", "en'; calc"])
    await expect(speech.availability(language)).rejects.toThrow("WORKFLOW_RECORDER_SPEECH_LANGUAGE_INVALID");
  expect(await speech.availability("en-US")).toEqual({ available: false, provider: "unavailable" });
  await expect(speech.start("one", "en-US")).rejects.toThrow("WORKFLOW_RECORDER_SPEECH_NATIVE_UNAVAILABLE");
});

/** Has a recognizer for Taiwan only, and ends by itself with the code that it says last. */
const RECOGNIZER = `const { appendFileSync, existsSync } = require("node:fs");
  if (script.includes("InstalledRecognizers")) {
    const isFirst = !existsSync(__dirname + "/log");
    appendFileSync(__dirname + "/log", "probe\\n");
    if (isFirst) process.exit(1);
    process.stdout.write(script.includes("zh-TW") ? "zh-TW" : "");
  } else {
    if (!script.includes("Start('zh-TW')")) process.exit(9);
    for (const line of [
      { type: "ready" },
      { type: "partial" },
      { type: "partial", text: "打" },
      { type: "result", text: "打开", confidence: 1.2 },
      { type: "result", text: "文件", confidence: 0.5 },
      { type: "error" },
    ]) console.log(JSON.stringify(line));
    process.exitCode = 3;
  }`;

test.skipIf(process.platform === "win32")("what is said reaches the pages, and so does the end", async () => {
  const folder = await standInPowerShell(RECOGNIZER);
  const events: WorkflowRecorderSpeechEvent[] = [];
  const speech = new WindowsWorkflowRecorderSpeechService((event) => events.push(event), "win32");
  const found = { available: true, language: "zh-TW", provider: "windows-native" };
  expect(await speech.availability("zh-CN")).toMatchObject({ available: false });
  expect(await speech.availability("zh-CN")).toEqual(found);
  expect(await speech.availability("fr")).toMatchObject({ available: false });
  expect(await speech.availability("fr")).toMatchObject({ available: false });
  expect(await speech.start("one", "zh-CN")).toEqual(found);
  // Failed probes are repeated, and no others.
  expect(await readFile(path.join(folder, "log"), "utf8")).toBe("probe\n".repeat(3));
  const sessionId = "one";
  await vi.waitFor(() =>
    expect(events).toEqual([
      { type: "partial", sessionId, text: "打" },
      { type: "result", sessionId, text: "打开" },
      { type: "result", sessionId, text: "文件", confidence: 0.5 },
      { type: "error", sessionId, code: "WORKFLOW_RECORDER_SPEECH_NATIVE_FAILED" },
      { type: "error", sessionId, code: "WORKFLOW_RECORDER_SPEECH_NATIVE_STOPPED" },
    ]),
  );
});
