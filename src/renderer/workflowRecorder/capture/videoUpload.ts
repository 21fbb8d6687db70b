import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { MAX_RECORDER_CHUNK_BYTES } from "@corvane/client-sdk/workflowRecorder/recording.ts";

/**
 * Sends a video's pieces in order. One that fails stays the next to be sent, as nothing behind a gap could be
 * played; at the host's size limit the video ends.
 */
export class VideoUpload {
  readonly #send: (sequence: number, bytes: Uint8Array) => Promise<unknown>;
  readonly #waiting: Blob[] = [];
  #sequence = 0;
  #isFull = false;

  constructor(send: (sequence: number, bytes: Uint8Array) => Promise<unknown>) {
    this.#send = send;
  }

  add(chunk: Blob): void {
    if (this.#isFull) return;
    for (let start = 0; start < chunk.size; start += MAX_RECORDER_CHUNK_BYTES)
      this.#waiting.push(chunk.slice(start, start + MAX_RECORDER_CHUNK_BYTES));
  }

  /** Sends all that waits, or fails with the piece that could not be sent. */
  async flush(): Promise<void> {
    for (let chunk = this.#waiting[0]; chunk; chunk = this.#waiting[0]) {
      try {
        await this.#send(this.#sequence, new Uint8Array(await chunk.arrayBuffer()));
      } catch (failure) {
        if (failureText(failure).includes("WORKFLOW_RECORDER_VIDEO_LIMIT")) {
          this.#isFull = true;
          this.#waiting.length = 0;
        }
        throw failure;
      }
      this.#sequence += 1;
      this.#waiting.shift();
    }
  }
}
