/*
 * Carries one recording from base64 chunks to the server and keeps its control state in step with
 * the server's. Starting creates a meeting or restores the one in the journal, then connects and
 * opens the live socket. A chunk gets its number and sample position, goes to the journal and the
 * upload queue, and is sent by a single running upload; without a journal it goes straight over
 * the socket. Pause, resume, connect and finish are separate requests tied to the record's epoch,
 * and with a journal they are noted on disk before they are sent. Stopping sends what is left
 * before it tells the server the last number, and the instance can't be used again afterwards.
 */
import { createHash, randomUUID } from "node:crypto";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { MAX_CHUNK_BYTES, MEETING_LIVE_PROTOCOL } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import type { MeetingCaptureRecord, MeetingStopRequest } from "@corvane/client-sdk/meetings/records.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import type { MeetingCaptureCommand, MeetingCaptureSession } from "../../shared/meetings/capture.ts";
import type { CaptureControl, CaptureJournal, MeetingCaptureCheckpoint } from "./journalPort.ts";
import { isReconnectable, MeetingLiveStream } from "./liveStream.ts";
import { fillGaps } from "./silence.ts";
import { MeetingUploadQueue, type SlowAcknowledgement } from "./uploadQueue.ts";

/**
 * Turns byte counts into sample positions: 3200 bytes are 1600 samples. A chunk with an odd length
 * would cut a sample in half and is refused.
 */
const SAMPLE_BYTES = 2;

const conflict = () => new Error("MEETING_STATE_CONFLICT");

type CaptureStart = Extract<MeetingCaptureCommand, { action: "start" }>;

export interface CaptureRequest {
  /** To a path below the meetings' base path: a POST with a body, else a GET. */
  (path: string, body?: object, idempotencyKey?: string): Promise<MeetingCaptureRecord>;
}

export interface CaptureOptions {
  readonly request: CaptureRequest;
  readonly issueTicket: (path: string, body: object) => Promise<string>;
  readonly read: (meetingId: string) => Promise<MeetingCaptureRecord>;
  /** Of the live WebSocket. */
  readonly endpoint: string;
  readonly createSocket: (url: string) => Promise<WebSocket>;
  readonly workspaceId: string;
  /** Without one, sound that can't be sent is lost, and a lost connection ends the capture. */
  readonly journal?: CaptureJournal | undefined;
  /** From how many unsent bytes on the recording counts as delayed. */
  readonly queueBytes?: number;
  readonly reportSlow: (event: SlowAcknowledgement) => void;
}

/**
 * What audio answers when there is a journal. Without one it returns only the requested stop.
 */
export interface CapturedAudio {
  readonly requestedStop: MeetingStopRequest | undefined;
  readonly delayed: boolean;
}

/**
 * Buffer.from skips characters that aren't base64 instead of failing, so the text is tested first.
 * Text that fails becomes an empty buffer and ends in the same error as a wrong length.
 */
function decodeAudio(audio: string): Buffer {
  const bytes = /^[A-Za-z0-9+/]+={0,2}$/.test(audio) ? Buffer.from(audio, "base64") : Buffer.alloc(0);
  if (bytes.length === 0 || bytes.length > MAX_CHUNK_BYTES || bytes.length % SAMPLE_BYTES !== 0)
    throw new Error("MEETING_AUDIO_INVALID");
  return bytes;
}

/**
 * A stopping meeting is over only when its last chunk has been committed. With stopSeq 41 and
 * lastCommittedSeq 39 it still waits for sound.
 */
const isFinished = ({ captureState, stopSeq, lastCommittedSeq }: MeetingCaptureRecord) =>
  captureState === "STOPPED" || (captureState === "STOPPING" && stopSeq === lastCommittedSeq);

const isStopping = ({ captureState }: MeetingCaptureRecord) =>
  captureState === "STOPPING" || captureState === "STOPPED";

/**
 * One live recording, from the page's microphone to the server. Numbers, ticket and connection stay here, so a
 * page can take over no other meeting. With a journal, each chunk is on disk before it is accepted.
 */
