/*
 * Runs meeting capture commands against at most one held recording, bound to the account and
 * workspace that began it. After parsing, sound goes straight to an active recording once the
 * login is verified, and with a journal so do pause, resume and finish. Other commands first
 * obtain access to the workspace, which may release the recording, and then report the status,
 * begin or end a recording, or steer the one held. The direct way and the stop compare the slot
 * again after waiting, since it may have been released meanwhile.
 */
import { createHash, randomUUID } from "node:crypto";
import { MEETING_LIVE_PATH } from "@corvane/client-sdk/controlPlane/operations/meetings.ts";
import { createRetryKeys } from "@corvane/client-sdk/controlPlane/retryKeys.ts";
import {
  meetingCaptureRecordSchema,
  type MeetingCapabilities,
  type MeetingCaptureRecord,
} from "@corvane/client-sdk/meetings/records.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isString, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAuthState } from "../../shared/identity/authState.ts";
import type { MeetingCaptureCommand, MeetingCaptureResults } from "../../shared/meetings/capture.ts";
import { DesktopMeetingCapture } from "./capture.ts";
import { parseCaptureCommand, requireLocale } from "./captureCommands.ts";
import { localLogin, type LocalLogin } from "../identity/localScope.ts";
import type { CaptureJournal } from "./journalPort.ts";
import type { MeetingApi } from "./meetingApi.ts";
import {
  accessDenied,
  accessKey,
  authorizeMeetings,
  isAccessDenied,
  localMeetingAccess,
  type AuthorizedAccess,
  type MeetingAccess,
  type MeetingIdentity,
} from "./scope.ts";
import type { SlowAcknowledgement } from "./uploadQueue.ts";

const conflict = () => new Error("MEETING_STATE_CONFLICT");

interface Slot {
  /** Names the account and workspace that started it. */
  readonly scope: string;
  readonly workspaceId: string;
  readonly actorId: string;
  /**
   * Verified before each command that takes the direct way.
   */
  readonly login: LocalLogin;
  /**
   * Decides whether pause, resume and finish may take the direct way.
   */
  readonly hasJournal: boolean;
  readonly capture: DesktopMeetingCapture;
}

export interface CaptureSlotOptions {
  readonly api: MeetingApi;
  readonly identity: MeetingIdentity;
  /** Of the directory with this name. Without it, what can't be sent at once is lost. */
  readonly openJournal?: ((name: string) => CaptureJournal) | undefined;
  readonly createSocket: (url: string) => Promise<WebSocket>;
  readonly reportSlow: (event: SlowAcknowledgement) => void;
}

type Results = MeetingCaptureResults[keyof MeetingCaptureResults];
type StartCommand = Extract<MeetingCaptureCommand, { action: "start" | "finishSaved" }>;

/** Names the journal of a member's recordings in one workspace. */
export const captureName = (apiUrl: string, access: Pick<MeetingAccess, "base" | "actorId">): string =>
  createHash("sha256")
    .update(`${apiUrl}:${accessKey(access)}`)
    .digest("hex");

/** Holds the one live recording of this computer, for the account that started it. */
export class MeetingCaptureSlot {
  readonly #options: CaptureSlotOptions;
  /**
   * Kept outside the single capture, so that a request repeated from a new capture meets the same
   * store of keys.
   */
  readonly #createOnce = createRetryKeys();
  #slot: Slot | undefined;
  /**
   * True while #begin is at work. #slot is filled only at the end of a start, so this covers the
   * time before.
   */
  #starting = false;

  constructor(options: CaptureSlotOptions) {
    this.#options = options;
  }

  get isActive(): boolean {
    return this.#slot?.capture.active === true;
  }

