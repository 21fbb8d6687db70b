/*
 * Runs MeetingCapture against an in-memory sound store and a simulated host, and checks that what
 * was spoken ends up in meetings without loss, repetition or disorder. The store, the host and the
 * sample counter belong to one `setUp` and outlive its pages, so opening a page after a kill
 * stands for a restart. Tests steer the host by changing its fields between steps. Time is faked,
 * so retries and late answers come only while a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MeetingCaptureCommand } from "../../../../src/shared/meetings/capture.ts";
import { MeetingCapture } from "./capture.ts";
import type { KeptRecording, PlacedPiece, SoundStore } from "./soundStore.ts";

const CHUNK = 8192;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function memoryStore(): SoundStore {
  const recordings = new Map<string, KeptRecording>();
  const pieces = new Map<string, PlacedPiece[]>();
  return {
    list: async () => [...recordings.values()].toSorted((one, other) => one.id.localeCompare(other.id)),
    save: async (recording) => void recordings.set(recording.id, recording),
    // Appends without sorting, so `next` finds the earliest piece only because UnsentRecording
    // hands pieces over in rising `at`.
    add: async (id, added) => void pieces.set(id, [...(pieces.get(id) ?? []), ...added]),
    next: async (id, from) => pieces.get(id)?.find(({ at }) => at >= from),
    async remove(id) {
      recordings.delete(id);
      pieces.delete(id);
    },
  };
}

/** A computer whose host takes one meeting after another, as the real one does, and whose page can be killed. */
function setUp() {
  const meetings: number[][] = [];
  const begun: (string | undefined)[] = [];
  const store = memoryStore();
  const host = {
    isOnline: true,
    saved: -1,
    isFinishing: false,
    isLive: false,
    killAfter: Infinity,
    startMs: 0,
  };
  let spoken = 0;
  const idOf = (index: number) => `meeting-${index}`;
  function answer(command: MeetingCaptureCommand): unknown {
    const { action } = command;
    const current = meetings[host.saved];
    if (action === "status") {
      if (host.isFinishing) return { syncingMeetingId: idOf(host.saved) };
      return host.isLive || !current ? undefined : idOf(host.saved);
    }
    if (action === "audio") {
      // `killAfter` counts the audio commands still accepted: with 2, the third brings it to -1
      // and is refused, as are later ones until a test resets it. Commands refused because nothing
      // is live don't use it up.
      if (!host.isLive || (host.killAfter -= 1) < 0) throw new Error("MEETING_ACCESS_DENIED");
      current?.push(...new Int16Array(Uint8Array.fromBase64(command.audio).buffer));
      return { delayed: !host.isOnline };
    }
    if (action === "finish") {
      // `saved` keeps pointing at the meeting, and `start` conflicts until `finishSaved` has gone
      // through, which needs a connection.
      Object.assign(host, { isFinishing: true, isLive: false });
      return { syncingMeetingId: idOf(host.saved) };
    }
    if (!host.isOnline) throw new Error("CONTROL_PLANE_UNREACHABLE");
    if (action === "finishSaved") Object.assign(host, { saved: -1, isFinishing: false });
    if (action === "interrupt") host.isLive = false;
    if (command.action !== "start") return undefined;
    if (host.isLive || host.isFinishing) throw new Error("MEETING_STATE_CONFLICT");
    if (!current && command.meetingId !== undefined) throw new Error("MEETING_ACCESS_DENIED");
    if (!current) {
      host.saved = meetings.push([]) - 1;
      begun.push(command.startedAt);
    }
    host.isLive = true;
    // Read again from `meetings`, because `current` is undefined for a meeting just begun.
    // UnsentRecording.assign derives from this count where sending resumes.
    return { session: { id: idOf(host.saved), samples: meetings[host.saved]?.length } };
  }
  function open() {
    const page = { isGone: false, speak: (_chunks: number) => {} };
    const capture = new MeetingCapture({
      locale: () => "zh-CN",
      onStarted: () => undefined,
      onFailed: () => undefined,
      store,
      async port(command) {
        // A promise that never settles leaves a killed page stuck at its next command, so its
        // retries and error handling can't change the host any more.
        if (page.isGone) return new Promise<never>(() => undefined);
        // The host acts at once and only its answer is late, so a meeting can exist before the
        // page knows its id.
        const given = answer(command) as never;
        if (command.action === "start" && host.startMs > 0)
          await new Promise((resolve) => setTimeout(resolve, host.startMs));
        return given;
      },
      async openMicrophone(onSamples) {
        page.speak = (chunks) =>
          onSamples(Float32Array.from({ length: chunks * CHUNK }, () => (spoken++ % 30_000) / 0x7fff));
        return () => undefined;
      },
    });
    void capture.load();
    return { capture, page };
  }
  const kill = (page: { isGone: boolean }) => {
    page.isGone = true;
    host.isLive = false;
  };
  /** Each sample that was spoken is in one meeting, once and in its place. */
  const expectAllSaved = (lengths: readonly number[]) => {
    expect(meetings.map(({ length }) => length / CHUNK)).toEqual(lengths);
    // Meetings joined in the order they were begun must repeat the spoken numbers, which wrap at
    // 30,000: sample 30,005 has to be about 5. The tolerance of 1 absorbs rounding on the way to
    // 16 bits.
    const gap = meetings.flat().findIndex((sample, index) => Math.abs(sample - (index % 30_000)) > 1);
    expect(gap).toBe(-1);
  };
  return { host, begun, open, kill, expectAllSaved };
}

