/*
 * Runs web captures in the background and keeps their results in memory for the login that started
 * them. Each request first sweeps out expired jobs and those of other logins, then goes to the
 * component, to a new job or to an existing one. Starting a job asks the control plane for
 * permission, confirms the signed-in account, records the job and returns without waiting for the
 * capture. The run then takes the job to `READY`, `CANCELLED` or `FAILED`, and later requests read
 * its status, its name and token, or its bytes.
 */
import { randomUUID } from "node:crypto";
import {
  CAPTURE_AUTHORIZE_RESOURCE,
  CAPTURE_STAGES,
  captureResources,
  type CaptureComponentStatus,
  type CaptureJobStatus,
  type CaptureStart,
  type PreparedCaptureName,
} from "@corvane/client-sdk/knowledge/capture.ts";
import {
  hasMembers,
  isBoolean,
  isOneOf,
  isString,
  textOf,
  valueAt,
} from "@corvane/client-sdk/validation/values.ts";
import { checkOutput } from "./output.ts";
import type { Capture, CaptureComponent, CaptureScope } from "./ports.ts";

/**
 * Counted from the start of the job, so a capture that takes its full two minutes leaves thirteen
 * for fetching the result.
 */
const JOB_LIFETIME_MS = 900_000;
/**
 * Covers the capture, the check of its output and the final authorisation together.
 */
const RUN_TIMEOUT_MS = 120_000;

const BUILT_IN_STATUS: CaptureComponentStatus = {
  installed: true,
  installing: false,
  percent: 100,
  available: false,
  browserSupported: true,
  bundled: true,
};

/**
 * For `sources/web-captures/0a-1/artifact` the groups are `0a-1` and `artifact`. Without a second
 * group the request asks for the status.
 */
const JOB_RESOURCE = /^sources\/web-captures\/([0-9a-f-]+)(?:\/(cancel|prepare|artifact))?$/;
const isSourceToken = textOf(/^[A-Za-z0-9_-]{43}$/);
/**
 * One word without spaces, dots or colons: `robotsDenied` passes, `connect ECONNREFUSED` doesn't.
 */
const isCode = textOf(/^[A-Za-z][A-Za-z0-9_]*$/);

/**
 * Leaves out the first and the last stage, so a capture can't report either of them itself.
 */
const RUN_STAGES = CAPTURE_STAGES.slice(1, -1);

/** Sends a knowledge request of the same workspace to the control plane. */
type Remote = (resource: string, body: unknown) => Promise<unknown>;

interface PreparedCapture extends PreparedCaptureName {
  readonly bytes: Uint8Array;
}

interface CaptureJob {
  /**
   * Workspace, actor and login together; a request must match all three to reach the job.
   */
  readonly scopeKey: string;
  /**
   * Without the workspace, so that a request from another workspace of the same login doesn't
   * sweep the job away.
   */
  readonly identity: string;
  readonly controller: AbortController;
  readonly expiry: NodeJS.Timeout;
  /**
   * Replaced as a whole by `change` and never altered in place, so a status that was handed out
   * stays as it was.
   */
  status: CaptureJobStatus;
  prepared?: PreparedCapture | undefined;
}

/**
 * JSON keeps the parts apart: `["a,b","c"]` and `["a","b,c"]` stay different, which a plain join
 * with commas would lose.
 */
const identityOf = ({ actorId, sessionId }: CaptureScope) => JSON.stringify([actorId, sessionId]);

const scopeKeyOf = (scope: CaptureScope) => JSON.stringify([scope.base, identityOf(scope)]);

/**
 * Checks only the members named here. Others, such as a folder, stay in the body and go to the
 * control plane with it.
 */
const isStart = (body: unknown): body is CaptureStart =>
  hasMembers(body, { url: isString, libraryId: isString, maintenance: isBoolean });

const change = (job: CaptureJob, changes: Partial<CaptureJobStatus>) => {
  job.status = { ...job.status, ...changes, version: job.status.version + 1 };
};

/** Web captures of the signed-in account. They live in memory only. */
export class KnowledgeCapture {
  readonly #component: CaptureComponent | undefined;
  readonly #builtIn: Capture | undefined;
  /**
   * Finished and failed jobs stay here too, until they expire, the login changes or the service is
   * closed.
   */
  readonly #jobs = new Map<string, CaptureJob>();

  constructor(component?: CaptureComponent, builtIn?: Capture) {
    this.#component = component;
    this.#builtIn = builtIn;
  }

  /** Answers a resource of `captureResources`. `current` fails once the scope's account has signed out. */
  async request(
    resource: string,
    body: unknown,
    scope: CaptureScope,
    remote: Remote,
    current: () => Promise<CaptureScope>,
  ): Promise<unknown> {
    this.#sweep(identityOf(scope));
    switch (resource) {
      case captureResources.status:
        return this.#builtIn ? BUILT_IN_STATUS : this.#component?.status();
      case captureResources.install:
        return this.#install();
      case captureResources.start:
        return this.#start(body, scopeKeyOf(scope), remote, current);
      default:
        return this.#answer(resource, scopeKeyOf(scope));
    }
  }

  /** Ends every job. */
  close(): void {
    for (const id of this.#jobs.keys()) this.#forget(id);
  }

  #sweep(identity: string): void {
    for (const [id, job] of this.#jobs) {
      // Compares with the clock as well, so an expired job isn't answered even when its timer
      // hasn't fired yet.
      if (job.identity !== identity || Date.parse(job.status.expiresAt) <= Date.now()) this.#forget(id);
    }
  }

