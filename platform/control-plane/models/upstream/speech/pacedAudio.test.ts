/*
 * Checks `paceAudio` against fake timers, measuring what was sent in seconds of audio: 16,000
 * samples of 2 bytes make 32,000 bytes a second.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { paceAudio } from "./pacedAudio.ts";

const SECOND = 32_000;

test("audio leaves at the pace of speech, and a gap is filled with silence", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const frames: Buffer[] = [];
  const sent = () => Buffer.concat(frames).length / SECOND;
  const audio = paceAudio(16_000, (frame) => frames.push(frame));
  audio.write(Buffer.alloc(3 * SECOND, 1));
  await vi.advanceTimersByTimeAsync(1000);
  // While more than a second is waiting, audio leaves at double pace, so about 2 of the 3 seconds
  // are out by now.
  expect(sent()).toBeGreaterThan(1.5);
  expect(sent()).toBeLessThan(2.2);
  await vi.advanceTimersByTimeAsync(5000);
  const whole = Buffer.concat(frames);
  expect(whole.lastIndexOf(1)).toBe(3 * SECOND - 1);
  expect(sent()).toBeGreaterThan(5);

  audio.write(Buffer.alloc(100, 2));
  const finished = audio.finish();
  await vi.advanceTimersByTimeAsync(100);
  await finished;
  expect(frames.at(-1)).toEqual(Buffer.alloc(100, 2));
  expect(vi.getTimerCount()).toBe(0);
});