/**
 * Promise callbacks run too, so `pass(0)` lets pending work go on without moving the clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test("meetings that follow each other without a connection all arrive, also after the application was killed", async () => {
  const { host, begun, open, kill, expectAllSaved } = setUp();
  const { capture, page } = open();
  const starts = [new Date().toISOString()];
  await capture.start();
  page.speak(2);
  host.isOnline = false;
  await capture.stop();
  await pass(2000);

  starts.push(new Date().toISOString());
  void capture.start();
  await pass(0);
  expect(capture.get()).toMatchObject({ busy: "start", waiting: true, delayed: true });
  page.speak(3);
  await pass(60_000);
  expect(capture.get().heldMs).toBe(0);
  // A pause must not split the recording: 3 + 1 chunks arrive as one meeting of 4.
  await capture.setCapturePaused(true);
  await capture.setCapturePaused(false);
  page.speak(1);
  await capture.stop();
  expect(capture.get()).toMatchObject({ active: false, busy: undefined, waiting: false, unsent: 1 });

  starts.push(new Date().toISOString());
  void capture.start();
  await pass(0);
  page.speak(5);
  // Gives the pieces time to reach the store, the only place where the next page can find them.
  await pass(0);
  kill(page);

  const next = open();
  await pass(60_000);
  expect(next.capture.get()).toMatchObject({ unsent: 2 });
  host.isOnline = true;
  // It is cut off once more in the middle of the second one.
  host.killAfter = 2;
  await pass(30_000);
  await pass(60_000);
  // The host has 2 of 4 chunks, so the next attempt goes on with the piece at 16,384.
  host.killAfter = Infinity;
  await pass(120_000);
  expect(next.capture.get()).toMatchObject({ unsent: 0, syncingMeetingId: undefined, delayed: false });
  expectAllSaved([2, 4, 5]);
  expect(begun).toEqual(starts);
});

test("a recording that waits gets its meeting while it goes on, and what was said before isn't lost or doubled", async () => {
  const { host, open, kill, expectAllSaved } = setUp();
  const { capture, page } = open();
  host.isOnline = false;
  void capture.start();
  await pass(3000);
  page.speak(4);
  await pass(0);
  host.killAfter = 2;
  host.isOnline = true;
  await pass(30_000);
  kill(page);
  host.killAfter = Infinity;
  const next = open();
  await pass(120_000);
  // Nobody has ended it.
  expect(next.capture.get()).toMatchObject({ unsent: 0, recoveryId: "meeting-0" });
  // That meeting was interrupted, not finished, so the start below continues it: 4 + 1 = 5.
  expectAllSaved([4]);

  await next.capture.start();
  next.page.speak(1);
  await next.capture.stop();
  await pass(1000);
  expectAllSaved([5]);

  host.isOnline = false;
  void next.capture.start();
  await pass(3000);
  next.page.speak(2);
  await pass(0);
  Object.assign(host, { isOnline: true, killAfter: 1 });
  await pass(30_000);
  kill(next.page);
  host.killAfter = Infinity;
  // Whoever records something else before it is sent has done with it.
  const last = open();
  void last.capture.start();
  await pass(30_000);
  last.page.speak(1);
  await last.capture.stop();
  await pass(1000);
  // The chunk left in the store completes the second meeting, 1 + 1 = 2, before the new recording
  // gets its own.
  expectAllSaved([5, 2, 1]);
});

test("a meeting that comes after the end of its recording gets it, and one that is gone is replaced", async () => {
  const { host, open, kill, expectAllSaved } = setUp();
  const { capture, page } = open();
  host.startMs = 10_000;
  void capture.start();
  await pass(0);
  page.speak(2);
  await pass(3000);
  await capture.stop();
  // Affects later starts only; the pending answer still comes after its ten seconds, when the
  // recording has already ended.
  host.startMs = 0;
  await pass(60_000);
  expect(capture.get()).toMatchObject({ unsent: 0 });
  expectAllSaved([2]);

  host.isOnline = false;
  void capture.start();
  await pass(3000);
  page.speak(3);
  await pass(0);
  Object.assign(host, { isOnline: true, killAfter: 0 });
  await pass(30_000);
  kill(page);
  // Somebody has deleted it meanwhile.
  Object.assign(host, { saved: -1, killAfter: Infinity });
  open();
  await pass(60_000);
  // The deleted meeting stays in the list with 0 chunks, since its first audio command was
  // refused. Starting it again is denied, so the recording is released and all 3 go to a new one.
  expectAllSaved([2, 0, 3]);
});
