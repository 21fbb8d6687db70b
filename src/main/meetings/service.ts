/*
 * Carries meeting commands, recording, sound, downloads and document previews between the desktop
 * host and the meetings API. Commands and the capture slot share one API object, while the sound
 * is fetched here directly with a freshly authorized token. The two downloads build on the other
 * methods: one calls the sound handler with a request it makes itself, the other sends an ordinary
 * export command, and both hand their results to the save callback. Sound and previews take a
 * check from holdAccess and repeat it after waiting, so that nothing is delivered once another
 * account has taken over.
 */
import {
  resolveOfficePreviewUrl,
  verifyOfficePreviewResponse,
} from "@corvane/client-sdk/documents/officeUrls.ts";
import { sanitizeAttachmentName } from "@corvane/client-sdk/files/attachmentNames.ts";
import {
  isOfficePreview,
  parseFilePreviewGrant,
  readDocumentPreview,
  type DocumentPreview,
} from "@corvane/client-sdk/files/previewGrant.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { meetingBase } from "@corvane/client-sdk/meetings/commands.ts";
import type { MeetingArtifact } from "@corvane/client-sdk/meetings/records.ts";
import {
  meetingAudioPath,
  meetingAudioResponse,
  meetingExportBlob,
} from "@corvane/client-sdk/meetings/responses.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { meetingsRequests } from "../../shared/meetings/requests.ts";
import { DesktopDocumentOfficeFrames } from "../documents/officeFrames.ts";
import { captureName, MeetingCaptureSlot, type CaptureSlotOptions } from "./captureSlot.ts";
import { createMeetingApi } from "./meetingApi.ts";
import { authorizeMeetings, holdAccess, type MeetingIdentity } from "./scope.ts";

export interface MeetingsOptions extends Omit<CaptureSlotOptions, "api"> {
  readonly apiUrl: string;
  readonly identity: MeetingIdentity;
  readonly fetchImpl: typeof fetch;
  /** Asks the user for a place; false when none is chosen, or when the window that asked has gone. */
  readonly save?: ((filename: string, content: Response) => Promise<boolean>) | undefined;
}

/**
 * An empty answer that must not be stored, so a refusal is not replayed from a cache once access
 * is back.
 */
const refuse = (status: number) => new Response(null, { status, headers: { "Cache-Control": "no-store" } });

/** The host's single door to the meetings API. No page gets a token, or a whole recording. */
export class DesktopMeetingsService implements GroupService<typeof meetingsRequests> {
  readonly #options: MeetingsOptions;
  readonly #api: ReturnType<typeof createMeetingApi>;
  readonly #capture: MeetingCaptureSlot;
  /**
   * Filled by #preview and asked by isOfficeFrameUrl, so a frame address depends on a preview
   * having been read during the life of this service.
   */
  readonly #officeFrames = new DesktopDocumentOfficeFrames();

  constructor(options: MeetingsOptions) {
    this.#options = options;
    this.#api = createMeetingApi(options.apiUrl, options.identity, options.fetchImpl);
    // The api comes after the spread, and the slot thereby works with the same object as request.
    this.#capture = new MeetingCaptureSlot({ ...options, api: this.#api });
  }

  isOfficeFrameUrl(url: string): boolean {
    return this.#officeFrames.allows(url);
  }

  /**
   * The answer to a "preview" command is a grant, which is exchanged here for the document itself.
   * Other answers pass unchanged.
   */
  async request(workspaceId: string, command: unknown, signal?: AbortSignal): Promise<unknown> {
    const answer = await this.#api.request(workspaceId, command, signal);
    return valueAt(command, "action") === "preview" ? this.#preview(workspaceId, answer) : answer;
  }

  capture(workspaceId: string, command: unknown): Promise<unknown> {
    return this.#capture.run(workspaceId, command);
  }

  get isCapturing(): boolean {
    return this.#capture.isActive;
  }

  releaseCapture(): void {
    this.#capture.release();
  }

