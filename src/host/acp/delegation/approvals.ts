import { setTimeout as delay } from "node:timers/promises";
import {
  readApprovalRequestMessage,
  readApprovalResolvedMessage,
} from "@corvane/client-sdk/executions/messageReaders.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { StepFile } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { isString, present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchAgentActor } from "@corvane/client-sdk/workbench/history.ts";
import { askPermission } from "../reverseRequests/permissions.ts";
import type { AcpSession } from "../state.ts";
import type { ProjectedAgentRun } from "./projection.ts";

const RETRY_MS = 2000;

/** What the user has let agents use in a conversation, by agent and file. */
const allowedFiles = new WeakMap<AcpSession, Map<string, string>>();

type ApprovalRequest = NonNullable<ReturnType<typeof readApprovalRequestMessage>>;

/** Asks for a formal run's approvals in the conversation, which would otherwise wait without saying why. */
export class RunApprovals implements Disposable {
  readonly #session: AcpSession;
  readonly #actor: WorkbenchAgentActor;
  readonly #signal: AbortSignal;
  readonly #open = new Map<string, AbortController>();
  readonly #resolved = new Set<string>();

  constructor(session: AcpSession, actor: WorkbenchAgentActor, signal: AbortSignal) {
    this.#session = session;
    this.#actor = actor;
    this.#signal = signal;
  }

  /** Before a poll's messages are shown: a request may have been decided on another page, or have expired. */
  withdrawResolved(messages: readonly ExecutionMessage[]): void {
    for (const { approvalId } of messages.flatMap((message) => readApprovalResolvedMessage(message) ?? [])) {
      this.#resolved.add(approvalId);
      this.#open.get(approvalId)?.abort();
    }
  }

  receive(message: ExecutionMessage, run: ProjectedAgentRun): void {
    const request = readApprovalRequestMessage(message);
    // One that a guardrail leaves to an administrator can't be decided here.
    if (request && !request.reviewedBy && !this.#resolved.has(request.approvalId))
      void this.#ask(request, run);
  }

  /** Of what the user has allowed in an earlier run of the conversation, they read only the changes. */
  async #read({ approvalId, action, versions }: ApprovalRequest, signal: AbortSignal) {
    const { workspaceId = "", executor } = this.#session.agentExecutionHost ?? {};
    for (; versions; await delay(RETRY_MS, undefined, { signal })) {
      const files = await executor
        ?.loadMentionApprovalFiles?.(workspaceId, approvalId)
        .catch(() => undefined);
      if (files)
        return files.map((file) => ({ known: this.#allowed.get(this.#keyOf(action, file)), ...file }));
    }
    return undefined;
  }

  /** Who has let a text be sent hasn't let it run. */
  #keyOf = (action: string, { name }: StepFile): string => JSON.stringify([this.#actor.id, action, name]);

  get #allowed(): Map<string, string> {
    const known = allowedFiles.get(this.#session) ?? new Map<string, string>();
    allowedFiles.set(this.#session, known);
    return known;
  }

  async #ask(approval: ApprovalRequest, run: ProjectedAgentRun) {
    const { approvalId, action, target, settings } = approval;
    const { workspaceId = "", executor } = this.#session.agentExecutionHost ?? {};
    const decide = executor?.decideMentionApproval;
    if (!decide) return;
    const withdrawal = new AbortController();
    this.#open.set(approvalId, withdrawal);
    const signal = AbortSignal.any([this.#signal, withdrawal.signal]);
    const files = await this.#read(approval, signal).catch(() => undefined);
    if (signal.aborted) return;
    const call = run.openCall(action);
    const requestId = `approval:${approvalId}`;
    // Only the approval's target says in full what would be done; the logged input is shortened.
    const toolCall = { id: call?.id ?? requestId, title: target, kind: "other", status: "pending" } as const;
    for (let isSettled = false; !isSettled && !signal.aborted;) {
      const decision = await askPermission(
        this.#session,
        { requestId, actor: this.#actor, toolCall, step: present({ action, target, settings, files }) },
        signal,
      );
      if (signal.aborted) return;
      if (call) this.#session.updates.push({ kind: "tool-call-update", toolCall: call, actor: this.#actor });
      // The user is asked again when their decision has not arrived.
      isSettled = await decide(workspaceId, approvalId, decision === "allowed").then(
        () => true,
        () => decision === "unasked",
      );
      if (isSettled && decision === "allowed")
        for (const file of files ?? [])
          if (isString(file.content)) this.#allowed.set(this.#keyOf(action, file), file.content);
    }
  }

  [Symbol.dispose](): void {
    for (const withdrawal of this.#open.values()) withdrawal.abort();
  }
}
