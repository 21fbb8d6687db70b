import { floatToPcm16 } from "../../dictation/audio.ts";

/** 512 ms, the most that the host takes at once. */
const CHUNK_SAMPLES = 8192;

/** Cuts the microphone's samples into pieces of 16-bit sound, as base64. */
export function createPcmChunks(onChunk: (audio: string, samples: number) => void) {
  const chunk = new Int16Array(CHUNK_SAMPLES);
  let length = 0;
  function flush(): void {
    if (length === 0) return;
    const bytes = new Uint8Array(chunk.buffer, 0, length * chunk.BYTES_PER_ELEMENT);
    onChunk(bytes.toBase64(), length);
    length = 0;
  }
  return {
    add(samples: Float32Array): void {
      const frame = floatToPcm16(samples);
      for (let from = 0; from < frame.length;) {
        const part = frame.subarray(from, from + CHUNK_SAMPLES - length);
        chunk.set(part, length);
        length += part.length;
        from += part.length;
        if (length === CHUNK_SAMPLES) flush();
      }
    },
    /** What is left since the last whole piece. */
    flush,
  };
}
