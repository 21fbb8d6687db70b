import { loadMessages } from "@corvane/localization";
import type { WorkflowRecorderEvent } from "@corvane/client-sdk/workflowRecorder/events.ts";
import type { WorkflowRecorderSession } from "@corvane/client-sdk/workflowRecorder/recording.ts";
import { buildWorkflowRecorderSemanticReplayFallback } from "@corvane/client-sdk/workflowRecorder/semanticReplay.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildTimeline } from "../../main/workflowRecorder/evidence.ts";
import type { WorkflowRecorderDesktopClickEvent } from "../../shared/workflowRecorder/control.ts";
import { fingerprintDifference } from "./capture/keyframes.ts";
import { DesktopWorkflowCaptureManager } from "./captureManager.ts";

class FakeRecorder extends EventTarget {
  static latest: FakeRecorder;
  static readonly isTypeSupported = () => true;
  state: RecordingState = "inactive";
  constructor() {
    super();
    FakeRecorder.latest = this;
  }
  start = () => void (this.state = "recording");
  pause = () => void (this.state = "paused");
  resume = () => void (this.state = "recording");
  deliver = (text: string) =>
    this.dispatchEvent(Object.assign(new Event("dataavailable"), { data: new Blob([text]) }));
  stop() {
    this.state = "inactive";
    this.deliver("end");
    this.dispatchEvent(new Event("stop"));
  }
}

class FakeStream {
  readonly track = Object.assign(new EventTarget(), { stop: vi.fn() });
  getTracks = () => [this.track];
  getVideoTracks = this.getTracks;
  getAudioTracks = () => [];
}

