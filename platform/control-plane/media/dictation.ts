/*
 * Turns spoken audio into text, chunk by chunk, over two routes that share one kind of session.
 * `startDictation` picks a usable speech offering, opens a recognizer at the provider and starts
 * an idle timer; `transcribe` then feeds it. `transcribeChunk` serves separate requests and finds
 * their session again in a shared map, while `serveSpeechStream` keeps one session per socket,
 * which the first frame must authenticate and open. On both routes a session ends through `end`,
 * which tells its holder by `onEnded`.
 */
import {
  speechOpening,
  speechStreamChunk,
  type SpeechChunk,
  type SpeechOpening,
  type WorkspaceSpeechTranscription,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import type { WebSocket } from "ws";
import { newId } from "../ids.ts";
import { beginMediaCall } from "../models/metering.ts";
import { requireUsable } from "../models/offerings.ts";
import { listSpeechOfferings, speechUpstreamOf } from "../models/speechOfferings.ts";
import { openRecognizer } from "../models/upstream/speech/recognizer.ts";
import { ApiError, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { realtimeTickets } from "../realtime/tickets.ts";
import { serviceKey } from "../services.ts";
import { requireMembership } from "../workspaces/membership.ts";

const IDLE_TIMEOUT_MS = 120_000;
const AUTHENTICATION_TIMEOUT_MS = 10_000;
const MAX_TEXT_LENGTH = 200_000;

interface Dictation {
  transcribe(chunk: SpeechChunk): Promise<WorkspaceSpeechTranscription>;
  /** Settles once the provider is connected. */
  readonly ready: Promise<unknown>;
  readonly end: () => void;
}

/** It ends with its final chunk, with a failure, or when it is left idle. */
function startDictation(
  plane: ControlPlane,
  speaker: WorkspaceCaller,
  opening: SpeechOpening,
  onEnded: () => void,
): Dictation {
  const offering = requireUsable(listSpeechOfferings(plane, speaker), speaker);
  // Metering is prepared here, but `count` is called only in `end`, and only if the provider was
  // connected by then.
  const count = beginMediaCall(plane, speaker, offering);
  const ended = new AbortController();
  const ready = openRecognizer(
    speechUpstreamOf(plane, offering, opening.language),
    opening.sampleRate,
    ended.signal,
  );
  let isConnected = false;
  // The empty rejection handler keeps a failed connection from becoming an unhandled rejection
  // while no chunk awaits `ready`. Whoever awaits `ready` still gets the failure.
  ready.then(
    () => (isConnected = true),
    () => undefined,
  );
  const end = () => {
    // The final chunk, a failure, the idle timer and a closed socket may all call this. The
    // aborted signal marks the session as ended, so `count` and `onEnded` run at most once.
    if (ended.signal.aborted) return;
    clearTimeout(idle);
    ended.abort();
    if (isConnected) count();
    onEnded();
  };
  const idle = setTimeout(end, IDLE_TIMEOUT_MS).unref();
  const receipt = { provider: offering.configuration.provider, model: offering.name, receiptId: newId() };
  return {
    ready,
    end,
    async transcribe({ audioBase64, final }) {
      idle.refresh();
      try {
        const recognizer = await ready;
        const soFar = recognizer.write(Buffer.from(audioBase64, "base64"));
        const text = final ? await recognizer.finish() : soFar;
        if (final) end();
        // Clients accept one line.
        return {
          text: text
            .replace(/\p{Cc}+/gu, " ")
            .trim()
            .slice(0, MAX_TEXT_LENGTH),
          ...receipt,
        };
      } catch (failure) {
        // One failed chunk ends the whole session. `onEnded` then drops it from the map, so the
        // next request with the same session id opens a new recognizer.
        end();
        throw failure;
      }
    },
  };
}

/** Dictations whose chunks come as separate requests, by workspace, speaker and session. */
export const dictations = serviceKey<Map<string, Dictation>>("dictations");

export function transcribeChunk(
  plane: ControlPlane,
  speaker: WorkspaceCaller,
  request: SpeechOpening & SpeechChunk,
) {
  const open = plane.service(dictations);
  const key = [speaker.workspaceId, speaker.actorId, request.sessionId].join("/");
  // Only the request that opens the session decides on its language and sample rate; those of
  // later chunks are ignored. Nothing is awaited between `get` and `set`, so two chunks that
  // arrive together share one session.
  const dictation = open.get(key) ?? startDictation(plane, speaker, request, () => open.delete(key));
  open.set(key, dictation);
  return dictation.transcribe(request);
}

function invalidFrame(): never {
  throw new ApiError(400, "SPEECH_STREAM_FRAME_INVALID");
}

/** The server's side of `WorkspaceSpeechWebSocketClient`. */
export function serveSpeechStream(plane: ControlPlane, socket: WebSocket): void {
  const deadline = setTimeout(() => socket.terminate(), AUTHENTICATION_TIMEOUT_MS).unref();
  let dictation: Dictation | undefined;
  // Each frame is handled after the one before it has been answered. So a chunk sent right behind
  // the opening frame finds `dictation` set.
  let responses = Promise.resolve();
  // Queued, so that the response to the frame that ended the dictation goes out first.
  const close = () => void (responses = responses.then(() => socket.close()));

  async function handle(frame: unknown): Promise<object> {
    if (dictation) return dictation.transcribe(tryParse(speechStreamChunk, frame) ?? invalidFrame());
    const holder = plane.service(realtimeTickets).redeem(String(valueAt(frame, "ticket")));
    const workspaceId = String(valueAt(frame, "workspaceId"));
    const { role, tenantId } = requireMembership(plane, holder, workspaceId);
    if (tenantId !== holder.tenantId) throw new ApiError(404, "WORKSPACE_NOT_FOUND");
    // The deadline ends with a proven membership, not with a connected provider, which may take
    // longer than the ten seconds.
    clearTimeout(deadline);
    // Nothing aborts this signal, as its controller isn't kept. A closed socket ends the dictation
    // through `end` instead.
    const { signal } = new AbortController();
    const speaker = { ...holder, role, workspaceId, locale: defaultLocale, signal };
    dictation = startDictation(plane, speaker, tryParse(speechOpening, frame) ?? invalidFrame(), close);
    await dictation.ready;
    return {};
  }

  socket.on("close", () => {
    clearTimeout(deadline);
    dictation?.end();
  });
  socket.on("message", (content: Buffer) => {
    responses = responses.then(async () => {
      // Frames still queued when the socket closes are dropped unanswered.
      if (socket.readyState !== socket.OPEN) return;
      try {
        socket.send(JSON.stringify({ result: await handle(parseJson(content.toString())) }));
      } catch (failure) {
        socket.send(
          JSON.stringify({
            errorCode: failure instanceof ApiError ? failure.message : "SPEECH_STREAM_FAILED",
          }),
        );
        // Any failure closes the stream, and the close event then ends the dictation, if one was
        // opened.
        socket.close();
      }
    });
  });
}
