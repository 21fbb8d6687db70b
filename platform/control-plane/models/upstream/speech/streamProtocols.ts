/*
 * Describes how to stream speech to different servers, for the recognizer to carry out over its
 * socket. `streamProtocol` picks a factory by provider, and the factory builds the URL, the
 * closing frame and `read`, with the credentials in a header, in the opening message or signed
 * into the query. `read` turns a message into an `Update` or returns undefined if it holds no
 * text; where servers report failures in messages, it throws them. Signed URLs contain the current
 * time, so a protocol is built anew for each connection.
 */
import { createHmac, hash, randomInt, randomUUID } from "node:crypto";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { isCount, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import {
  ProviderFailure,
  requestJson,
  statusFailure,
  unexpectedResponse,
  type ProviderRefusal,
} from "../http.ts";
import type { SpeechUpstream } from "./recognizer.ts";

/** The text that is now settled, and the guess at what follows it. */
interface Update {
  /**
   * Only what is new: the recognizer appends it, so text settled earlier must not be repeated.
   */
  readonly settled: string;
  /**
   * The whole current guess, which replaces the one before; an empty string clears it.
   */
  readonly tentative: string;
}

export interface StreamProtocol {
  readonly url: URL;
  readonly headers?: Record<string, string>;
  readonly opening?: object;
  /**
   * The server reports a refused key in its first message, and takes no audio before it. These servers also want
   * audio at the pace of speech.
   */
  readonly greets?: true;
  readonly closing: string | Buffer;
  read(message: unknown): Update | undefined;
  /** For servers that don't close the connection cleanly once they have sent everything. */
  isLast?(message: unknown): boolean;
}

type ProtocolFactory = (
  upstream: SpeechUpstream,
  sampleRate: number,
  signal: AbortSignal,
) => StreamProtocol | Promise<StreamProtocol>;

const SIGNATURE_LIFETIME_SECONDS = 3600;

/**
 * A missing value gives an empty list and a single value a list of one, so callers can loop
 * without checks.
 */
const listAt = (value: unknown, ...path: string[]): unknown[] => [valueAt(value, ...path) ?? []].flat();

/**
 * Phrases are joined without a separator, so the space goes in front: "hello" and "world" become "
 * hello world", while ", world" keeps its comma next to the word before. An empty transcript stays
 * empty.
 */
function phrase(transcript: string, isFinal: boolean): Update {
  // Chinese and Japanese have no spaces between phrases.
  const text = /^[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{P}\s]|^$/u.test(transcript)
    ? transcript
    : ` ${transcript}`;
  return isFinal ? { settled: text, tentative: "" } : { settled: "", tentative: text };
}

function withQuery(baseUrl: string, parameters: Record<string, string>): URL {
  const url = new URL(baseUrl);
  url.search = new URLSearchParams(parameters).toString();
  return url;
}

export const listenUrl = ({ baseUrl, model, language }: SpeechUpstream, parameters: Record<string, string>) =>
  withQuery(baseUrl, { model, ...(language && { language }), smart_format: "true", ...parameters });

/** Deepgram's protocol, which custom streaming servers speak too. */
const listen: ProtocolFactory = (upstream, sampleRate) => ({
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
    return isString(transcript) ? phrase(transcript, valueAt(message, "is_final") === true) : undefined;
  },
});

const soniox: ProtocolFactory = ({ baseUrl, apiKey, model, language }, sampleRate) => ({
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
    if (typeof status === "number") throw statusFailure(status, JSON.stringify(message));
    // One message can hold both kinds of token, so a settled piece and a new guess may come
    // together.
    const text = (isFinal: boolean) =>
      listAt(message, "tokens")
        .filter((token) => (valueAt(token, "is_final") === true) === isFinal)
        .map((token) => valueAt(token, "text"))
        .join("");
    return { settled: text(true), tentative: text(false) };
  },
  isLast: (message) => valueAt(message, "finished") === true,
});

const sign = (key: string, text: string) => createHmac("sha1", key).update(text).digest("base64");

/** These providers have a fixed sample rate, and would recognise nonsense at another. */
function requireSampleRate(sampleRate: number, expected: number): void {
  if (sampleRate !== expected) throw new ProviderFailure("SPEECH_SAMPLE_RATE_UNSUPPORTED");
}

/** For providers that report a failure as a code of their own, in a message. */
function requireSuccess(message: unknown, failures: Readonly<Record<string, ProviderRefusal>>): void {
  // `Number` accepts the code as a number or as text, so "0" is a success too. A code in the table
  // gets its own error, 10105 for example MODEL_PROVIDER_AUTHENTICATION_FAILED, and one outside it
  // MODEL_PROVIDER_REQUEST_REJECTED.
  const code = Number(valueAt(message, "code") ?? unexpectedResponse());
  if (code !== 0) throw new ProviderFailure(`MODEL_PROVIDER_${failures[code] ?? "REQUEST_REJECTED"}`);
}

