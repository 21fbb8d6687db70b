/*
 * Turns speech into text, either from a whole audio file or from a dictation written piece by
 * piece. `openRecognizer` chooses by mode: a batch recognizer keeps the pieces and sends them as
 * one WAV file through `transcribeFile` on `finish`, while a streaming one opens a WebSocket and
 * gathers text as messages arrive. What differs between streaming providers sits in a
 * `StreamProtocol`, so the socket code only sends its opening and closing frames and hands it the
 * messages. Callers write audio first and then call `finish` for the complete text.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import type { SpeechMode } from "@corvane/client-sdk/modelProviders/speechSettings.ts";
import { isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { WebSocket } from "ws";
import { ApiError } from "../../module.ts";
import { authorization, nativeUrl, type Upstream } from "./endpoints.ts";
import {
  ProviderFailure,
  requestJson,
  statusFailure,
  transportFor,
  unexpectedResponse,
  UNREACHABLE,
} from "./http.ts";

export interface SpeechUpstream extends Upstream {
  readonly mode: SpeechMode;
  /** Empty lets the provider detect it. */
  readonly language: string;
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
export const MAX_AUDIO_BYTES = 25 * 1024 * 1024;
const CONNECT_TIMEOUT_MS = 15_000;
const FINISH_TIMEOUT_MS = 30_000;

function listenUrl({ baseUrl, model, language }: SpeechUpstream, parameters: Record<string, string>): URL {
  const url = new URL(baseUrl);
  // Replaces any query the base URL had. An empty language spreads to nothing, and `parameters`
  // come last, so they win over the values before them.
  url.search = new URLSearchParams({
    model,
    ...(language && { language }),
    smart_format: "true",
    ...parameters,
  }).toString();
  return url;
}

function transcriptionForm({ model, language }: SpeechUpstream, { fileName, mediaType, content }: AudioFile) {
  const boundary = randomUUID();
  const part = (name: string, rest = "") =>
    `--${boundary}\r\nContent-Disposition: form-data; name="${name}"${rest}\r\n\r\n`;
  // Providers go by the extension; the rest of the name is none of their business.
  const extension = /\.\w{1,5}$/.exec(fileName)?.[0] ?? "";
  // The file's bytes follow this head directly and bring no line break, so the closing boundary
  // starts with one. A language is cut to its first part, "pt-BR" to "pt", and its field is left
  // out when empty.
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
  // An empty transcript is still a valid result; only a missing or non-string one is refused.
  return isString(text) ? text : unexpectedResponse();
}

function waveFile(chunks: readonly Buffer[], length: number, sampleRate: number): AudioFile {
  const header = Buffer.alloc(44);
  header.write("RIFF....WAVEfmt ");
  // The size counts what comes after its own field: the 44 header bytes less the first 8, plus the
  // audio. One second at 16,000 Hz is 32,000 bytes, which gives 32,036.
  header.writeUInt32LE(36 + length, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20); // PCM
  header.writeUInt16LE(1, 22); // Mono
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(length, 40);
  return { fileName: "dictation.wav", mediaType: "audio/wav", content: Buffer.concat([header, ...chunks]) };
}

/**
 * Contacts no provider until `finish`, so `write` has no text to return, and a refused key shows
 * only at the end.
 */
function batchRecognizer(upstream: SpeechUpstream, sampleRate: number, signal: AbortSignal): Recognizer {
  const chunks: Buffer[] = [];
  let length = 0;
  return {
    write(audio) {
      // Added before the check, so once the total is over the limit, later writes are refused too.
      // At 16,000 Hz, 25 MiB is about 13.6 minutes.
      length += audio.length;
      if (length > MAX_AUDIO_BYTES) throw new ApiError(413, "SPEECH_AUDIO_TOO_LONG");
      chunks.push(audio);
      return "";
    },
    finish: async () =>
      length === 0 ? "" : transcribeFile(upstream, waveFile(chunks, length, sampleRate), signal),
  };
}

interface StreamProtocol {
  readonly url: URL;
  readonly headers?: Record<string, string>;
  readonly opening?: object;
  readonly closing: string;
  /** The text that is now settled, and the guess at what follows it. */
  read(message: unknown): { readonly settled: string; readonly tentative: string } | undefined;
}