export class DesktopMeetingCapture {
  readonly #options: CaptureOptions;
  readonly #journal: CaptureJournal | undefined;
  readonly #stream: MeetingLiveStream;
  readonly #queue: MeetingUploadQueue | undefined;
  /**
   * Runs its tasks one after another. An empty task serves as a barrier: once it is done, the
   * chunks accepted before it have been dealt with.
   */
  readonly #save = createSerialQueue();
  #current: MeetingCaptureRecord | undefined;
  /**
   * The number for the next chunk, so the last one given out is #seq - 1. #samples is likewise the
   * position where the next chunk starts.
   */
  #seq = 0;
  #samples = 0;
  #paused = false;
  /**
   * The pause or resume under way. A newer one may replace it, so its code compares promises to
   * find out whether it still counts.
   */
  #transition: Promise<unknown> | undefined;
  /** The pause that the server is being told of. The recording may already go on meanwhile. */
  #telling: Promise<unknown> | undefined;
  #pumping: Promise<void> | undefined;
  #finishing: Promise<string | undefined> | undefined;
  /**
   * True from just before a control is sent until its answer is stored. A failed request leaves it
   * true, and #confirmControl then asks again.
   */
  #controlUnconfirmed = false;
  #requestedStop: MeetingStopRequest | undefined;
  #stopped = false;

