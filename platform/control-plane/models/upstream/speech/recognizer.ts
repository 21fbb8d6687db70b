/*
 * Recognises speech from an audio file or from a dictation that arrives in pieces.
 * `openRecognizer` gives either a recognizer that keeps the pieces and uploads them as one WAV
 * file on `finish`, or one that streams them over a WebSocket by the rules of a `StreamProtocol`.
 * In a stream, socket events and method calls meet in shared state: messages extend the settled
 * text and replace the guess, and the first failure is kept for the next `write` or `finish` to
 * throw. Servers that greet get their audio through `paceAudio` rather than directly.
 */
import { randomUUID } from "node:crypto";
import { SPEECH_FILE_MAX_MB } from "@corvane/client-sdk/files/uploadLimits.ts";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { WebSocket } from "ws";
import { ApiError } from "../../../module.ts";
import { authorization, nativeUrl, type Upstream } from "../endpoints.ts";
import {
  ProviderFailure,
  requestJson,
  statusFailure,
  transportFor,
  unexpectedResponse,
  UNREACHABLE,
} from "../http.ts";
import { paceAudio } from "./pacedAudio.ts";
import { listenUrl, streamProtocol } from "./streamProtocols.ts";
import { waveHeader } from "./waveHeader.ts";

export interface SpeechUpstream extends Upstream {
  readonly mode: SpeechMode;
  /** Empty lets the provider detect it. */
  readonly language: string;
  /** For providers that sign with the key: the application, and the key's public id. */
  readonly appId: string;
  readonly keyId: string;
}

export interface AudioFile {
  readonly fileName: string;
  readonly mediaType: string;
  readonly content: Uint8Array;
}

/** One dictation of 16-bit mono PCM. It ends when its signal aborts. */
export interface Recognizer {
  /** Returns what has been recognised so far. */
  write(audio: Buffer): string;
  finish(): Promise<string>;
}

/** What providers accept in one upload. */
export const MAX_AUDIO_BYTES = SPEECH_FILE_MAX_MB * 1024 * 1024;
const CONNECT_TIMEOUT_MS = 15_000;
const FINISH_TIMEOUT_MS = 30_000;
const NORMAL_CLOSURE = 1000;
const CLOSED_WITHOUT_STATUS = 1005;

function transcriptionForm({ model, language }: SpeechUpstream, { fileName, mediaType, content }: AudioFile) {
  const boundary = randomUUID();
  const part = (name: string, rest = "") =>
    `--${boundary}\r\nContent-Disposition: form-data; name="${name}"${rest}\r\n\r\n`;
  // Providers go by the extension; the rest of the name is none of their business.
  const extension = /\.\w{1,5}$/.exec(fileName)?.[0] ?? "";
  // Text fields end with their own line break. The file's content has none, so the closing
  // boundary supplies it.
  const head = `${part("model")}${model}\r\n${language && `${part("language")}${language.split("-")[0]}\r\n`}${part("file", `; filename="audio${extension}"\r\nContent-Type: ${mediaType}`)}`;
  return {
    contentType: `multipart/form-data; boundary=${boundary}`,
    body: Buffer.concat([Buffer.from(head), content, Buffer.from(`\r\n--${boundary}--\r\n`)]),
  };
}

export async function transcribeFile(
  upstream: SpeechUpstream,
  file: AudioFile,
  signal: AbortSignal,
): Promise<string> {
  let text: unknown;
  if (upstream.provider === "DEEPGRAM") {
    const url = listenUrl(upstream, upstream.language ? {} : { detect_language: "true" });
    const headers = { Authorization: `Token ${upstream.apiKey}`, "Content-Type": file.mediaType };
    text = valueAt(
      await requestJson({ url, headers, body: file.content }, signal),
      "results",
      "channels",
      0,
      "alternatives",
      0,
      "transcript",
    );
  } else {
    const { contentType, body } = transcriptionForm(upstream, file);
    const headers = { ...authorization(upstream), "Content-Type": contentType };
    text = valueAt(
      await requestJson({ url: nativeUrl(upstream, "/audio/transcriptions"), headers, body }, signal),
      "text",
    );
  }
  return isString(text) ? text : unexpectedResponse();
}

const waveFile = (chunks: readonly Buffer[], length: number, sampleRate: number): AudioFile => ({
  fileName: "dictation.wav",
  mediaType: "audio/wav",
  content: Buffer.concat([waveHeader(length, sampleRate), ...chunks]),
});