const IFLYTEK_FAILURES = {
  10105: "AUTHENTICATION_FAILED",
  10110: "AUTHENTICATION_FAILED",
  10800: "BUSY",
} as const;

const iflytek: ProtocolFactory = ({ baseUrl, apiKey, appId, language }, sampleRate) => {
  requireSampleRate(sampleRate, 16_000);
  const ts = String(Math.floor(Date.now() / 1000));
  // The key signs the hex MD5 of application id and time. The URL must carry this very `ts`, or
  // the server would compute another signature.
  const signa = sign(apiKey, hash("md5", appId + ts));
  return {
    // Its default recognises Chinese mixed with English.
    url: withQuery(baseUrl, { appid: appId, ts, signa, ...(language.startsWith("en") && { lang: "en" }) }),
    greets: true,
    closing: Buffer.from('{"end": true}'),
    read(message) {
      requireSuccess(message, IFLYTEK_FAILURES);
      const data = valueAt(message, "data");
      // `data` is JSON inside a JSON string, so it is parsed a second time. Messages without a
      // sentence, such as a greeting, change no text.
      const sentence = isString(data) ? valueAt(parseJson(data), "cn", "st") : undefined;
      if (sentence === undefined) return undefined;
      const words = listAt(sentence, "rt").flatMap((result) => listAt(result, "ws"));
      // Takes the first candidate for each word.
      const text = words.map((word) => valueAt(word, "cw", 0, "w")).join("");
      return phrase(text, String(valueAt(sentence, "type")) === "0");
    },
  };
};

const TENCENT_FAILURES = {
  4002: "AUTHENTICATION_FAILED",
  4003: "NOT_ACTIVATED",
  4004: "BALANCE_EMPTY",
  4005: "BALANCE_EMPTY",
  4006: "BUSY",
  6001: "REGION_DENIED",
} as const;

const CLOCK_TIMEOUT_MS = 3000;

/** In seconds, by the server's own clock: it refuses a signature from a computer whose clock is wrong. */
async function tencentTime(host: string, signal: AbortSignal): Promise<number> {
  const ours = Math.floor(Date.now() / 1000);
  const { protocol, origin } = new URL(host);
  // The clock is asked on the same host over HTTP: replacing "ws" turns "wss:" into "https:" and
  // "ws:" into "http:".
  const url = new URL("/server_time", origin.replace(protocol, protocol.replace("ws", "http")));
  const timeout = AbortSignal.any([signal, AbortSignal.timeout(CLOCK_TIMEOUT_MS)]);
  // The server's time is a help, not a condition: a failed or late request falls back to our own
  // clock. An abort ends here as well, and the recognizer checks the signal afterwards.
  const theirs = await requestJson({ url }, timeout).catch(() => ours);
  return isCount(theirs) && theirs > 0 ? theirs : ours;
}

/** The model names both rate and language, as in "16k_zh". */
const tencent: ProtocolFactory = async ({ baseUrl, apiKey, appId, keyId, model }, sampleRate, signal) => {
  requireSampleRate(sampleRate, model.startsWith("8k") ? 8000 : 16_000);
  const now = await tencentTime(baseUrl, signal);
  // In alphabetical order, in which they are signed.
  const parameters = {
    engine_model_type: model,
    expired: String(now + SIGNATURE_LIFETIME_SECONDS),
    needvad: "1",
    nonce: String(randomInt(1, 1e9)),
    secretid: keyId,
    timestamp: String(now),
    voice_format: "1",
    voice_id: randomUUID(),
  };
  const { href, host, pathname } = new URL(`${baseUrl.replace(/\/$/, "")}/${encodeURIComponent(appId)}`);
  const query = Object.entries(parameters).map((pair) => pair.join("="));
  // Signs host, path and query without the scheme, with the parameters in exactly the order listed
  // above. The signature is added to the URL afterwards, where `withQuery` escapes the "+", "/"
  // and "=" that base64 can contain.
  const signature = sign(apiKey, `${host}${pathname}?${query.join("&")}`);
  return {
    url: withQuery(href, { ...parameters, signature }),
    greets: true,
    closing: JSON.stringify({ type: "end" }),
    read(message) {
      requireSuccess(message, TENCENT_FAILURES);
      const text = valueAt(message, "result", "voice_text_str");
      return isString(text) ? phrase(text, valueAt(message, "result", "slice_type") === 2) : undefined;
    },
    isLast: (message) => valueAt(message, "final") === 1,
  };
};

const PROTOCOLS: Partial<Record<ModelProviderId, ProtocolFactory>> = {
  SONIOX: soniox,
  IFLYTEK: iflytek,
  TENCENT: tencent,
};

/**
 * Providers without an entry use `listen`. A factory may be asynchronous, as `tencent` is, so the
 * result has to be awaited.
 */
export const streamProtocol: ProtocolFactory = (upstream, sampleRate, signal) =>
  (PROTOCOLS[upstream.provider] ?? listen)(upstream, sampleRate, signal);