  /**
   * Takes the job out of the map before it aborts. The run may still write its last status, but to
   * an object that no request can find.
   */
  #forget(id: string): void {
    const job = this.#jobs.get(id);
    if (!job) return;
    this.#jobs.delete(id);
    clearTimeout(job.expiry);
    job.prepared = undefined;
    job.controller.abort(new Error("sourceCancelled"));
  }

  async #install(): Promise<CaptureComponentStatus | undefined> {
    if (this.#builtIn) return BUILT_IN_STATUS;
    if (this.#jobs.values().some(({ status }) => status.state === "RUNNING")) throw new Error("sourceBusy");
    return this.#component?.install();
  }

  async #start(
    body: unknown,
    scopeKey: string,
    remote: Remote,
    current: () => Promise<CaptureScope>,
  ): Promise<CaptureJobStatus> {
    if (!isStart(body)) throw new Error("invalidInput");
    // Tells whether the member may write to the library before anything is fetched.
    await remote(CAPTURE_AUTHORIZE_RESOURCE, { ...body, checkOnly: true });
    const capture = this.#builtIn ?? (await this.#component?.current());
    if (!capture) throw new Error("sourceComponentMissing");
    // Called before the job is recorded and again before the metadata is sent, because the account
    // may change during either wait.
    const requireScope = async () => {
      const scope = await current();
      if (scopeKeyOf(scope) !== scopeKey) throw new Error("accessDenied");
      return identityOf(scope);
    };
    // Nothing is awaited between this check and the entry in the map, so the job is recorded for
    // the account just confirmed.
    const identity = await requireScope();

    const id = randomUUID();
    const job: CaptureJob = {
      scopeKey,
      identity,
      controller: new AbortController(),
      expiry: setTimeout(() => this.#forget(id), JOB_LIFETIME_MS).unref(),
      status: {
        id,
        state: "RUNNING",
        stage: "VALIDATING",
        version: 1,
        expiresAt: new Date(Date.now() + JOB_LIFETIME_MS).toISOString(),
      },
    };
    this.#jobs.set(id, job);
    // Not awaited: the run turns its failures into a status, so its promise has none left to
    // report.
    void this.#run(job, capture, body.url, async (metadata) => {
      await requireScope();
      const token = valueAt(await remote(CAPTURE_AUTHORIZE_RESOURCE, { ...body, metadata }), "sourceToken");
      if (!isSourceToken(token)) throw new Error("sourceUnavailable");
      return token;
    });
    return job.status;
  }

  async #run(
    job: CaptureJob,
    capture: Capture,
    url: string,
    authorize: (metadata: unknown) => Promise<string>,
  ): Promise<void> {
    const { signal } = job.controller;
    // The signal is aborted after a timeout and after a cancellation alike; this flag tells them
    // apart.
    let isTimedOut = false;
    const timeout = setTimeout(() => {
      isTimedOut = true;
      job.controller.abort(new Error("sourceTimeout"));
    }, RUN_TIMEOUT_MS);
    try {
      const output = await capture(url, signal, (stage) => {
        // A late report must not move a job that was aborted, and an unknown stage is dropped
        // without failing the capture.
        if (!signal.aborted && isOneOf(stage, RUN_STAGES)) change(job, { stage });
      });
      // A capture may ignore the signal and still return an output, which must not count then.
      signal.throwIfAborted();
      await checkOutput(output);
      const sourceToken = await authorize(output.metadata);
      // A cancellation during the authorisation would otherwise be overwritten by `READY`. From
      // here on nothing is awaited.
      signal.throwIfAborted();
      const { filename, bytes, result } = output;
      job.prepared = { filename, bytes, sourceToken };
      change(job, { state: "READY", stage: "READY", result });
    } catch (failure) {
      job.prepared = undefined;
      const message = failure instanceof Error ? failure.message : undefined;
      // After a cancel request this repeats the state and adds the code: version 1 becomes 2 with
      // the request and 3 here.
      change(job, {
        state: signal.aborted && !isTimedOut ? "CANCELLED" : "FAILED",
        // A message that is no code may name addresses or files.
        errorCode: isTimedOut ? "sourceTimeout" : isCode(message) ? message : "sourceUnavailable",
      });
    } finally {
      clearTimeout(timeout);
    }
  }

  #answer(resource: string, scopeKey: string): CaptureJobStatus | PreparedCaptureName | Uint8Array {
    const [, id = "", action] = JOB_RESOURCE.exec(resource) ?? [];
    const job = this.#jobs.get(id);
    // A job of another scope fails just like an unknown one, so the answer doesn't reveal that it
    // exists.
    if (job?.scopeKey !== scopeKey) throw new Error("previewExpired");
    if (action === "cancel") {
      job.controller.abort(new Error("sourceCancelled"));
      // A job that was already `READY` loses its result too, and preparing it fails from then on.
      job.prepared = undefined;
      change(job, { state: "CANCELLED" });
    }
    if (action === undefined || action === "cancel") return job.status;
    if (!job.prepared) throw new Error("previewExpired");
    const { filename, sourceToken, bytes } = job.prepared;
    return action === "prepare" ? { filename, sourceToken } : bytes;
  }
}