function batchRecognizer(upstream: SpeechUpstream, sampleRate: number, signal: AbortSignal): Recognizer {
  const chunks: Buffer[] = [];
  let length = 0;
  return {
    write(audio) {
      // The total stays over the limit after a refusal, so later writes fail as well.
      length += audio.length;
      if (length > MAX_AUDIO_BYTES) throw new ApiError(413, "SPEECH_AUDIO_TOO_LONG");
      chunks.push(audio);
      return "";
    },
    finish: async () =>
      length === 0 ? "" : transcribeFile(upstream, waveFile(chunks, length, sampleRate), signal),
  };
}

async function streamRecognizer(
  upstream: SpeechUpstream,
  sampleRate: number,
  signal: AbortSignal,
): Promise<Recognizer> {
  const protocol = await streamProtocol(upstream, sampleRate, signal);
  const { agent } = await transportFor(protocol.url);
  // Building the protocol and the transport takes time, and an abort in between would be lost: the
  // listener added below doesn't fire for a signal that has already aborted.
  signal.throwIfAborted();
  const socket = new WebSocket(protocol.url, { headers: protocol.headers, agent });
  let settled = "";
  let tentative = "";
  let failure: unknown;
  const fail = (reason: unknown) => {
    // Terminating can cause more socket errors; the first reason is the one callers should see.
    failure ??= reason;
    socket.terminate();
  };
  const unreachable = () => fail(new ProviderFailure(UNREACHABLE));
  const ready = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<number>();
  // A server that greets is ready only with its first message. The reader below gets that same
  // message before the wait for `ready` resumes, so a refusal in it is already in `failure` when
  // `requireOpen` runs.
  socket.on(protocol.greets ? "message" : "open", () => ready.resolve());
  socket.on("close", (code) => {
    // A failed connection ends the wait at once instead of running into the timeout; `requireOpen`
    // then throws the actual reason.
    ready.resolve();
    ended.resolve(code);
  });
  signal.addEventListener("abort", unreachable);
  socket.on("error", unreachable);
  socket.on("unexpected-response", (_request, { statusCode = 502 }) => fail(statusFailure(statusCode)));
  socket.on("message", (content: Buffer) => {
    try {
      const message = parseJson(content.toString());
      const update = protocol.read(message);
      settled += update?.settled ?? "";
      tentative = update?.tentative ?? tentative;
      if (protocol.isLast?.(message)) {
        // Resolved before closing, so the code that the close event brings later no longer counts.
        ended.resolve(NORMAL_CLOSURE);
        socket.close();
      }
    } catch (reason) {
      fail(reason);
    }
  });
  const requireOpen = () => {
    if (socket.readyState !== WebSocket.OPEN) throw failure ?? new ProviderFailure(UNREACHABLE);
  };
  // A timeout doesn't reject here. It terminates the socket, whose close event settles both
  // `ready` and `ended`, and the caller then finds the reason in `failure`.
  const within = <Result>(timeoutMs: number, event: Promise<Result>) => {
    const deadline = setTimeout(unreachable, timeoutMs);
    return event.finally(() => clearTimeout(deadline));
  };
  const send = (frame: Buffer | string) => {
    requireOpen();
    socket.send(frame);
  };
  await within(CONNECT_TIMEOUT_MS, ready.promise);
  requireOpen();
  if (protocol.opening) send(JSON.stringify(protocol.opening));
  // Frames leave from a timer, where a throw from `send` would reach no caller, so they go to the
  // socket directly.
  const paced = protocol.greets && paceAudio(sampleRate, (frame) => socket.send(frame));
  // Otherwise the timer would run on after a lost connection, and `finish` would first wait for
  // the whole backlog.
  socket.on("close", () => paced?.stop());
  return {
    write(audio) {
      requireOpen();
      // An empty frame would end the stream.
      if (paced) paced.write(audio);
      else if (audio.length > 0) send(audio);
      return settled + tentative;
    },
    async finish() {
      // The closing frame must come after the last audio. The 30 seconds start only then, since a
      // long backlog may itself take longer to leave.
      await paced?.finish();
      send(protocol.closing);
      const code = await within(FINISH_TIMEOUT_MS, ended.promise);
      if (failure) throw failure;
      // Both codes mean that the server ended the stream in order; after another one, the text may
      // be incomplete.
      if (code !== NORMAL_CLOSURE && code !== CLOSED_WITHOUT_STATUS) throw new ProviderFailure(UNREACHABLE);
      return settled + tentative;
    },
  };
}

export async function openRecognizer(
  upstream: SpeechUpstream,
  sampleRate: number,
  signal: AbortSignal,
): Promise<Recognizer> {
  if (!URL.canParse(upstream.baseUrl)) throw new ProviderFailure(UNREACHABLE);
  return (upstream.mode === "BATCH" ? batchRecognizer : streamRecognizer)(upstream, sampleRate, signal);
}