  constructor(options: CaptureOptions) {
    const { endpoint, createSocket, journal, reportSlow } = options;
    this.#options = options;
    this.#journal = journal;
    this.#stream = new MeetingLiveStream({
      endpoint,
      createSocket,
      isBuffered: journal !== undefined,
      onStopRequest: (stop) => this.#receiveStop(stop),
    });
    this.#queue = journal && new MeetingUploadQueue(journal, this.#stream, reportSlow);
  }

  get active(): boolean {
    // With a journal a lost connection doesn't end the recording, since sound is still saved and
    // sent later.
    return !this.#stopped && (this.#journal !== undefined || this.#stream.failure === undefined);
  }

  async start({ locale, meetingId, startedAt }: CaptureStart): Promise<MeetingCaptureSession> {
    const checkpoint = await this.#journal?.checkpoint();
    if (checkpoint) {
      if (meetingId !== undefined && meetingId !== checkpoint.id) throw conflict();
      // Without a result the saved meeting is over or unknown to the server. A new one is then
      // created, unless the caller asked for that very meeting.
      const restored = await this.#restore(checkpoint, false);
      if (restored) return restored;
    }
    // Only the journal can name a meeting to continue.
    if (meetingId !== undefined) throw checkpoint ? conflict() : new Error("MEETING_ACCESS_DENIED");
    const body = { mode: "LIVE", locale, ...(startedAt !== undefined && { startedAt }) };
    await this.#update(await this.#options.request("", body, randomUUID()));
    await this.#reconnect(this.#required(), true);
    // Read again, because connecting has replaced the record. If lastCommittedSeq is 7, the next
    // chunk gets number 8.
    const { lastCommittedSeq, samples } = this.#required();
    this.#seq = lastCommittedSeq + 1;
    this.#samples = samples;
    return this.#session();
  }

  async finishSaved(meetingId?: string): Promise<void> {
    const checkpoint = await this.#journal?.checkpoint();
    if (!checkpoint) {
      if (meetingId !== undefined) throw new Error("MEETING_ACCESS_DENIED");
      return;
    }
    if (meetingId !== undefined && meetingId !== checkpoint.id) throw conflict();
    // Restoring uploads the saved sound, and stop then finishes the meeting and clears the
    // journal. If nothing was restored, there is nothing left to finish.
    if (await this.#restore(checkpoint, true)) await this.stop(true);
  }

  /** From now on no sound is accepted, and the next start only finishes this meeting. */
  markFinishing(): Promise<string | undefined> {
    // Repeated calls share one promise, and while it is set audio refuses sound. A failed write
    // removes it, so that sound is accepted again and the mark can be retried.
    this.#finishing ??= this.#save(async () => {
      const id = this.#current?.id;
      if (!this.#journal || id === undefined) return undefined;
      await this.#journal.markFinishing(id);
      return id;
    }).catch((failure: unknown) => {
      this.#finishing = undefined;
      throw new Error("MEETING_AUDIO_SAVE_FAILED", { cause: failure });
    });
    return this.#finishing;
  }

  async audio(audio: string): Promise<CapturedAudio | MeetingStopRequest | undefined> {
    if (this.#paused || this.#transition || this.#stopped || this.#finishing || !this.#current)
      throw conflict();
    const bytes = decodeAudio(audio);
    const meetingId = this.#current.id;
    const queue = this.#queue;
    // Numbers are taken inside the queue, so two calls at once can't get the same one. They
    // advance only after the chunk has been saved or acknowledged: chunk 5 at sample 8000 with
    // 3200 bytes makes the next one 6 at 9600, while a failure leaves 5 to be used again.
    await this.#save(async () => {
      const chunk = {
        seq: this.#seq,
        sampleStart: this.#samples,
        bytes: bytes.length,
        audio,
        sha256: createHash("sha256").update(bytes).digest("hex"),
      };
      if (this.#journal && queue) {
        await this.#journal.append(meetingId, chunk).catch((failure: unknown) => {
          throw new Error("MEETING_AUDIO_SAVE_FAILED", { cause: failure });
        });
        queue.add(chunk);
      } else {
        await this.#stream.send("audio_chunk", "ack", chunk, chunk.seq);
      }
      this.#seq += 1;
      this.#samples += bytes.length / SAMPLE_BYTES;
    });
    if (!queue) return this.#requestedStop;
    const { failure } = this.#stream;
    // Not awaited, so a slow server doesn't hold up the microphone. #upload keeps its failure on
    // the stream, which is why the rejection can be dropped here. After a lost connection only the
    // first chunk in an empty queue tries to reconnect, not each one that piles up behind it.
    if (!failure || (isReconnectable(failure) && queue.length === 1)) this.#pump(true).catch(() => undefined);
    const delayed = failure !== undefined || queue.bytes >= (this.#options.queueBytes ?? 0);
    return { requestedStop: this.#requestedStop, delayed };
  }

  async setPaused(paused: boolean, epoch?: number): Promise<"ignored" | MeetingStopRequest | undefined> {
    const stream = this.#stream;
    // Without a journal nothing could send the outstanding chunks again, so the state can't change
    // until they are acknowledged.
    const isUnbufferedBusy = !this.#journal && (stream.outstanding > 0 || stream.failure !== undefined);
    // A server that doesn't answer a pause can't keep the recording from going on.
    const isTakingBack = !paused && this.#queue !== undefined && this.#transition !== undefined;
    if (!this.#current || (this.#transition && !isTakingBack) || isUnbufferedBusy) throw conflict();
    // Meant for an earlier state of the connection, so it must not change the present one.
    if (epoch !== undefined && epoch !== this.#current.epoch) return "ignored";
    // Paused here while the server still records means that it has to be told again, so this isn't
    // treated as a repeated call.
    const isRecordingThere = paused && this.#current.captureState === "RECORDING";
    if (paused === this.#paused && !isRecordingThere && !isTakingBack) return undefined;
    // The callback reads a constant that is assigned only when #changePaused returns its promise.
    // It must therefore not be called there before the first await.
    const transition: Promise<void> = this.#changePaused(paused, () => this.#transition === transition);
    this.#transition = transition;
    try {
      await transition;
    } finally {
      // A resume may have taken the place of this pause meanwhile, and its entry must stay.
      if (this.#transition === transition) this.#transition = undefined;
    }
    return isStopping(this.#required()) ? "finish" : this.#requestedStop;
  }

  /** Sends what is queued, over a new connection if need be. */
  async recover(): Promise<void> {
    const queue = this.#queue;
    // During a pause nothing is sent. #changePaused calls this before it sets #paused, so that the
    // sound before the pause still goes out.
    if (!queue || this.#paused) return;
    if (this.#pumping) return this.#pumping;
    const { failure } = this.#stream;
    // The next sound reconnects, and pausing or stopping needs no connection.
    if (failure && isReconnectable(failure) && queue.length === 0) return;
    await this.#pump(true);
  }

  /**
   * The order matters: a change under way has to settle and chunks have to be saved before the
   * last number is known, and the queue has to be empty before that number is announced. Whatever
   * fails, the capture is disposed of, and an uncleared journal lets a later start restore the
   * meeting.
   */
  async stop(finish: boolean): Promise<void> {
    try {
      await this.#transition?.catch(() => undefined);
      await this.#telling;
      await this.#save(() => undefined);
      if (!this.#current) return;
      if (this.#queue && this.#queue.length > 0) {
        await this.recover();
        if (this.#queue.length > 0) throw new Error("MEETING_STREAM_FAILED");
      }
      await this.#confirmControl();
      const record = this.#required();
      // Names the last chunk given out: if the next would be 42, the server is told 41.
      if (!isFinished(record)) await this.#control(finish ? "finish" : "interrupt", record, this.#seq - 1);
      // Only after the server has answered, since until then the journal may hold the only record
      // of the meeting here. An interrupted meeting keeps its journal so that it can be continued.
      if (finish) await this.#journal?.clear(record.id);
    } finally {
      this.dispose();
    }
  }

  dispose(): void {
    this.#stopped = true;
    this.#stream.close();
    this.#stream.fail(new Error("MEETING_STREAM_CLOSED"));
  }

  #required(): MeetingCaptureRecord {
    if (!this.#current) throw conflict();
    return this.#current;
  }

  #session(): MeetingCaptureSession {
    return { ...this.#required(), requestedStop: this.#requestedStop };
  }

  async #update(record: MeetingCaptureRecord): Promise<void> {
    // The journal may belong to the next capture by now.
    if (this.#stopped) throw conflict();
    this.#current = record;
    this.#requestedStop = record.requestedStop;
    // Saved without a pending control, because this record is the answer to it.
    await this.#journal?.save({ id: record.id, epoch: record.epoch });
  }

  /**
   * A finish outranks a pause and isn't replaced by one that comes later. Other values are
   * ignored.
   */
  #receiveStop(stop: unknown): void {
    if (stop === "finish" || (stop === "pause" && this.#requestedStop !== "finish"))
      this.#requestedStop = stop;
  }

  /** Noted before it is sent, so that a lost answer is asked for again with the same key. */
  async #control(
    action: CaptureControl,
    { id, epoch }: MeetingCaptureRecord,
    lastSeq: number,
  ): Promise<void> {
    const key = randomUUID();
    await this.#journal?.save({ id, epoch, pending: { action, lastSeq, key } });
    this.#controlUnconfirmed = true;
    await this.#update(await this.#options.request(`/${id}/${action}`, { epoch, lastSeq }, key));
    this.#controlUnconfirmed = false;
  }

  /** Where the meeting stands on the server, with whatever was asked of it last. */
  async #reconcile({ id, epoch, pending }: MeetingCaptureCheckpoint): Promise<MeetingCaptureRecord> {
    const record = await this.#options.read(id);
    if (record.id !== id) throw new Error("MEETING_PROTOCOL_INVALID");
    if (isFinished(record)) return record;
    // Connecting and resuming may raise the epoch by one, and the answer may have been lost. With
    // epoch 4 noted and such a control pending, 5 is accepted but 6 is not; with a pending pause,
    // 5 is a conflict too.
    const mayHaveMoved = pending?.action === "connect" || pending?.action === "resume";
    if (epoch !== undefined && record.epoch !== epoch && !(mayHaveMoved && record.epoch === epoch + 1))
      throw new Error("MEETING_EPOCH_CONFLICT");
    if (!pending) return record;
    const { action, lastSeq, key } = pending;
    // Sent with the noted epoch and key, not the server's present ones, so that it is recognisable
    // as the same request.
    const replayed = await this.#options.request(`/${id}/${action}`, { epoch, lastSeq }, key);
    await this.#update(replayed);
    this.#controlUnconfirmed = false;
    return replayed;
  }

  async #confirmControl(): Promise<void> {
    // Asks only when an answer is missing. Without a journal there is no note to repeat, and
    // nothing happens.
    const checkpoint = this.#controlUnconfirmed ? await this.#journal?.checkpoint() : undefined;
    if (checkpoint) this.#current = await this.#reconcile(checkpoint);
  }

  async #reconnect(record: MeetingCaptureRecord, resume: boolean): Promise<void> {
    if (this.#stopped) throw conflict();
    this.#stream.reset();
    await this.#control("connect", record, record.lastCommittedSeq);
    // The answer to the connect may bring a new epoch and a requested stop, so both are taken from
    // the current state and not from the record passed in.
    if (resume && record.captureState !== "STOPPING" && this.#requestedStop === undefined)
      await this.#control("resume", this.#required(), record.lastCommittedSeq);
    await this.#openSocket();
  }

  async #openSocket(): Promise<void> {
    const { id, epoch, eventSeq } = this.#required();
    if (this.#stopped) throw conflict();
    const ticket = await this.#options.issueTicket(`/${id}/live-ticket`, { epoch, lastSeq: -1 });
    // The capture can be disposed of while the ticket is on its way, and no socket may be opened
    // after that.
    if (this.#stopped) throw conflict();
    await this.#stream.open({
      protocol: MEETING_LIVE_PROTOCOL,
      ticket,
      workspaceId: this.#options.workspaceId,
      meetingId: id,
      epoch,
      after: eventSeq,
      ...(this.#journal && { audioUpload: true, controlViaRealtime: true }),
    });
  }

  /** Nothing when the saved meeting is over, or unknown to the server with no sound saved. */
  async #restore(
    checkpoint: MeetingCaptureCheckpoint,
    finishing: boolean,
  ): Promise<MeetingCaptureSession | undefined> {
    const [journal, queue] = [this.#journal, this.#queue];
    if (!journal || !queue) return undefined;
    const saved = await journal.chunks(checkpoint.id, true);
    const hasSound = saved.some(({ bytes }) => bytes > 0);
    let record: MeetingCaptureRecord;
    try {
      record = await this.#reconcile(checkpoint);
    } catch (failure) {
      if (!failureText(failure).includes("MEETING_NOT_FOUND")) throw failure;
      if (hasSound) {
        // Deleted elsewhere: it must not keep this computer from recording another one.
        await journal.setAside();
        throw failure;
      }
      await journal.clear(checkpoint.id);
      return undefined;
    }
    // It may have been finished elsewhere, without the sound that only this computer has. The server takes that
    // up, or refuses the connection.
    const hasMore = saved.some(({ seq, bytes }) => bytes > 0 && seq > record.lastCommittedSeq);
    // With lastCommittedSeq 9 and sound saved up to chunk 12, even a finished meeting is connected
    // again for 10 to 12.
    if (isFinished(record) && !hasMore) {
      await journal.clear(checkpoint.id);
      return undefined;
    }
    // A meeting that is ending takes no new sound, so it can only be finished.
    if (record.captureState === "STOPPING" && !finishing) throw conflict();
    const headers = fillGaps(saved, record);
    const last = headers.at(-1);
    queue.restore(headers);
    // Goes on after whichever is further, the server or the disk. With 9 committed and 12 saved
    // the next number is 13, and a last chunk at sample 19200 with 3200 bytes puts the next
    // position at 20800.
    this.#seq = Math.max(record.lastCommittedSeq + 1, last ? last.seq + 1 : 0);
    this.#samples = Math.max(record.samples, last ? last.sampleStart + last.bytes / SAMPLE_BYTES : 0);
    // With nothing to send, finishing needs only the record, and no socket is opened.
    if (finishing && headers.length === 0) this.#current = record;
    else await this.#reconnect(record, !finishing);
    // The connection was opened just now, so a failure is passed on without another attempt.
    await this.#pump(false);
    // The record was read before the saved sound was sent, so its sample count may be too low for
    // the page.
    return { ...this.#session(), samples: this.#samples };
  }

  /** Only one runs at a time; others join it. */
  #pump(recovery: boolean): Promise<void> {
    // A caller that joins gets the run as it was started, whatever it passed for recovery itself.
    this.#pumping ??= this.#upload(recovery).finally(() => (this.#pumping = undefined));
    return this.#pumping;
  }

  /**
   * Drains the queue, and after a reconnectable failure settles the state with the server,
   * connects anew and drains once more. A second failure isn't retried here.
   */
  async #upload(recovery: boolean): Promise<void> {
    const { id } = this.#required();
    const drain = () => this.#queue?.drain(id);
    // A connect must not overtake a pause that the server is still being told of.
    await this.#telling;
    try {
      try {
        if (this.#stream.failure) throw this.#stream.failure;
        await drain();
      } catch (failure) {
        if (!recovery || this.#stopped || !isReconnectable(failure)) throw failure;
        const checkpoint = await this.#journal?.checkpoint();
        // The journal may hold another meeting by now, whose state must not be applied to this
        // one.
        if (checkpoint?.id !== id) throw conflict();
        const record = await this.#reconcile(checkpoint);
        // A pause or a finish that has begun must not be undone by the reconnection.
        await this.#reconnect(record, !this.#paused && !this.#finishing);
        await drain();
      }
    } catch (failure) {
      // Kept on the stream, where active, audio and recover look for it.
      this.#stream.fail(failure);
      throw failure;
    }
  }

  async #changePaused(paused: boolean, isCurrent: () => boolean): Promise<void> {
    await this.#save(() => undefined);
    if (!paused && this.#queue) {
      // Whatever is said from here on is saved. The first of it connects again, as after a lost connection.
      this.#stream.fail(new Error("MEETING_STREAM_CLOSED"));
      // The server isn't told here. The next chunk finds the failed stream, and #reconnect then
      // sends the resume.
      this.#paused = false;
      return;
    }
    if (paused) await this.recover();
    await this.#telling;
    // While the queue was being sent, a resume may have taken over, and then the server needn't
    // hear of this pause.
    if (!isCurrent()) return;
    const told = this.#tell(paused ? "pause" : "resume", isCurrent);
    const telling = told
      .catch(() => undefined)
      .then(() => {
        if (this.#telling === telling) this.#telling = undefined;
      });
    // This promise never rejects, so others can wait for it without handling the error. The caller
    // learns of a failure from told.
    this.#telling = telling;
    await told;
    if (!isCurrent()) return;
    if (paused) {
      this.#stream.close();
    } else {
      // The meeting stays paused when it is to end.
      if (isStopping(this.#required()) || this.#requestedStop !== undefined) return;
      this.#stream.reset();
      await this.#openSocket();
    }
    // Set last, so a pause that failed or was taken back leaves the recording running. Until then
    // #transition keeps sound out.
    this.#paused = paused;
  }

  async #tell(action: "pause" | "resume", isCurrent: () => boolean): Promise<void> {
    try {
      // An earlier control without an answer is settled first, as it may have changed the epoch
      // that this one has to name. That takes time, so isCurrent is asked again afterwards.
      await this.#confirmControl();
      if (isCurrent()) await this.#control(action, this.#required(), this.#seq - 1);
    } catch (failure) {
      // The server may have paused all the same, and would refuse more sound over this connection.
      if (this.#queue) this.#stream.fail(new Error("MEETING_STREAM_CLOSED"));
      throw failure;
    }
  }
}
