/** Runs on the audio thread, and hands the microphone's samples to the page. */
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

const FRAME_SAMPLES = 1024;

registerProcessor(
  "microphone-capture",
  class extends AudioWorkletProcessor {
    #samples: number[] = [];

    process([input]: Float32Array[][]): boolean {
      this.#samples.push(...(input?.[0] ?? []));
      if (this.#samples.length >= FRAME_SAMPLES)
        this.port.postMessage(Float32Array.from(this.#samples.splice(0)));
      return true;
    }
  },
);