  async run(workspaceId: string, input: unknown): Promise<Results> {
    const command = parseCaptureCommand(input);
    const direct = await this.#runDirectly(workspaceId, command);
    // The result comes wrapped because undefined is also a valid answer. Undefined without the
    // wrapper means that the command has to go the way below.
    if (direct) return direct.result;

    // Comes before the authorization, so that the mark is already in the journal if that fails.
    if (command.action === "finishSaved") await this.#noteFinish(workspaceId, command.meetingId);
    const { identity } = this.#options;
    if (command.action === "status")
      return this.#status(this.#journalOf(await this.#orRelease(localMeetingAccess(identity, workspaceId))));
    const access = await this.#orRelease(authorizeMeetings(identity, workspaceId));
    const journal = this.#journalOf(access);
    if (command.action === "start" || command.action === "finishSaved")
      return this.#begin(command, access, journal);

    // Read only now, as #journalOf may just have released it. Without a slot the scopes differ
    // too, so the command is denied.
    const slot = this.#slot;
    if (slot?.scope !== accessKey(access)) throw accessDenied();
    const { capture } = slot;
    if (command.action === "audio") return capture.audio(command.audio);
    if (command.action === "pause") return capture.setPaused(true);
    if (command.action === "resume") return capture.setPaused(false, command.epoch);
    // With a journal a finish is marked and answered with the meeting's id. Without one the
    // capture is stopped below.
    if (command.action === "finish" && journal) return finishLater(capture);
    // Only recover, interrupt and a finish without a journal get here. Recover keeps the slot; the
    // other two empty it through #stop.
    await (command.action === "recover" ? capture.recover() : this.#stop(slot, command.action === "finish"));
    return undefined;
  }

  /** Gives the recording up here. What is saved of it can be continued. */
  release(): void {
    this.#slot?.capture.dispose();
    this.#slot = undefined;
  }

  releaseOf(workspaceId: string): void {
    if (this.#slot?.workspaceId === workspaceId) this.release();
  }

  /** Nobody else gets anything of a recording, and nobody who has signed out goes on with one. */
  reconcile(state: DesktopAuthState): void {
    // Without a slot there is no actor, and nothing happens. Being signed in as another account
    // releases just as signing out does.
    const { actorId } = this.#slot ?? {};
    if (actorId !== undefined && !(state.authenticated && state.actorId === actorId)) this.release();
  }

  /**
   * Sound comes twice a second, so it makes no request of its own: the server checks each upload itself. With a
   * journal, a recording can also be paused and ended without a connection.
   */
  async #runDirectly(
    workspaceId: string,
    command: MeetingCaptureCommand,
  ): Promise<{ readonly result: Results } | undefined> {
    // Kept across the wait below, to tell afterwards whether the slot is still the same.
    const slot = this.#slot;
    if (slot?.workspaceId !== workspaceId || !slot.capture.active) return undefined;
    const { action } = command;
    const isLocal = slot.hasJournal && ["pause", "resume", "finish"].includes(action);
    if (action !== "audio" && !isLocal) return undefined;
    try {
      await slot.login.verify();
    } catch (failure) {
      // During the wait another recording may have taken the slot, and a failed check of the old
      // login must not end that one.
      if (this.#slot === slot) this.release();
      throw failure;
    }
    // The login holds, but the recording was given up during the check, so nothing more may reach
    // its capture.
    if (this.#slot !== slot) throw accessDenied();
    if (action === "audio") return { result: await slot.capture.audio(command.audio) };
    // Both take the same way, so that neither overtakes.
    if (action === "pause") return { result: await slot.capture.setPaused(true) };
    if (action === "resume") return { result: await slot.capture.setPaused(false, command.epoch) };
    return { result: await finishLater(slot.capture) };
  }

  /** A saved recording is over from now on, however long the server takes to hear of it. */
  async #noteFinish(workspaceId: string, meetingId: string | undefined): Promise<void> {
    const { api, identity, openJournal } = this.#options;
    const access = await localMeetingAccess(identity, workspaceId);
    const journal = openJournal?.(captureName(api.url, access));
    const id = (await journal?.checkpoint())?.id;
    // While a start is under way, or a slot of this account and workspace is held, the checkpoint
    // may belong to a recording still going on, which must not be marked here.
    const isRecording = this.#starting || this.#slot?.scope === accessKey(access);
    // A command without an id means whatever is saved, as the id is then compared with itself.
    // With "A" saved and "B" asked for, nothing is marked.
    if (id !== undefined && id === (meetingId ?? id) && !isRecording) await journal?.markFinishing(id);
  }

  /** Whoever may no longer use the workspace has no recording in it. */
  async #orRelease<Access>(access: Promise<Access>): Promise<Access> {
    try {
      return await access;
    } catch (failure) {
      // Only a denial releases. Any other failure is passed on and leaves the recording as it is.
      if (isAccessDenied(failure)) this.release();
      throw failure;
    }
  }

  /** A recording of somebody else, or one that has broken off, makes room. */
  #journalOf(access: MeetingAccess): CaptureJournal | undefined {
    const slot = this.#slot;
    if (slot && (slot.scope !== accessKey(access) || !slot.capture.active)) this.release();
    return this.#options.openJournal?.(captureName(this.#options.api.url, access));
  }

