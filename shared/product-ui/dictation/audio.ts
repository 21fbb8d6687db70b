import workletUrl from "./captureWorklet.ts?worker&url";

export const SAMPLE_RATE = 16_000;
const AUDIBLE_AMPLITUDE = 200;

export const floatToPcm16 = (samples: Float32Array): Int16Array =>
  Int16Array.from(samples, (sample) => Math.max(-1, Math.min(1, sample)) * (sample < 0 ? 0x8000 : 0x7fff));

/** From 0 to 1, scaled so that ordinary speech fills a meter. */
export function normalizedAudioLevel(samples: Float32Array): number {
  const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / (samples.length || 1);
  return Math.min(1, Math.sqrt(power) * 6);
}

export const pcm16HasAudibleSignal = (samples: Int16Array): boolean =>
  samples.some((sample) => Math.abs(sample) >= AUDIBLE_AMPLITUDE);

export const canCaptureMicrophone = (): boolean => typeof navigator.mediaDevices?.getUserMedia === "function";

/** Delivers mono samples until the returned function is called. */
export async function captureMicrophone(
  onSamples: (samples: Float32Array) => void,
  onLost: () => void,
): Promise<() => void> {
  const stream = await navigator.mediaDevices
    .getUserMedia({ audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true } })
    .catch((cause: unknown) => {
      const denied = cause instanceof DOMException && cause.name === "NotAllowedError";
      throw new Error(denied ? "WORKBENCH_DICTATION_NOT_ALLOWED" : "WORKBENCH_DICTATION_AUDIO_CAPTURE", {
        cause,
      });
    });
  let context: AudioContext | undefined;
  function release() {
    for (const track of stream.getTracks()) track.stop();
    void context?.close();
    context = undefined;
  }
  try {
    context = new AudioContext({ sampleRate: SAMPLE_RATE });
    await context.audioWorklet.addModule(workletUrl);
    const capture = new AudioWorkletNode(context, "microphone-capture", { numberOfOutputs: 0 });
    capture.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
      if (context) onSamples(data);
    };
    context.createMediaStreamSource(stream).connect(capture);
    stream.getAudioTracks()[0]?.addEventListener("ended", onLost);
    return release;
  } catch (error) {
    release();
    throw error;
  }
}
