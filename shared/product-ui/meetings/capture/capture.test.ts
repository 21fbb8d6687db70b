import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MeetingCaptureCommand } from "../../../../src/shared/meetings/capture.ts";
import { MeetingCapture } from "./capture.ts";

const MEETING = "0b7c1c1e-6f1c-4a3e-9c55-5b0f5b1f3c11";
/** 512 ms. */
const CHUNK = 8192;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A host that keeps what it is given, and a microphone whose samples count up. */
function setUp() {
  const commands: string[] = [];
  const saved: number[] = [];
  const microphones: { speak: (samples: number) => void; lose: () => void; isOpen: boolean }[] = [];
  const devices = { areThere: true };
  let spoken = 0;
  const refuse = vi.fn<(action: string) => string | undefined>(() => undefined);
  const hanging = new Set<string>();
  const capture = new MeetingCapture({
    locale: () => "zh-CN",
    onStarted: () => undefined,
    onFailed: () => undefined,
    async port(command: MeetingCaptureCommand) {
      const refusal = refuse(command.action);
      if (command.action !== "audio" || refusal) commands.push(command.action + (refusal ? "!" : ""));
      if (refusal) throw new Error(refusal);
      if (hanging.has(command.action)) return new Promise<never>(() => undefined);
      if (command.action === "audio") {
        const { buffer } = Uint8Array.fromBase64(command.audio);
        saved.push(...new Int16Array(buffer));
        return { delayed: false } as never;
      }
      if (command.action === "start") return { session: { id: MEETING, samples: 0 } } as never;
      return (command.action === "finish" ? { syncingMeetingId: MEETING } : undefined) as never;
    },
    async openMicrophone(onSamples, onLost) {
      if (!devices.areThere) throw new Error("WORKBENCH_DICTATION_AUDIO_CAPTURE");
      const microphone = {
        isOpen: true,
        lose: onLost,
        speak(samples: number) {
          // Counts up and back to 0, in steps that survive the conversion to 16 bit.
          onSamples(Float32Array.from({ length: samples }, () => (spoken++ % 30_000) / 0x7fff));
        },
      };
      microphones.push(microphone);
      return () => void (microphone.isOpen = false);
    },
  });
  const expectAllSaved = () => {
    expect(saved.length).toBe(spoken);
    const gap = saved.findIndex((sample, index) => Math.abs(sample - (index % 30_000)) > 1);
    expect(gap).toBe(-1);
  };
  return { capture, commands, devices, refuse, hanging, microphones, expectAllSaved };
}

test("a full disk, a host that lets go and a pause without a connection lose no sample", async () => {
  const { capture, commands, refuse, microphones, expectAllSaved } = setUp();
  await capture.start();
  const speak = (samples: number) => microphones.at(-1)?.speak(samples);
  speak(CHUNK);
  refuse.mockImplementation((action) => (action === "audio" ? "MEETING_AUDIO_SAVE_FAILED" : undefined));
  speak(3 * CHUNK);
  await vi.advanceTimersByTimeAsync(3000);
  expect(capture.get().heldMs).toBe(3 * 512);
  refuse.mockReset();
  speak(100);
  await vi.advanceTimersByTimeAsync(1000);
  expect(capture.get().heldMs).toBe(0);

  refuse.mockImplementationOnce(() => "MEETING_ACCESS_DENIED");
  speak(CHUNK);
  await vi.advanceTimersByTimeAsync(0);
  expect(commands.slice(-2)).toEqual(["audio!", "start"]);

  await capture.setCapturePaused(true);
  await vi.advanceTimersByTimeAsync(0);
  expectAllSaved();
  refuse.mockImplementation((action) => (action === "resume" ? "CONTROL_PLANE_UNREACHABLE" : undefined));
  await capture.setCapturePaused(false);
  speak(2 * CHUNK);
  await vi.advanceTimersByTimeAsync(5000);
  expect(capture.get()).toMatchObject({ paused: false, heldMs: 2 * 512 });
  refuse.mockReset();
  speak(50);
  await vi.advanceTimersByTimeAsync(30_000);
  await capture.stop();
  expectAllSaved();
});

test("what is said while there is no server for a new recording is kept, until the member gives it up", async () => {
  const { capture, commands, refuse, hanging, microphones, expectAllSaved } = setUp();
  refuse.mockImplementation((action) => (action === "start" ? "CONTROL_PLANE_UNREACHABLE" : undefined));
  const started = capture.start();
  await vi.advanceTimersByTimeAsync(0);
  microphones[0]?.speak(2 * CHUNK);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(capture.get()).toMatchObject({ active: false, busy: "start", heldMs: 2 * 512 });
  refuse.mockReset();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await started).toBe(MEETING);
  microphones[0]?.speak(10);
  await capture.stop();
  await vi.advanceTimersByTimeAsync(0);
  expectAllSaved();

  hanging.add("start");
  const given = capture.start();
  await vi.advanceTimersByTimeAsync(0);
  microphones[1]?.speak(CHUNK);
  await vi.advanceTimersByTimeAsync(5000);
  expect(capture.get().heldMs).toBe(512);
  capture.giveUp();
  expect(await given).toBe(false);
  expect(capture.get()).toMatchObject({ active: false, busy: undefined, heldMs: 0 });
  expect(microphones[1]?.isOpen).toBe(false);
  expect(commands.filter((each) => each === "audio")).toEqual([]);
});

