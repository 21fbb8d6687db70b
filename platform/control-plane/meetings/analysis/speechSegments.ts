import { MEETING_SAMPLE_RATE } from "@corvane/client-sdk/meetings/records.ts";

/** 20 ms. */
const FRAME_SAMPLES = MEETING_SAMPLE_RATE / 50;
const FRAME_BYTES = FRAME_SAMPLES * 2;
/** A pause that ends what somebody says. */
const END_FRAMES = 35;
/** What a speaker would have to be quieter than in any room. */
const MIN_LOUDNESS = 120;
const ABOVE_NOISE = 2.5;
/** The beginning of a word is quieter than the rest of it. */
const LEAD_FRAMES = 15;
const START_FRAMES = 3;
/** Nobody wants to wait longer for the text, and providers take no endless recordings. */
const MAX_FRAMES = 10 * 50;
/** From here on sound is held back, since recognisers that listen along can't give any of it back after a cut. */
const HOLD_FRAMES = 6 * 50;
/** Between two words; a consonant is silent for less. */
const GAP_FRAMES = 8;

export type SpeechPart =
  /** More of what is being said; `startSample` is where it began. */
  | { readonly type: "speech"; readonly startSample: number; readonly audio: Buffer }
  | { readonly type: "end"; readonly endSample: number };

function loudnessOf(frame: Buffer): number {
  let sum = 0;
  for (let at = 0; at < frame.length; at += 2) sum += frame.readInt16LE(at) ** 2;
  return Math.sqrt(sum / (frame.length / 2));
}

interface HeldFrame {
  readonly frame: Buffer;
  readonly loudness: number;
}

/** The middle of the quietest gap. */
function quietestOf(held: readonly HeldFrame[]): number {
  let quietest = { at: 0, sum: Infinity };
  for (let at = 0; at + GAP_FRAMES <= held.length; at += 1) {
    const sum = held.slice(at, at + GAP_FRAMES).reduce((total, { loudness }) => total + loudness, 0);
    if (sum < quietest.sum) quietest = { at, sum };
  }
  return quietest.at + GAP_FRAMES / 2;
}

/** Finds in a stream of samples what people say between two pauses. Silence is left out. */
export class SpeechSegmenter {
  #position: number;
  #rest: Buffer = Buffer.alloc(0);
  /** The loudness of the room: it falls at once and rises slowly. */
  #noise = MIN_LOUDNESS;
  #lead: Buffer[] = [];
  #loudFrames = 0;
  #startSample: number | undefined;
  #frames = 0;
  #quietFrames = 0;
  #held: HeldFrame[] = [];

  constructor(startSample: number) {
    this.#position = startSample;
  }

  get isSpeaking(): boolean {
    return this.#startSample !== undefined;
  }

  push(samples: Buffer): SpeechPart[] {
    const content = this.#rest.length > 0 ? Buffer.concat([this.#rest, samples]) : samples;
    const whole = content.length - (content.length % FRAME_BYTES);
    this.#rest = Buffer.from(content.subarray(whole));
    const parts: SpeechPart[] = [];
    for (let at = 0; at < whole; at += FRAME_BYTES)
      parts.push(...this.#add(content.subarray(at, at + FRAME_BYTES)));
    return joined(parts);
  }

  /** Ends what is being said, as when the recording is over. */
  end(): SpeechPart[] {
    const startSample = this.#startSample;
    if (startSample === undefined) return [];
    const audio = this.#rest;
    this.#rest = Buffer.alloc(0);
    this.#position += audio.length / 2;
    const rest: SpeechPart[] = audio.length > 0 ? [{ type: "speech", startSample, audio }] : [];
    return joined([...this.#release(startSample), ...rest, this.#finish()]);
  }

  #add(frame: Buffer): SpeechPart[] {
    const loudness = loudnessOf(frame);
    const isLoud = loudness > Math.max(MIN_LOUDNESS, this.#noise * ABOVE_NOISE);
    this.#noise = loudness < this.#noise ? (this.#noise + loudness) / 2 : this.#noise * 1.002 + 0.05;
    this.#position += FRAME_SAMPLES;
    if (this.#startSample === undefined) {
      this.#lead.push(frame);
      if (this.#lead.length > LEAD_FRAMES) this.#lead.shift();
      this.#loudFrames = isLoud ? this.#loudFrames + 1 : 0;
      if (this.#loudFrames < START_FRAMES) return [];
      const audio = Buffer.concat(this.#lead);
      this.#startSample = this.#position - audio.length / 2;
      this.#frames = this.#lead.length;
      this.#quietFrames = 0;
      this.#lead = [];
      return [{ type: "speech", startSample: this.#startSample, audio }];
    }
    this.#frames += 1;
    this.#quietFrames = isLoud ? 0 : this.#quietFrames + 1;
    this.#held.push({ frame, loudness });
    if (this.#quietFrames >= END_FRAMES) return [...this.#release(this.#startSample), this.#finish()];
    if (this.#frames < HOLD_FRAMES) return this.#release(this.#startSample);
    // In a pause, this may be the end anyway.
    return this.#frames < MAX_FRAMES || !isLoud ? [] : this.#cut(this.#startSample);
  }

  #release(startSample: number, frames = this.#held.length): SpeechPart[] {
    const released = this.#held.splice(0, frames);
    return released.map(({ frame }) => ({ type: "speech", startSample, audio: frame }));
  }

  /** Whoever speaks on does so in the next passage, which begins where this one ends. */
  #cut(startSample: number): SpeechPart[] {
    const before = this.#release(startSample, quietestOf(this.#held));
    const endSample = this.#position - this.#held.length * FRAME_SAMPLES;
    this.#startSample = endSample;
    this.#frames = this.#held.length;
    return [...before, { type: "end", endSample }, ...this.#release(endSample)];
  }

  #finish(): SpeechPart {
    this.#startSample = undefined;
    this.#loudFrames = 0;
    return { type: "end", endSample: this.#position };
  }
}

/** One part for each uninterrupted stretch. */
function joined(parts: readonly SpeechPart[]): SpeechPart[] {
  const result: SpeechPart[] = [];
  let pieces: Buffer[] = [];
  let startSample = 0;
  const flush = () => {
    if (pieces.length > 0) result.push({ type: "speech", startSample, audio: Buffer.concat(pieces) });
    pieces = [];
  };
  for (const part of parts) {
    if (part.type === "speech") {
      pieces.push(part.audio);
      ({ startSample } = part);
    } else {
      flush();
      result.push(part);
    }
  }
  flush();
  return result;
}
