import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { MAX_RECORDER_FRAME_COUNT } from "@corvane/client-sdk/workflowRecorder/events.ts";

const KEYFRAME_WIDTH = 960;
const JPEG_QUALITY = 0.72;
const FINGERPRINT_WIDTH = 64;
const FINGERPRINT_HEIGHT = 36;
const FINGERPRINT_DIFFERENCE_THRESHOLD = 0.12;
/** Of the grey value, from which on a pixel of the fingerprint counts as another one. */
const PIXEL_DIFFERENCE = 12;

export interface Keyframe {
  readonly sequence: number;
  /** It is an earlier picture, as the screen has not changed. */
  readonly deduplicated: boolean;
}

/**
 * How much two pictures differ. The mean tells when the whole screen changes, the percentage of other pixels
 * when a button or a menu does. The pointer alone stays below the threshold.
 */
export function fingerprintDifference(one: Uint8Array, other: Uint8Array): number {
  if (one.length === 0 || one.length !== other.length) return Infinity;
  let [total, changed] = [0, 0];
  for (const [index, value] of one.entries()) {
    const difference = Math.abs(value - (other[index] as number));
    total += difference;
    if (difference >= PIXEL_DIFFERENCE) changed += 1;
  }
  return Math.max(total / one.length, (changed / one.length) * 100);
}

export const isUnchanged = (one: Uint8Array, other: Uint8Array): boolean =>
  fingerprintDifference(one, other) < FINGERPRINT_DIFFERENCE_THRESHOLD;

function readFingerprint(context: CanvasRenderingContext2D | null, picture: HTMLCanvasElement): Uint8Array {
  if (!context) return new Uint8Array();
  context.drawImage(picture, 0, 0, FINGERPRINT_WIDTH, FINGERPRINT_HEIGHT);
  const { data } = context.getImageData(0, 0, FINGERPRINT_WIDTH, FINGERPRINT_HEIGHT);
  return Uint8Array.from({ length: data.length / 4 }, (_, pixel) => {
    const [red = 0, green = 0, blue = 0] = data.subarray(pixel * 4, pixel * 4 + 3);
    return Math.round(0.299 * red + 0.587 * green + 0.114 * blue);
  });
}

function createCanvas(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  return canvas;
}

/** Takes pictures of a recording's screen, and keeps those that show something new. */
export class Keyframes {
  readonly #video: HTMLVideoElement;
  readonly #store: (sequence: number, bytes: Uint8Array) => Promise<unknown>;
  readonly #picture = createCanvas(1, 1);
  readonly #fingerprint = createCanvas(FINGERPRINT_WIDTH, FINGERPRINT_HEIGHT).getContext("2d", {
    alpha: false,
    willReadFrequently: true,
  });
  #previous: Uint8Array = new Uint8Array();
  #sequence = 0;
  #isTaking = false;
  #isFull = false;

  constructor(video: HTMLVideoElement, store: (sequence: number, bytes: Uint8Array) => Promise<unknown>) {
    this.#video = video;
    this.#store = store;
  }

  /** Undefined when there is no picture, and none to refer to. */
  async take({ force = false } = {}): Promise<Keyframe | undefined> {
    const { videoWidth, videoHeight } = this.#video;
    if (this.#isFull || videoWidth === 0 || videoHeight === 0) return undefined;
    if (this.#isTaking) return this.#last();
    if (this.#sequence >= MAX_RECORDER_FRAME_COUNT) {
      this.#isFull = true;
      return undefined;
    }
    this.#isTaking = true;
    try {
      return await this.#take(force, Math.min(KEYFRAME_WIDTH, videoWidth) / videoWidth);
    } finally {
      this.#isTaking = false;
    }
  }

  #last(): Keyframe | undefined {
    return this.#sequence === 0 ? undefined : { sequence: this.#sequence, deduplicated: true };
  }

  async #take(force: boolean, scale: number): Promise<Keyframe | undefined> {
    const picture = this.#picture;
    picture.width = Math.round(this.#video.videoWidth * scale);
    picture.height = Math.max(1, Math.round(this.#video.videoHeight * scale));
    const context = picture.getContext("2d", { alpha: false });
    if (!context) return undefined;
    context.drawImage(this.#video, 0, 0, picture.width, picture.height);
    const fingerprint = readFingerprint(this.#fingerprint, picture);
    if (!force && isUnchanged(fingerprint, this.#previous)) return this.#last();
    const jpeg = await new Promise<Blob | null>((done) => picture.toBlob(done, "image/jpeg", JPEG_QUALITY));
    if (!jpeg?.size) return undefined;
    const sequence = this.#sequence + 1;
    try {
      await this.#store(sequence, new Uint8Array(await jpeg.arrayBuffer()));
    } catch (failure) {
      if (!failureText(failure).includes("WORKFLOW_RECORDER_FRAME_LIMIT")) throw failure;
      this.#isFull = true;
      return undefined;
    }
    this.#sequence = sequence;
    this.#previous = fingerprint;
    return { sequence, deduplicated: false };
  }
}