test("the next microphone takes over, also one that comes later, unless the member has paused", async () => {
  const { capture, commands, devices, microphones, expectAllSaved } = setUp();
  const lose = async () => {
    microphones.at(-1)?.speak(500);
    microphones.at(-1)?.lose();
    await vi.advanceTimersByTimeAsync(0);
  };
  await capture.start();
  await lose();
  expect(capture.get()).toMatchObject({ paused: false, problem: undefined });
  expect(commands).toEqual(["start"]);

  devices.areThere = false;
  await lose();
  expect(capture.get()).toMatchObject({ active: true, paused: true, problem: "microphoneLost" });
  await vi.advanceTimersByTimeAsync(20_000);
  devices.areThere = true;
  await vi.advanceTimersByTimeAsync(5000);
  expect(capture.get()).toMatchObject({ paused: false, problem: undefined });
  expect(commands).toEqual(["start", "pause", "resume"]);

  devices.areThere = false;
  await lose();
  await capture.setCapturePaused(true);
  devices.areThere = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(capture.get()).toMatchObject({ paused: true, problem: undefined });
  await capture.setCapturePaused(false);
  microphones.at(-1)?.speak(500);
  await capture.stop();
  expectAllSaved();
  expect(microphones.some(({ isOpen }) => isOpen)).toBe(false);
});

test.each(["recording", "without a server", "without a microphone"])(
  "who closes the lid without finishing isn't recorded the next morning (%s)",
  async (state) => {
    const { capture, devices, refuse, microphones, expectAllSaved } = setUp();
    const isAway = state === "without a server";
    if (isAway)
      refuse.mockImplementation((action) => (action === "start" ? "CONTROL_PLANE_UNREACHABLE" : undefined));
    const started = capture.start();
    await vi.advanceTimersByTimeAsync(5000);
    microphones[0]?.speak(CHUNK);
    if (state === "without a microphone") {
      devices.areThere = false;
      microphones[0]?.lose();
      await vi.advanceTimersByTimeAsync(1000);
    }
    vi.setSystemTime(Date.now() + 10 * 3_600_000);
    devices.areThere = true;
    microphones[0]?.speak(0);
    refuse.mockReset();
    await vi.advanceTimersByTimeAsync(60_000);
    await started;
    expect(capture.get()).toMatchObject({ active: true, paused: true, problem: "slept" });
    expect(microphones.filter(({ isOpen }) => isOpen)).toEqual([]);

    await capture.setCapturePaused(false);
    microphones.at(-1)?.speak(CHUNK);
    await capture.stop();
    expectAllSaved();
  },
);

test("sound reaches the host at once while the server still leaves a pause unanswered", async () => {
  const { capture, hanging, microphones, expectAllSaved } = setUp();
  await capture.start();
  hanging.add("pause");
  await capture.setCapturePaused(true);
  await vi.advanceTimersByTimeAsync(0);
  await capture.setCapturePaused(false);
  microphones.at(-1)?.speak(2 * CHUNK);
  await vi.advanceTimersByTimeAsync(0);
  expectAllSaved();
});

test("a finished recording is sent until the server has it, also after a restart", async () => {
  const { capture, commands, refuse, microphones } = setUp();
  await capture.start();
  microphones[0]?.speak(CHUNK + 1);
  refuse.mockImplementation((action) => (action === "finishSaved" ? "MEETING_STREAM_CLOSED" : undefined));
  await capture.stop();
  await vi.advanceTimersByTimeAsync(2000);
  expect(capture.get()).toMatchObject({ active: false, syncingMeetingId: MEETING, delayed: true });
  refuse.mockReset();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(capture.get()).toMatchObject({ delayed: false, finishedMeetingId: MEETING });
  expect(capture.get().syncingMeetingId).toBeUndefined();
  expect(commands.at(-1)).toBe("finishSaved");
});

test("a recording that the host lets go of for good can be continued with what the page still held", async () => {
  const { capture, refuse, microphones } = setUp();
  await capture.start();
  refuse.mockReturnValue("MEETING_ACCESS_DENIED");
  microphones[0]?.speak(CHUNK);
  await vi.advanceTimersByTimeAsync(0);
  expect(capture.get()).toMatchObject({ active: false, problem: "interrupted", recoveryId: MEETING });
  expect(microphones[0]?.isOpen).toBe(false);
  refuse.mockReset();
  await capture.start();
  await vi.advanceTimersByTimeAsync(0);
  expect(capture.get()).toMatchObject({ active: true, meetingId: MEETING, heldMs: 0 });
});

test("an interrupted recording is finished with what only the page holds, however long the server takes", async () => {
  const { capture, refuse, microphones, expectAllSaved } = setUp();
  await capture.start();
  refuse.mockReturnValue("MEETING_ACCESS_DENIED");
  microphones[0]?.speak(2 * CHUNK);
  await vi.advanceTimersByTimeAsync(0);
  refuse.mockImplementation((action) => (action === "finishSaved" ? "fetch failed" : undefined));
  expect(await capture.finishRecovery()).toBe(true);
  expectAllSaved();
  expect(capture.get()).toMatchObject({ syncingMeetingId: MEETING, recoveryId: undefined, busy: undefined });
  refuse.mockReset();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(capture.get()).toMatchObject({ syncingMeetingId: undefined, finishedMeetingId: MEETING });
});
