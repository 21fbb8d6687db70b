/*
 * Runs the speech and media calls of a workspace and keeps the live speech streams. Each call
 * first resolves the member's scope for a tenant and bearer; single requests then go through the
 * control plane client or a media client loaded on demand. A stream is opened once, gets a random
 * id, and is found again by that id for its chunks. The shared map of streams is the only state,
 * and an entry leaves it with the final chunk, an explicit close or a change of login.
 */
import { randomUUID } from "node:crypto";
import {
  speechOpening,
  speechRequest,
  speechStreamChunk,
  type MediaAnalysisRequest,
  type SpeechChunk,
  type SpeechOpening,
} from "@corvane/client-sdk/controlPlane/operations/media.ts";
import type { SpeechFileOperation } from "@corvane/client-sdk/media/clients.ts";
import {
  WorkspaceSpeechWebSocketClient,
  workspaceSpeechWebSocketUrl,
} from "@corvane/client-sdk/media/speechStream.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { WorkspaceScope } from "../identity/workspaceScope.ts";
import { parseSpeechAvailability, parseSpeechTranscription } from "./records.ts";

/** Only the last chunk waits for a model. */
const CHUNK_TIMEOUT_MS = 15_000;
const STREAM_INPUT_INVALID = "DESKTOP_SPEECH_STREAM_INPUT_INVALID";

/**
 * Records who opened the socket and where, so later calls can be matched against both before they
 * use it.
 */
interface SpeechStream {
  readonly workspaceId: string;
  readonly actorId: string;
  readonly client: WorkspaceSpeechWebSocketClient;
}

/**
 * The import runs on the first call that needs it, and later calls get the already loaded module.
 */
const loadMediaClients = () => import("@corvane/client-sdk/media/clients.ts");

/** Dictation, transcription of files and media analysis, for every member. */
export function createSpeechOperations(
  client: ControlPlaneClient,
  memberScope: (workspaceId: string) => Promise<WorkspaceScope>,
  apiBaseUrl: string,
) {
  const streams = new Map<string, SpeechStream>();

  // An unknown id and an id from another workspace are both ignored without an error, so closing
  // twice does no harm. The entry goes before the socket is closed, so no later chunk can find a
  // closing stream.
  function closeSpeechStream(workspaceId: string, streamId: string): void {
    const stream = streams.get(streamId);
    if (stream?.workspaceId !== workspaceId) return;
    streams.delete(streamId);
    stream.client.close();
  }

  return {
    async speechAvailability(workspaceId: string) {
      const { tenantId, bearer } = await memberScope(workspaceId);
      return parseSpeechAvailability(
        await client.getWorkspaceSpeechAvailabilityV1(tenantId, workspaceId, bearer),
      );
    },

    async speechFile(workspaceId: string, operation: SpeechFileOperation) {
      const { tenantId, bearer } = await memberScope(workspaceId);
      const { createSpeechFileClient } = await loadMediaClients();
      return createSpeechFileClient(apiBaseUrl)(tenantId, workspaceId, bearer, operation);
    },

    async analyzeMedia(workspaceId: string, request: MediaAnalysisRequest, signal?: AbortSignal) {
      const { tenantId, bearer } = await memberScope(workspaceId);
      const { createMediaAnalysisClient } = await loadMediaClients();
      return createMediaAnalysisClient(apiBaseUrl)(tenantId, workspaceId, bearer, request, signal);
    },

    async transcribeSpeech(workspaceId: string, chunk: SpeechOpening & SpeechChunk) {
      const { tenantId, bearer } = await memberScope(workspaceId);
      // Parsing comes before the request, so a malformed chunk fails here with its own code and is
      // not sent.
      const request = parse(speechRequest, chunk, "DESKTOP_SPEECH_TRANSCRIPTION_INPUT_INVALID");
      return parseSpeechTranscription(
        await client.transcribeWorkspaceSpeechV1(
          tenantId,
          workspaceId,
          request,
          bearer,
          request.final ? {} : { timeoutMs: CHUNK_TIMEOUT_MS },
        ),
      );
    },

    async openSpeechStream(workspaceId: string, input: SpeechOpening) {
      const { tenantId, actorId, bearer, verify } = await memberScope(workspaceId);
      const opening = parse(speechOpening, input, STREAM_INPUT_INVALID);
      if (apiBaseUrl === "") throw new Error("DESKTOP_SPEECH_STREAM_UNAVAILABLE");
      // The parsed opening is spread first, so it cannot replace the workspace, the address or the
      // ticket callback set after it.
      const stream = new WorkspaceSpeechWebSocketClient({
        ...opening,
        workspaceId,
        url: workspaceSpeechWebSocketUrl(apiBaseUrl),
        // The ticket is requested when the socket client asks for it, not up front. It names the
        // actor from the scope resolved above.
        issueTicket: async () => {
          const claims = { tenantId, targetUserId: actorId, protocolVersion: "2.0.0" };
          return (await client.issueRealtimeTicketV1(claims, bearer)).ticket;
        },
      });
      // The scope is verified again after connecting, because the login can change while the
      // connection is being made. On failure the socket must be closed here: it is not in the map
      // yet, so nothing else could reach it.
      try {
        await stream.connect();
        await verify();
      } catch (failure) {
        stream.close();
        throw failure;
      }
      const streamId = randomUUID();
      // Registered only after both steps succeed, so the map does not hold half-opened streams.
      streams.set(streamId, { workspaceId, actorId, client: stream });
      return { streamId };
    },

    async transcribeSpeechStream(workspaceId: string, streamId: string, input: SpeechChunk) {
      const { actorId } = await memberScope(workspaceId);
      const stream = streams.get(streamId);
      // Unknown id, wrong workspace and wrong actor give the same error. A missing stream already
      // fails the first comparison, which is why actorId can be read without a further check.
      if (stream?.workspaceId !== workspaceId || stream.actorId !== actorId)
        throw new Error("DESKTOP_SPEECH_STREAM_NOT_FOUND");
      // Parsed outside the try block, so an invalid chunk leaves the stream registered even if it
      // was marked final.
      const chunk = parse(speechStreamChunk, input, STREAM_INPUT_INVALID);
      try {
        return await stream.client.transcribe(chunk);
      } finally {
        // A final chunk ends the entry whether transcription succeeds or fails. After a failed
        // earlier chunk the entry stays, so the caller can go on or close it.
        if (chunk.final) streams.delete(streamId);
      }
    },

    closeSpeechStream,

    /** A stream is authenticated as whoever opened it, so it must not outlive their login. */
    closeForeignSpeechStreams(state: DesktopAuthState): void {
      // Deleting the current entry while looping over a Map is well defined and skips none of the
      // others.
      for (const [streamId, { workspaceId, actorId }] of streams) {
        // All three must hold, so switching workspace closes a stream even when the same user
        // stays logged in.
        const isCurrent =
          state.authenticated && state.actorId === actorId && state.currentWorkspaceId === workspaceId;
        if (!isCurrent) closeSpeechStream(workspaceId, streamId);
      }
    },
  };
}
