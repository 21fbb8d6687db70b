import { randomUUID } from "node:crypto";
import { EventEmitter, once } from "node:events";
import { setTimeout as delay } from "node:timers/promises";
import type { ExecutionUsage } from "@corvane/client-sdk/executions/records.ts";
import {
  MAX_KEEP_ALIVE_WAIT_MS,
  MAX_REPORT_MESSAGES,
  type ExecutionAssignment,
  type LeaseDirectives,
  type LeaseOutcome,
  type ModelSelection,
  type ReportedMessage,
  type StatusReport,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { addUsage, NO_USAGE } from "@corvane/client-sdk/executions/usage.ts";
import { persist, type Runner } from "../worker/runner.ts";

/** Streamed text is gathered for this long, so that a report carries more than a word. */
const BATCH_DELAY_MS = 50;
const MAX_CHUNK_LENGTH = 4000;
const MAX_STREAM_LENGTH = 100_000;
const MAX_BATCH_LENGTH = 300_000;

type Closing = Pick<StatusReport, "approval" | "outcome">;
type Approval = NonNullable<StatusReport["approval"]>;

/** The worker's hold on one execution: keeps it alive, and delivers its reports once each and in order. */
export class Lease {
  readonly runner: Runner;
  readonly attemptId: string;
  readonly reference: { readonly leaseId: string; readonly fencingToken: number };
  readonly #ended = new AbortController();
  readonly #pause = new AbortController();
  readonly #changes = new EventEmitter();
  readonly #messages: ReportedMessage[] = [];
  #directives: LeaseDirectives;
  #usage: ExecutionUsage | undefined;
  #progressSummary: string | undefined;
  #sequence = 0;
  #isScheduled = false;
  #sending: Promise<void> = Promise.resolve();

  constructor(runner: Runner, { attemptId, leaseId, fencingToken, hasStepRules }: ExecutionAssignment) {
    this.#directives = { revision: 0, pause: false, hasStepRules };
    this.runner = runner;
    this.attemptId = attemptId;
    this.reference = { leaseId, fencingToken };
    this.#keepAlive().catch((failure: unknown) => this.#ended.abort(failure));
  }

  /** Aborts when the execution is no longer this worker's: cancelled, timed out, given back or taken away. */
  get ended(): AbortSignal {
    return this.#ended.signal;
  }

  get paused(): AbortSignal {
    return this.#pause.signal;
  }

  /** Each step is to be checked before it is taken. */
  get hasStepRules(): boolean {
    return this.#directives.hasStepRules === true;
  }

  async start(model: ModelSelection, signal: AbortSignal): Promise<void> {
    const { client, identity } = this.runner;
    const { leaseId, fencingToken } = this.reference;
    await persist(
      () => client.startExecutionLeaseV2(...identity, leaseId, { fencingToken, model }, { signal }),
      signal,
    );
  }

  append(message: ReportedMessage): void {
    const last = this.#messages.at(-1);
    const isStream = message.kind === "TEXT" || message.kind === "THINKING";
    // A whole answer may come at once, and the control plane refuses a message that is too long.
    if (isStream && message.content.length > MAX_STREAM_LENGTH) {
      const length = message.content.slice(0, MAX_STREAM_LENGTH).isWellFormed()
        ? MAX_STREAM_LENGTH
        : MAX_STREAM_LENGTH - 1;
      this.#messages.push({ ...message, content: message.content.slice(0, length) });
      return this.append({ ...message, content: message.content.slice(length) });
    }
    if (isStream && last?.kind === message.kind && last.content.length < MAX_CHUNK_LENGTH) {
      last.content += message.content;
    } else this.#messages.push({ ...message });
    this.#schedule();
  }

  count(usage: Partial<ExecutionUsage>): void {
    this.#usage = addUsage(this.#usage ?? NO_USAGE, usage);
    this.#schedule();
  }

  summarize(progressSummary: string): void {
    this.#progressSummary = progressSummary;
    this.#schedule();
  }

  async requestApproval(
    step: Pick<Approval, "action" | "target" | "settings" | "files" | "isCheck">,
    signal: AbortSignal,
  ) {
    const approvalId = randomUUID();
    await this.#flush({ approval: { approvalId, ...step } });
    while (this.#directives.approval?.approvalId !== approvalId)
      await once(this.#changes, "change", { signal });
    return this.#directives.approval;
  }

  /** Fails if the lease had ended before. */
  async conclude(outcome: LeaseOutcome): Promise<void> {
    // The outcome ends the lease, and the keep-alive may see that before this report's response arrives.
    await this.#flush({});
    this.ended.throwIfAborted();
    await this.#flush({ outcome }).catch(() => {});
    this.release();
  }

  release(): void {
    this.#ended.abort();
  }

  async #keepAlive(): Promise<never> {
    const { client, identity } = this.runner;
    const { leaseId, fencingToken } = this.reference;
    const signal = this.ended;
    for (;;) {
      const request = { fencingToken, revision: this.#directives.revision, waitMs: MAX_KEEP_ALIVE_WAIT_MS };
      this.#directives = await persist(
        () => client.keepExecutionLeaseAliveV2(...identity, leaseId, request, { signal }),
        signal,
      );
      if (this.#directives.pause) this.#pause.abort();
      this.#changes.emit("change");
    }
  }

  #schedule(): void {
    if (this.#isScheduled) return;
    this.#isScheduled = true;
    void Promise.all([this.#sending, delay(BATCH_DELAY_MS)])
      .then(() => {
        this.#isScheduled = false;
        return this.#flush({});
      })
      .catch(() => {});
  }

  #flush(closing: Closing): Promise<void> {
    const sent = this.#sending.then(() => this.#send(closing));
    this.#sending = sent.catch((failure: unknown) => this.#ended.abort(failure));
    return sent;
  }

  #takeBatch(): ReportedMessage[] {
    let length = 0;
    const end = this.#messages.findIndex(
      ({ content }, index) =>
        index >= MAX_REPORT_MESSAGES || (length += content.length) - content.length > MAX_BATCH_LENGTH,
    );
    return this.#messages.splice(0, end < 0 ? Infinity : end);
  }

  async #send(closing: Closing): Promise<void> {
    const { client, identity } = this.runner;
    const signal = this.ended;
    for (let isLast = false; !isLast;) {
      const messages = this.#takeBatch();
      isLast = this.#messages.length === 0;
      const rest = { usage: this.#usage, progressSummary: this.#progressSummary, ...(isLast && closing) };
      this.#usage = this.#progressSummary = undefined;
      if (messages.length === 0 && Object.values(rest).every((value) => value === undefined)) return;
      const report = { ...this.reference, sequence: (this.#sequence += 1), messages, ...rest };
      await persist(
        () => client.reportExecutionStatusV2(...identity, this.attemptId, report, { signal }),
        signal,
      );
    }
  }
}