beforeEach(async () => {
  await loadMessages("en-US");
  vi.useFakeTimers();
  vi.stubGlobal("MediaRecorder", FakeRecorder);
  vi.stubGlobal("MediaStream", FakeStream);
  vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue();
  vi.spyOn(HTMLMediaElement.prototype, "srcObject", "set").mockReturnValue();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

async function record({ microphone = false } = {}) {
  const screen = new FakeStream();
  const getUserMedia = vi.fn().mockRejectedValue(new DOMException("", "NotFoundError"));
  const mediaDevices = { getDisplayMedia: async () => screen, getUserMedia };
  vi.stubGlobal("navigator", { mediaDevices });
  const session = { id: "recording", workspaceId: "workspace", speechRecognitionEnabled: false };
  const answer = () => vi.fn(async (..._values: unknown[]) => session as never);
  const host = {
    start: answer(),
    appendChunk: answer(),
    appendFrame: answer(),
    appendEvent: answer(),
    pause: answer(),
    resume: answer(),
    stop: answer(),
    discard: answer(),
  };
  type Listener = (...values: never[]) => void;
  const listeners = new Map<string, Listener>();
  const listen = (name: string) => (listener: Listener) => {
    listeners.set(name, listener);
    return () => void listeners.delete(name);
  };
  const control = {
    open: vi.fn(async () => ({ externalInputAvailable: true }) as never),
    update: vi.fn(async (_update: { phase: string }) => null),
    onCommand: listen("command"),
    onDesktopClick: listen("input"),
  };
  const options = {
    speechLanguage: "en-US" as const,
    onTranscript: vi.fn(),
    onError: vi.fn(),
    onMicrophoneUnavailable: vi.fn(),
    onSpeechUnavailable: vi.fn(),
    onExternalInputUnavailable: vi.fn(),
    onStopped: vi.fn(),
  };
  const manager = new DesktopWorkflowCaptureManager();
  const input = {
    title: "Report",
    objective: "",
    microphoneEnabled: microphone,
    speechRecognitionEnabled: true,
  };
  await manager.start(host, control, "workspace", input, options);
  return {
    host,
    control,
    options,
    manager,
    screen,
    listeners,
    getUserMedia,
    command: (command: string) => listeners.get("command")?.("recording" as never, command as never),
    desktop: (event: Partial<WorkflowRecorderDesktopClickEvent>) =>
      listeners.get("input")?.({
        sessionId: "recording",
        timestamp: Date.now(),
        processId: 7,
        ...event,
      } as never),
    events: () => host.appendEvent.mock.calls.map(([, , event]) => event as WorkflowRecorderEvent),
  };
}

function click(element: Element, at: { screenX: number; screenY: number }) {
  element.dispatchEvent(new PointerEvent("pointerup", { bubbles: true, button: 0, ...at }));
}

test("a piece of the video that could not be stored is sent again before the next, and said once", async () => {
  const { host, options, manager } = await record();
  const stored: string[] = [];
  let isFull = true;
  host.appendChunk.mockImplementation(async (_workspace, _session, sequence, bytes) => {
    if (isFull) throw new Error("ENOSPC");
    stored.push(`${String(sequence)} ${new TextDecoder().decode(bytes as Uint8Array)}`);
    return {} as never;
  });
  const { deliver } = FakeRecorder.latest;
  deliver("a");
  deliver("");
  deliver("b");
  await vi.advanceTimersByTimeAsync(10);
  expect(options.onError).toHaveBeenCalledOnce();

  // Nor can the recording be finished on a full disk; later it can.
  host.stop.mockRejectedValueOnce(new Error("ENOSPC"));
  await expect(manager.stop("recording")).rejects.toThrow("ENOSPC");
  isFull = false;
  await manager.stop("recording");
  expect(stored).toEqual(["0 a", "1 b", "2 end"]);
  expect(host.stop).toHaveBeenCalledTimes(2);
});

test("a full recording stops all the same, from the floating window, with the shared screen or with its film", async () => {
  for (const stop of ["window", "screen", "film"]) {
    const { host, control, options, screen, command, listeners } = await record();
    host.appendEvent.mockRejectedValue(new Error("WORKFLOW_RECORDER_EVENT_LIMIT"));
    host.appendChunk.mockRejectedValue(new Error("WORKFLOW_RECORDER_VIDEO_LIMIT"));
    if (stop === "window") command("stop");
    else if (stop === "film") FakeRecorder.latest.stop();
    else screen.track.dispatchEvent(new Event("ended"));
    await vi.advanceTimersByTimeAsync(1000);
    expect(options.onStopped).toHaveBeenCalledOnce();
    expect(control.update.mock.lastCall?.[0]).toMatchObject({ phase: "completed" });
    expect(screen.track.stop).toHaveBeenCalled();
    expect(listeners.size).toBe(0);
  }
});

test("a screen is recorded without its microphone when none opens", async () => {
  const { host, options, getUserMedia } = await record({ microphone: true });
  expect(getUserMedia).toHaveBeenCalledTimes(2);
  expect(options.onMicrophoneUnavailable).toHaveBeenCalledOnce();
  const input = { microphoneEnabled: false, speechRecognitionEnabled: false };
  expect(host.start).toHaveBeenCalledWith("workspace", expect.objectContaining(input));
});

test("what was typed into the clicked element is never recorded", async () => {
  const { events } = await record();
  document.body.innerHTML = `
    <textarea placeholder="Task">hunter2</textarea>
    <div role="button"><div contenteditable="true"><p>hunter2</p></div></div>
    <input type="password" aria-label="hunter2" value="hunter2">
    <select aria-label="Colour"><option>Red</option></select>
    <button data-workflow-recorder-control="true">Stop</button>`;
  for (const element of document.querySelectorAll("textarea, p, input, select, button"))
    click(element, { screenX: 1, screenY: 1 });
  await vi.advanceTimersByTimeAsync(5000);
  expect(JSON.stringify(events())).not.toContain("hunter2");
  expect(events().map(({ semanticTarget }) => [semanticTarget?.name, semanticTarget?.sensitive])).toEqual([
    ["Task", false],
    [undefined, false],
    ["Password field", true],
    ["Colour", false],
  ]);
});

test("a form's fields are recorded by the names that a screen reader says, with and without a model", async () => {
  const { events } = await record();
  document.body.innerHTML = `
    <label for="first">Traveller</label><input id="first" value="hunter2">
    <label>Destination <textarea>hunter2</textarea></label>
    <b id="date">Date</b><input type="date" aria-labelledby="date">
    <div id="row">Budget in <i>EUR</i><input id="sum" aria-labelledby="row" title="Budget" value="hunter2"></div>
    <input placeholder="Cost centre" value="hunter2">
    <label for="class">Class</label><button id="class" role="combobox">Economy</button>
    <label><button role="checkbox"></button><span>Hotel needed</span> <input value="hunter2"></label>
    <label for="secret">Hotel account</label><input id="secret" type="password" value="hunter2">
    <div contenteditable="true" role="textbox" aria-label="Reason"><p><a href="#">hunter2</a></p></div>
    <button aria-labelledby="sum">Add traveller<kbd aria-hidden="true">A</kbd></button>
    <button title="Send (Ctrl+Enter)">Send<span aria-hidden="true">2</span></button>`;
  const clicked =
    "#first, textarea, [type=date], #sum, [placeholder], #class, label span, #secret, a, kbd, [title^=Send]";
  for (const element of document.querySelectorAll(clicked)) {
    const at = { bubbles: true, button: 0, screenX: 1, screenY: 1 };
    element.dispatchEvent(new PointerEvent("pointerdown", at));
    // As a list that opens at the press does.
    for (const label of document.querySelectorAll("label")) label.setAttribute("aria-hidden", "true");
    document.body.dispatchEvent(new PointerEvent("pointerup", at));
    for (const label of document.querySelectorAll("label")) label.removeAttribute("aria-hidden");
  }
  await vi.advanceTimersByTimeAsync(5000);
  const names = [
    "Traveller",
    "Destination",
    "Date",
    "Budget",
    "Cost centre",
    "Class",
    "Hotel needed",
    "Password field",
    "Reason",
    "Add traveller",
    "Send",
  ];
  expect(events().map(({ semanticTarget }) => semanticTarget?.name)).toEqual(names);
  expect(JSON.stringify(events())).not.toContain("hunter2");

  const stored = events().map((event, index) => ({ ...event, sequence: index + 1 }));
  const session = { title: "Trip", objective: "" } as WorkflowRecorderSession;
  const { steps } = buildWorkflowRecorderSemanticReplayFallback(session, stored)!;
  const timeline = buildTimeline(session, stored)
    .split("\n")
    .filter((line) => line.includes("event-"));
  for (const [index, name] of names.entries()) {
    expect(steps[index]?.instruction).toContain(name);
    expect(timeline[index]).toContain(`名称=${name}`);
  }
});

test("a click that page and system have both seen counts once, and typing is gathered", async () => {
  const { desktop, events, manager } = await record();
  document.body.innerHTML = `<button>Send</button>`;
  const button = document.querySelector("button")!;
  click(button, { screenX: 100, screenY: 100 });
  desktop({ action: "click", button: "left", x: 104, y: 97 });
  await vi.advanceTimersByTimeAsync(1200);
  desktop({ action: "click", button: "left", x: 100, y: 100 });
  const windowTitle = " CORVANE workflow recorder";
  desktop({ action: "focus", semanticTarget: { provider: "windows-uia", role: "Window", windowTitle } });
  await vi.advanceTimersByTimeAsync(1000);
  for (let count = 0; count < 10; count += 1) {
    desktop({ action: "type", inputKind: "text", characterCount: 1 });
    await vi.advanceTimersByTimeAsync(400);
  }
  await vi.advanceTimersByTimeAsync(1000);
  // This burst is still open when the recording ends.
  desktop({ action: "type", inputKind: "text", characterCount: 3 });
  await manager.stop("recording");
  expect(events().map(({ action, source, characterCount }) => [action, source, characterCount])).toEqual([
    ["click", "corvane", undefined],
    ["click", "desktop", undefined],
    ["type", "desktop", 10],
    ["type", "desktop", 3],
  ]);
});

test("a pause takes no actions and no time", async () => {
  const { host, manager, command, events } = await record();
  await vi.advanceTimersByTimeAsync(2000);
  command("pause");
  await vi.advanceTimersByTimeAsync(5000);
  click(document.body, { screenX: 1, screenY: 1 });
  await vi.advanceTimersByTimeAsync(1000);
  await expect(manager.pause("recording")).rejects.toThrow("WORKFLOW_RECORDER_STATE_INVALID");
  command("resume");
  await vi.advanceTimersByTimeAsync(1000);
  await manager.stop("recording");
  expect(events()).toEqual([]);
  expect(host.stop).toHaveBeenCalledWith("workspace", "recording", 3000, "");
});

test("after the computer has slept, nothing is filmed until its user goes on", async () => {
  const { host, control, manager, command, events } = await record();
  await vi.advanceTimersByTimeAsync(2000);
  FakeRecorder.latest.deliver("evening");
  vi.setSystemTime(Date.now() + 10 * 3_600_000);
  click(document.body, { screenX: 1, screenY: 1 });
  FakeRecorder.latest.deliver("morning");
  await vi.advanceTimersByTimeAsync(1000);
  expect(FakeRecorder.latest.state).toBe("paused");
  expect(control.update.mock.lastCall?.[0]).toMatchObject({ phase: "paused", elapsedMs: 2000 });
  command("resume");
  await vi.advanceTimersByTimeAsync(1000);
  expect(FakeRecorder.latest.state).toBe("recording");
  await manager.stop("recording");
  expect(events()).toEqual([]);
  expect(host.stop).toHaveBeenCalledWith("workspace", "recording", 3000, "");
});

test("three changed pixels of the fingerprint make a new picture, two are the pointer", () => {
  const picture = (changed: number) =>
    Uint8Array.from({ length: 2304 }, (_, pixel) => (pixel < changed ? 30 : 0));
  expect(fingerprintDifference(picture(3), picture(0))).toBeGreaterThan(0.12);
  expect(fingerprintDifference(picture(2), picture(0))).toBeLessThan(0.12);
});