const sonioxProtocol = (
  { baseUrl, apiKey, model, language }: SpeechUpstream,
  sampleRate: number,
): StreamProtocol => ({
  url: new URL(baseUrl),
  opening: {
    api_key: apiKey,
    model,
    audio_format: "pcm_s16le",
    sample_rate: sampleRate,
    num_channels: 1,
    ...(language && { language_hints: [language.split("-")[0]] }),
  },
  closing: "",
  read(message) {
    const status = valueAt(message, "error_code");
    if (typeof status === "number") throw statusFailure(status, "{}");
    const tokens = [valueAt(message, "tokens") ?? []].flat();
    const text = (isFinal: boolean) =>
      tokens
        .filter((token) => (valueAt(token, "is_final") === true) === isFinal)
        .map((token) => valueAt(token, "text"))
        .join("");
    // Final tokens are added to the settled text for good, while the others replace the last
    // guess. After the guess "Hel", a final "Hello" settles the word and leaves the guess empty.
    return { settled: text(true), tentative: text(false) };
  },
});

/** Deepgram's protocol, which custom streaming servers speak too. */
const listenProtocol = (upstream: SpeechUpstream, sampleRate: number): StreamProtocol => ({
  url: listenUrl(upstream, {
    encoding: "linear16",
    sample_rate: String(sampleRate),
    channels: "1",
    interim_results: "true",
  }),
  headers: { Authorization: `Token ${upstream.apiKey}` },
  closing: JSON.stringify({ type: "CloseStream" }),
  read(message) {
    const transcript = valueAt(message, "channel", "alternatives", 0, "transcript");
    if (!isString(transcript)) return undefined;
    // Chinese and Japanese have no spaces between phrases.
    const text = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]|^$/u.test(transcript)
      ? transcript
      : ` ${transcript}`;
    return valueAt(message, "is_final") === true
      ? { settled: text, tentative: "" }
      : { settled: "", tentative: text };
  },
});

async function streamRecognizer(
  upstream: SpeechUpstream,
  sampleRate: number,
  signal: AbortSignal,
): Promise<Recognizer> {
  const protocol = (upstream.provider === "SONIOX" ? sonioxProtocol : listenProtocol)(upstream, sampleRate);
  const { agent } = await transportFor(protocol.url);
  // An abort during the wait above would otherwise go unnoticed: a listener added to an already
  // aborted signal never fires.
  signal.throwIfAborted();
  const socket = new WebSocket(protocol.url, {
    headers: protocol.headers,
    agent,
    handshakeTimeout: CONNECT_TIMEOUT_MS,
  });
  let settled = "";
  let tentative = "";
  let failure: unknown;
  // The first reason wins, because terminating the socket can raise further errors that would hide
  // it. The close event that follows settles `closed`.
  const fail = (reason: unknown) => {
    failure ??= reason;
    socket.terminate();
  };
  const unreachable = () => fail(new ProviderFailure(UNREACHABLE));
  const closed = new Promise<number>((resolve) => socket.on("close", resolve));
  signal.addEventListener("abort", unreachable);
  socket.on("error", unreachable);
  socket.on("unexpected-response", (_request, { statusCode = 502 }) => fail(statusFailure(statusCode)));
  socket.on("message", (content: Buffer) => {
    try {
      const update = protocol.read(parseJson(content.toString()));
      settled += update?.settled ?? "";
      // Settled text grows, but a guess is replaced as a whole. A message without text leaves both
      // as they were.
      tentative = update?.tentative ?? tentative;
    } catch (reason) {
      // A throw from an event listener would reach no caller, so the reason is kept for the next
      // `write` or `finish`.
      fail(reason);
    }
  });
  const send = (frame: Buffer | string) => {
    if (socket.readyState !== WebSocket.OPEN) throw failure ?? new ProviderFailure(UNREACHABLE);
    socket.send(frame);
  };
  // The "error" listener registered above runs before this rejection is handled, so `failure` is
  // already set. It says more than the socket's own error, for example the status of a refused
  // handshake.
  await once(socket, "open").catch(() => Promise.reject(failure));
  if (protocol.opening) send(JSON.stringify(protocol.opening));
  return {
    write(audio) {
      // An empty frame would end the stream.
      if (audio.length > 0) send(audio);
      return settled + tentative;
    },
    async finish() {
      send(protocol.closing);
      const deadline = setTimeout(unreachable, FINISH_TIMEOUT_MS);
      // Whoever closes the socket ends this wait. If the server doesn't, the deadline terminates
      // the socket and sets `failure`, which is thrown below.
      const code = await closed;
      clearTimeout(deadline);
      if (failure) throw failure;
      // 1000 is a normal closure, and 1005 stands for a close frame without a status. With another
      // code the connection broke off, and the text may lack its end.
      if (code !== 1000 && code !== 1005) throw new ProviderFailure(UNREACHABLE);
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
