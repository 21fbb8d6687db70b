import { awakeMs, noticeSleep, onSlept, sleepCount } from "@corvane/client-sdk/async/sleep.ts";
import { wait } from "@corvane/client-sdk/async/retry.ts";
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { SpeechChunk, SpeechOpening } from "@corvane/client-sdk/controlPlane/operations/media.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import {
  canCaptureMicrophone,
  captureMicrophone,
  floatToPcm16,
  normalizedAudioLevel,
  pcm16HasAudibleSignal,
  SAMPLE_RATE,
} from "./audio.ts";

/** Everything that was recognised so far. */
type Transcription = Promise<{ readonly text: string }>;

interface SpeechStream {
  readonly transcribe: (chunk: SpeechChunk) => Transcription;
  readonly close?: () => Promise<unknown>;
}

interface Availability {
  readonly available: boolean;
  readonly mode: SpeechMode;
  readonly language?: string;
}

export interface DictationPorts {
  readonly availability: () => Promise<Availability>;
  readonly subscribeConfiguration?: ((listener: () => void) => () => void) | undefined;
  readonly transcribe: (input: SpeechOpening & SpeechChunk) => Transcription;
  readonly openStream?: ((opening: SpeechOpening) => Promise<SpeechStream>) | undefined;
}

export interface DictationListener {
  readonly onText: (textSoFar: string) => void;
  readonly onLevel: (level: number) => void;
  /** The computer has slept. Nothing more is heard, and the recording is to be stopped. */
  readonly onSlept: () => void;
  /** The recording has ended by itself. */
  readonly onError: (error: unknown) => void;
}

export interface DictationRecording {
  /** The whole text; empty when nothing was heard. */
  stop(): Promise<string>;
  cancel(): void;
}

export interface DictationController extends Pick<DictationPorts, "availability" | "subscribeConfiguration"> {
  readonly start: (listener: DictationListener) => Promise<DictationRecording>;
}

const CHUNK_SAMPLES = { STREAMING: SAMPLE_RATE * 0.4, BATCH: SAMPLE_RATE * 5 };

const RECONNECT_MS = 30_000;
/** Of a stream. Five minutes without a word are silence, and somebody may have left it on. */
const MAX_UNHEARD_CHUNKS = 750;

const isConnectionLost = (error: unknown) =>
  isNetworkConnectionFailure(error) || /SPEECH_STREAM_(?:CLOSED|TIMEOUT)/.test(failureText(error));

const ENDS_WITHOUT_SPACE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}。，！？、]$/u;

const joined = (earlier: string, text: string) =>
  earlier && text ? earlier + (ENDS_WITHOUT_SPACE.test(earlier) ? "" : " ") + text : earlier || text;

const toBase64 = (frames: readonly Int16Array[]) =>
  btoa(frames.map(({ buffer }) => String.fromCharCode(...new Uint8Array(buffer))).join(""));

async function record(
  ports: DictationPorts,
  { mode, language = "" }: Availability,
  listener: DictationListener,
): Promise<DictationRecording> {
  const frames: Int16Array[] = [];
  let stream: Promise<SpeechStream> | undefined;
  let sending: Promise<string> = Promise.resolve("");
  /** Recognised on connections that were lost. */
  let earlier = "";
  let textSoFar = "";
  /** What was sent since the text last changed, and may be lost with its connection. */
  const unheard: SpeechChunk[] = [];
  let sleepsBefore = 0;
  let heard = false;
  let ended = false;

  async function openStream(): Promise<SpeechStream> {
    sleepsBefore = sleepCount();
    const opening = { sessionId: crypto.randomUUID(), sampleRate: SAMPLE_RATE, language };
    return (
      (mode === "STREAMING" && (await ports.openStream?.(opening))) || {
        transcribe: (chunk) => ports.transcribe({ ...opening, ...chunk }),
      }
    );
  }
  function closeStream() {
    stream?.then(({ close }) => close?.()).catch(() => undefined);
    stream = undefined;
  }
  /** Returns what the next connection has to hear again. */
  function leaveConnection(): SpeechChunk[] {
    closeStream();
    earlier = textSoFar;
    return [...unheard];
  }
  /** When the connection is lost, another one goes on with what has not been recognised. */
  async function transcribe(chunk: SpeechChunk): Promise<string> {
    const begun = awakeMs();
    let toSend = [chunk];
    if (unheard.push(chunk) > MAX_UNHEARD_CHUNKS && mode === "STREAMING") unheard.shift();
    // By now, whoever listened there has given up, and forgotten what they had heard.
    if (stream && sleepCount() !== sleepsBefore) {
      toSend = leaveConnection();
      if (toSend.every(({ audioBase64 }) => audioBase64 === "")) return textSoFar;
    }
    for (let delay = 0; ; delay = delay * 2 || 1000) {
      try {
        let text = "";
        for (const each of toSend) ({ text } = await (await (stream ??= openStream())).transcribe(each));
        const whole = joined(earlier, text);
        if (whole !== textSoFar) unheard.length = 0;
        return (textSoFar = whole);
      } catch (error) {
        if (ended || awakeMs() - begun > RECONNECT_MS || !isConnectionLost(error)) throw error;
        toSend = leaveConnection();
        await wait(delay, undefined);
        if (ended) return "";
      }
    }
  }
  /** Chunks go one after another, and a failure fails all later ones. */
  function send(final: boolean): Promise<string> {
    const audioBase64 = toBase64(frames.splice(0));
    return (sending = sending.then(async () => {
      if (ended) return "";
      const text = await transcribe({ audioBase64, final });
      if (!ended) listener.onText(text);
      return text;
    }));
  }
  function cancel() {
    if (ended) return;
    ended = true;
    endListening();
    closeStream();
  }
  function fail(error: unknown) {
    if (ended) return;
    cancel();
    listener.onError(error);
  }

  const release = await captureMicrophone(
    (samples) => {
      if (noticeSleep()) return;
      const frame = floatToPcm16(samples);
      listener.onLevel(normalizedAudioLevel(samples));
      heard ||= pcm16HasAudibleSignal(frame);
      // Speech models make words up when they are given silence.
      if (!heard) frames.splice(0, frames.length - 2);
      if (frames.push(frame) * frame.length >= CHUNK_SAMPLES[mode] && heard) send(false).catch(fail);
    },
    () => fail(new Error("WORKBENCH_DICTATION_AUDIO_CAPTURE")),
  );
  const stopWatching = onSlept(() => {
    endListening();
    listener.onSlept();
  });
  function endListening() {
    stopWatching();
    release();
  }
  return {
    cancel,
    stop() {
      endListening();
      return (heard ? send(true) : sending).finally(cancel);
    },
  };
}

export function createBrowserWorkbenchDictationController(ports: DictationPorts): DictationController {
  async function availability() {
    const configured = await ports.availability();
    return { ...configured, available: configured.available && canCaptureMicrophone() };
  }
  return {
    availability,
    subscribeConfiguration: ports.subscribeConfiguration,
    async start(listener) {
      const current = await availability();
      if (!current.available) throw new Error("WORKBENCH_DICTATION_UNAVAILABLE");
      return record(ports, current, listener);
    },
  };
}