  /**
   * A recording marked as finishing is reported as syncing, even while a slot is held. A saved one
   * gives its bare id if no recording is held or starting. Otherwise the answer is undefined.
   */
  async #status(journal: CaptureJournal | undefined): Promise<MeetingCaptureResults["status"]> {
    const id = (await journal?.checkpoint())?.id;
    if (id !== undefined && (await journal?.finishing(id))) return { syncingMeetingId: id };
    return this.#slot || this.#starting ? undefined : id;
  }

  async #begin(
    command: StartCommand,
    access: AuthorizedAccess,
    journal: CaptureJournal | undefined,
  ): Promise<MeetingCaptureResults["start"] | undefined> {
    if (this.#starting) throw conflict();
    // Taken before the first wait, so that a second press doesn't start a second recording.
    this.#starting = true;
    try {
      const id = (await journal?.checkpoint())?.id;
      const pendingFinish = id !== undefined && (await journal?.finishing(id)) ? id : undefined;
      // A start needs an empty slot and no finish pending. A saved recording that isn't marked as
      // finishing doesn't stand in its way.
      if (command.action === "start" && (this.#slot || pendingFinish !== undefined)) throw conflict();
      const slot = this.#slot;
      // Awaited here so that #starting stays true until the start is over; returning the bare
      // promise would run the finally block at once.
      if (!slot) return await this.#start(command, access, journal);
      // With a slot held, only finishSaved gets this far. It must name the very meeting that is
      // marked as finishing; unlike in #noteFinish, leaving the id out is a conflict.
      if (pendingFinish === undefined || command.meetingId !== pendingFinish) throw conflict();
      await this.#stop(slot, true);
      return undefined;
    } finally {
      // Also after a failure, or each later start would end in a conflict.
      this.#starting = false;
    }
  }

  /**
   * Creates a capture and either finishes the saved recording with it, which leaves the slot
   * empty, or starts a session and fills the slot. Until the slot is filled nothing else holds the
   * capture, so a failure has to dispose of it here.
   */
  async #start(
    command: StartCommand,
    access: AuthorizedAccess,
    journal: CaptureJournal | undefined,
  ): Promise<MeetingCaptureResults["start"] | undefined> {
    const { api, identity } = this.#options;
    if (command.action === "start") requireLocale(command.locale);
    // The journal's key is the one that entitles this computer to continue what it saved. Without
    // a journal a random key does for this one capture.
    const captureKey = (await journal?.ownerKey()) ?? randomUUID();
    const capabilities = (await api.request(access.workspaceId, {
      action: "capabilities",
    })) as MeetingCapabilities;
    // Doesn't hold back finishSaved, so that a saved recording can still be brought to its end.
    if (command.action === "start" && !capabilities.available) throw new Error("MEETING_UNAVAILABLE");
    const capture = this.#createCapture(access, captureKey, capabilities, journal);
    try {
      if (command.action === "finishSaved") {
        await capture.finishSaved(command.meetingId);
        return undefined;
      }
      const login = await localLogin(identity, accessDenied);
      // The login is read after the access was granted, and may belong to another account by now.
      if (login.actorId !== access.actorId) throw accessDenied();
      const session = await capture.start(command);
      // Comes before the slot is filled: if it throws, the capture is disposed of and no slot is
      // left behind.
      await access.renew();
      this.#slot = {
        scope: accessKey(access),
        workspaceId: access.workspaceId,
        actorId: access.actorId,
        login,
        hasJournal: journal !== undefined,
        capture,
      };
      return { session, capabilities, localBuffer: journal !== undefined };
    } catch (failure) {
      capture.dispose();
      throw failure;
    }
  }

  #createCapture(
    access: AuthorizedAccess,
    captureKey: string,
    { queueBytes }: MeetingCapabilities,
    journal: CaptureJournal | undefined,
  ): DesktopMeetingCapture {
    const { api, createSocket, reportSlow } = this.#options;
    // Renews the access for each request instead of reusing the one from the start. With a body it
    // is a POST that carries the capture key; without one it is a GET that doesn't.
    const send = async (path: string, body?: object, idempotencyKey?: string): Promise<unknown> => {
      return api.send(await access.renew(), {
        method: body ? "POST" : "GET",
        path,
        ...(body && { body: JSON.stringify({ ...body, captureKey }) }),
        ...(idempotencyKey !== undefined && { idempotencyKey }),
      });
    };
    const record = async (answer: Promise<unknown>): Promise<MeetingCaptureRecord> =>
      parse(meetingCaptureRecordSchema, await answer, "MEETING_RESPONSE_INVALID");
    const endpoint = new URL(MEETING_LIVE_PATH, api.url);
    // The socket is encrypted exactly when the API is: https gives wss, anything else ws.
    endpoint.protocol = endpoint.protocol === "https:" ? "wss:" : "ws:";
    return new DesktopMeetingCapture({
      // For the empty path the caller's key is ignored, and one is taken from the shared store by
      // access and body. Other paths send the caller's key.
      request: (path, body, key) =>
        path === ""
          ? this.#createOnce(JSON.stringify([accessKey(access), body]), (ownKey) =>
              record(send(path, body, ownKey)),
            )
          : record(send(path, body, key)),
      async issueTicket(path, body) {
        const ticket = valueAt(await send(path, body), "ticket");
        if (!isString(ticket)) throw new Error("MEETING_RESPONSE_INVALID");
        return ticket;
      },
      read: (meetingId) => record(send(`/${encodeURIComponent(meetingId)}`)),
      endpoint: endpoint.href,
      createSocket,
      workspaceId: access.workspaceId,
      journal,
      queueBytes,
      reportSlow,
    });
  }

  async #stop(slot: Slot, finish: boolean): Promise<void> {
    try {
      await slot.capture.stop(finish);
    } finally {
      // Emptied even when the stop fails, but left alone if it no longer holds this recording.
      if (this.#slot === slot) this.#slot = undefined;
    }
  }
}

/**
 * Without an id the answer is undefined, so a page never gets a syncing answer that names no
 * meeting.
 */
async function finishLater(capture: DesktopMeetingCapture): Promise<MeetingCaptureResults["finish"]> {
  const syncingMeetingId = await capture.markFinishing();
  return syncingMeetingId === undefined ? undefined : { syncingMeetingId };
}
