/*
 * Feeds a minute of synthetic fluent speech to a segmenter, then checks the parts that come out.
 * Its gaps of 160 ms are too short to end a passage as a pause would, so the cuts come from the
 * length limit.
 */
import { expect, test } from "vitest";
import { SpeechSegmenter, type SpeechPart } from "./speechSegments.ts";

const RATE = 16_000;
/** Words of 400 ms, and barely a breath between them. */
const [WORD, GAP] = [0.4 * RATE, 0.16 * RATE];

test("fluent speech is cut between words about every ten seconds, and every sample is passed on once", () => {
  const sound = Buffer.alloc(60 * RATE * 2);
  for (let at = 0; at < sound.length / 2; at += 1) {
    const isWord = at % (WORD + GAP) < WORD;
    sound.writeInt16LE(Math.round(Math.sin(at / 7) * (isWord ? 8000 : 900)), at * 2);
  }
  const segmenter = new SpeechSegmenter(0);
  const parts: SpeechPart[] = [];
  // 15,001 samples are no whole number of frames, so a remainder has to be carried from one push
  // to the next.
  for (let at = 0; at < sound.length; at += 15_001 * 2)
    parts.push(...segmenter.push(sound.subarray(at, at + 15_001 * 2)));
  parts.push(...segmenter.end());

  const passed = Buffer.concat(parts.flatMap((part) => (part.type === "speech" ? [part.audio] : [])));
  expect(passed.equals(sound)).toBe(true);
  const ends = parts.flatMap((part) => (part.type === "end" ? [part.endSample] : []));
  const starts = new Set(parts.flatMap((part) => (part.type === "speech" ? [part.startSample] : [])));
  expect([...starts]).toEqual([0, ...ends.slice(0, -1)]);
  const lengths = ends.map((end, index) => (end - (ends[index - 1] ?? 0)) / RATE);
  expect(Math.max(...lengths)).toBeLessThan(11);
  expect(Math.min(...lengths.slice(0, -1))).toBeGreaterThan(5);
  // A word fills the first 6,400 of each 8,960 samples: an end at 8,000 lies in a gap, one at
  // 3,000 within a word.
  expect(ends.slice(0, -1).filter((end) => end % (WORD + GAP) < WORD)).toEqual([]);
});
