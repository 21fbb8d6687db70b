import { expect, test } from "vitest";
import { findLength } from "./findLength.ts";

/** A recording of four seconds, as a browser plays it: its length is known from the moment when the end was read. */
class Recording extends EventTarget {
  duration = Infinity;
  paused = true;
  #time = 0;
  get currentTime(): number {
    return this.#time;
  }
  set currentTime(time: number) {
    // While the duration is infinite nothing is cut off, so the search can stand far beyond the
    // end.
    this.#time = Math.min(time, this.duration);
    this.dispatchEvent(new Event("seeking"));
  }
  play(): void {
    this.paused = false;
    this.dispatchEvent(new Event("play"));
  }
  readToTheEnd(): void {
    this.duration = 4;
    // As the end is read, a position beyond it falls back to 4 before anybody hears of the length.
    this.#time = Math.min(this.#time, 4);
    this.dispatchEvent(new Event("durationchange"));
  }
}

test.each<[string, (sound: Recording) => void, number]>([
  ["nobody plays it", () => undefined, 1],
  ["somebody plays it", (sound) => sound.play(), 1],
  [
    "somebody plays it from another point",
    (sound) => {
      // This seek ends the search, so playing afterwards doesn't return to 1.
      sound.currentTime = 3;
      sound.play();
    },
    3,
  ],
])("a recording's length is found, and it stands where it should, when %s meanwhile", (_, act, position) => {
  const sound = new Recording();
  sound.currentTime = 1;
  findLength(sound as unknown as HTMLMediaElement);
  expect(sound.currentTime).toBeGreaterThan(4);
  act(sound);
  const shown: number[] = [];
  // Records what a listener sees during the event: it must already be the restored position, never
  // 4.
  sound.addEventListener("durationchange", () => shown.push(sound.currentTime));
  sound.readToTheEnd();
  expect([shown, sound.currentTime]).toEqual([[position], position]);
});