  /** For a deleted owner: gives their recording up, and returns the name of its journal. */
  forgetCapture({ tenantId, workspaceId, actorId }: WorkbenchOwnerScope): string {
    // The journal's name is built from the ids given, without authorizing anyone, so it can still
    // be had when the owner can no longer log in.
    this.#capture.releaseOf(workspaceId);
    return captureName(this.#api.url, { base: meetingBase(tenantId, workspaceId), actorId });
  }

  reconcile(...state: Parameters<MeetingCaptureSlot["reconcile"]>): void {
    this.#capture.reconcile(...state);
  }

  /** Serves `cvn-file://meeting-audio/…`. A switch of account ends the sound midway. */
  async audio(request: Request): Promise<Response> {
    const url = new URL(request.url);
    // The path is split before it is decoded, so an escaped slash stays inside its part. "/w/a/m"
    // gives workspace "w", actor "a" and meeting "m"; a missing or a fourth part is answered with
    // 400.
    const [workspaceId, actorId, meetingId, ...rest] = url.pathname
      .split("/")
      .filter(Boolean)
      .map(decodeURIComponent);
    const isValid = request.method === "GET" && url.hostname === "meeting-audio" && url.search === "";
    if (!isValid || !workspaceId || !actorId || !meetingId || rest.length > 0)
      return new Response(null, { status: 400 });
    try {
      const range = request.headers.get("Range");
      const path = meetingAudioPath(meetingId, range);
      const access = await authorizeMeetings(this.#options.identity, workspaceId);
      // The address names the actor it was made for. Another member of the same workspace is
      // refused, even with good access of their own.
      if (access.actorId !== actorId) return refuse(403);
      // Taken before the fetch, so that a switch of account during the request is noticed by the
      // check that follows it.
      const verify = await holdAccess(this.#options.identity, access);
      // A redirect fails the fetch instead of being followed with the token's request. The Range
      // header is passed on only when the player sent one.
      const response = await this.#options.fetchImpl(`${this.#api.url}${access.base}${path}`, {
        headers: { Authorization: `Bearer ${access.token}`, ...(range !== null && { Range: range }) },
        redirect: "error",
        cache: "no-store",
        signal: request.signal,
      });
      // Checked before status or headers go out; after that, guarded repeats the check for each
      // piece of the body.
      await verify();
      const { body, status, headers } = meetingAudioResponse(response);
      return new Response(body?.pipeThrough(guarded(verify)) ?? null, { status, headers });
    } catch {
      // A failed fetch also ends here as 403. Once the response has been returned, a failure
      // breaks off the stream instead.
      return refuse(403);
    }
  }

  async downloadAudio(workspaceId: string, actorId: string, id: string, filename: string): Promise<boolean> {
    const { identity, save } = this.#options;
    // The path is not used here. If building it throws, the caller gets that error, which audio
    // would have turned into a 403.
    meetingAudioPath(id);
    const access = await authorizeMeetings(identity, workspaceId);
    if (access.actorId !== actorId) throw new Error("MEETING_ACCESS_DENIED");
    if (!save) throw new Error("MEETING_DOWNLOAD_UNAVAILABLE");
    const path = [workspaceId, actorId, id].map(encodeURIComponent).join("/");
    const sound = await this.audio(new Request(`cvn-file://meeting-audio/${path}`));
    // The request has no Range, so a whole recording is expected; a partial answer (206) must not
    // be saved as if it were complete.
    if (sound.status !== 200 || !sound.body) throw new Error("MEETING_AUDIO_UNAVAILABLE");
    try {
      // An ending already in the title is cut first: "Call.WAV" is saved as "Call.wav" and not as
      // "Call.WAV.wav".
      return await save(`${titleAsFileName(filename).replace(/\.wav$/i, "")}.wav`, sound);
    } finally {
      // When save returns or throws without having read the sound, the body is cancelled, as the
      // transfer would otherwise stay open.
      if (!sound.bodyUsed) await sound.body.cancel().catch(() => undefined);
    }
  }

  async downloadExport(
    workspaceId: string,
    id: string,
    resultVersion: number,
    kind: string,
  ): Promise<boolean> {
    const { save } = this.#options;
    // Tested first, so that no export is requested when there is no way to save it.
    if (!save) throw new Error("MEETING_DOWNLOAD_UNAVAILABLE");
    const answer = await this.request(workspaceId, { action: "export", id, resultVersion, kind });
    const files = valueAt(answer, "files") as MeetingArtifact["files"] | undefined;
    if (!Array.isArray(files) || files.length === 0) throw new Error("MEETING_RESPONSE_INVALID");
    // Files are saved one after another. The first one declined ends the download with false, and
    // those saved before it stay where they are.
    for (const file of files as MeetingArtifact["files"]) {
      if (!(await save(titleAsFileName(file.name), new Response(meetingExportBlob(file))))) return false;
    }
    return true;
  }

  async #preview(workspaceId: string, answer: unknown): Promise<DocumentPreview> {
    const { apiUrl, fetchImpl, identity } = this.#options;
    const response = parseFilePreviewGrant(answer);
    if (response.status !== "ready") throw new Error("MEETING_PREVIEW_UNAVAILABLE");
    // The check is taken before the document is read, so it covers the waits that follow.
    const verify = await holdAccess(identity, await authorizeMeetings(identity, workspaceId));
    const preview = await readDocumentPreview(apiUrl, response.grant, fetchImpl);
    if (isOfficePreview(preview)) {
      const url = isString(preview.content) ? resolveOfficePreviewUrl(preview.content) : undefined;
      if (!url) throw new Error("MEETING_RESPONSE_INVALID");
      const metadata = await verifyOfficePreviewResponse(url, fetchImpl);
      // The address must not be remembered for a login that has been replaced while the office
      // response was being verified.
      await verify();
      this.#officeFrames.remember(url, metadata);
    }
    await verify();
    return preview;
  }
}

/** What stands before a slash belongs to a title, and is no folder. */
const titleAsFileName = (title: string) => sanitizeAttachmentName(title.replace(/[\\/]/g, "_"));

/** Passes each piece on only while the access holds. */
const guarded = (verify: () => Promise<void>) =>
  new TransformStream<Uint8Array, Uint8Array>({
    async transform(piece, controller) {
      // A failed check rejects the transform, which errors the stream: this piece is dropped and
      // the reader gets no more.
      await verify();
      controller.enqueue(piece);
    },
  });
