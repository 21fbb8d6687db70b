/*
 * Turns the outcome of an ended execution into a reply for the chat and gets that reply to the
 * phone. `keep` writes the reply to the journal, and `deliver` reads it back from there, so the
 * two share no memory and can run far apart. Each `deliver` call makes at most one attempt and
 * returns the wait in milliseconds before the next, leaving the scheduling to its caller. Sent
 * parts and finished uploads are journaled as they happen, which lets a later attempt continue
 * where the last one broke off.
 */
import { readFile } from "node:fs/promises";
import {
  isRefusedForNow,
  MAX_ANSWER_AGE_MS,
  sendAnswer,
} from "@corvane/assistant-runtime/channels/answers.ts";
import { isRefused } from "@corvane/assistant-runtime/channels/bot.ts";
import type {
  ChannelProgress,
  ChannelReply,
  ChannelTransport,
} from "@corvane/assistant-runtime/channels/contract.ts";
import { isStopped } from "@corvane/assistant-runtime/channels/receivedFiles.ts";
import { automationFailureText } from "@corvane/client-sdk/automations/failures.ts";
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import { missingFilesNote } from "@corvane/client-sdk/text/shorten.ts";
import { resultTextWithoutFiles } from "@corvane/client-sdk/workItems/delegationArtifacts.ts";
import { createTranslator, type Translate } from "@corvane/localization";
import { readableAnswer } from "../../executions/omissions.ts";
import { executionQueue } from "../../executions/services.ts";
import { contentPath } from "../../files/contentStore.ts";
import { findFile } from "../../files/fileStore.ts";
import { isConversationBusy } from "../conversation.ts";
import { attachmentsOf } from "./files.ts";
import type { MessageJournal, StoredMessage } from "./journal.ts";
import type { CloudWorkbenchSetup } from "./ports.ts";
import { ASSISTANT, STOPPED_FROM_PHONE } from "./turns.ts";

export const RETRY_MS = 5000;
/** A service may prolong its block for whoever keeps trying. */
const MAX_REFUSED_MS = 15 * 60_000;

/** There is no other place that says why. */
function failureText(
  {
    state,
    cancelReason,
    failureCode: code = "EXECUTION_AGENT_FAILED",
    failureSafeMessage: message,
  }: ExecutionRecord,
  t: Translate,
): string {
  // A cancelled execution never reaches the failure code, whose default would otherwise describe
  // it as a failed agent.
  if (state === "CANCELLED")
    return t(
      cancelReason === STOPPED_FROM_PHONE
        ? "assistantChannels.reply.stoppedAsAsked"
        : "assistantChannels.reply.stopped",
    );
  return automationFailureText({ code, subject: ASSISTANT.name, message }, t);
}

/** Brings phones what their messages have led to. */
export class PhoneAnswers {
  readonly #setup: CloudWorkbenchSetup;
  readonly #journal: MessageJournal;
  /** By message: when a refused answer may be sent again, whatever else happens. */
  readonly #refused = new Map<number, { readonly until: number; readonly delay: number }>();

  constructor(setup: CloudWorkbenchSetup, journal: MessageJournal) {
    this.#setup = setup;
    this.#journal = journal;
  }

  /** The execution that works on the message has ended. */
  keep(stored: StoredMessage, execution: ExecutionRecord): void {
    const { plane, localeOf, append } = this.#setup;
    const { response, omissions, files } = plane.service(executionQueue).result(execution.id);
    const succeeded = execution.state === "SUCCEEDED";
    const locale = localeOf(stored);
    // The files themselves go along.
    const text = succeeded
      ? readableAnswer(resultTextWithoutFiles(response, files), omissions, locale)
      : failureText(execution, createTranslator(locale));
    const fileIds = files.map(({ id }) => id);
    // This comes before the busy check, so the phone's reply is kept even when the conversation's
    // own turn is left alone below.
    this.#journal.keepReply(stored, "ANSWERED", { text, fileIds });
    // A desktop that has taken the conversation over is writing its own turn.
    if (isConversationBusy(plane, stored)) return;
    const attachments = attachmentsOf(plane, fileIds);
    const answer = { kind: "agent-message", messagePhase: "final_answer", text, attachments } as const;
    const state = succeeded ? "completed" : execution.state === "CANCELLED" ? "cancelled" : "failed";
    append(stored, [answer], state);
  }

  /** Returns after how long it has to be tried again, if at all. */
  async deliver(stored: StoredMessage): Promise<number | undefined> {
    // What is asked again answers the message that was unclear.
    const { message, receivedAt } =
      this.#journal.open(stored).find(({ id }) => id === stored.reply?.waiting) ?? stored;
    // Age counts from the message being answered: for a question asked again that is the later,
    // unclear message, not the one that started the work.
    if (!stored.reply || this.#setup.plane.now() - receivedAt > MAX_ANSWER_AGE_MS) {
      this.#journal.endReply(stored, false);
      return undefined;
    }
    const transport = this.#setup.findTransport(stored);
    // It is sent once the cloud hosts the channel again.
    if (!transport) return undefined;
    const refused = this.#refused.get(stored.id);
    // A call that comes too early sends nothing and returns only the rest of the wait, so extra
    // calls neither reach the service nor lengthen the delay.
    if (refused && refused.until > Date.now()) return refused.until - Date.now();
    try {
      this.#journal.replySetsOut(stored);
      // Only the message is swapped. The id, attempt, parts and uploads stay those of the stored
      // one, so progress is still journaled under it.
      await this.#send({ ...stored, message }, stored.reply, transport);
      this.#refused.delete(stored.id);
      this.#journal.endReply(stored, true);
      return undefined;
    } catch (failure) {
      if (isRefused(failure)) {
        this.#journal.endReply(stored, false);
        return undefined;
      }
      // The reply isn't ended here, so it stays open in the journal although no wait is returned.
      if (isStopped(failure)) return undefined;
      if (!isRefusedForNow(failure)) return RETRY_MS;
      // Doubles from one refusal to the next: 2500 * 2 gives 5 s at first, then 10 s, 20 s and so
      // on up to 640 s; the ninth would be 1280 s and is cut to 900 s. Other failures wait a fixed
      // 5 s and leave this delay as it was.
      const delay = Math.min((refused?.delay ?? RETRY_MS / 2) * 2, MAX_REFUSED_MS);
      this.#refused.set(stored.id, { delay, until: Date.now() + delay });
      return delay;
    }
  }

  async #send(
    stored: StoredMessage,
    { text, before = "", fileIds, asks = stored.state }: NonNullable<StoredMessage["reply"]>,
    transport: ChannelTransport,
  ): Promise<void> {
    const { message } = stored;
    const parts = new Set(stored.parts);
    const progress: ChannelProgress = {
      has: (part) => parts.has(part),
      // `add` returns the set itself, so the journal gets all parts so far, not just the new one.
      add: async (part) => this.#journal.keepParts(stored, parts.add(part)),
    };
    const send = (reply: ChannelReply) => transport.update(stored, message, [reply], progress);
    // Has to be the same on each attempt, as progress is kept across them. `asks` sets apart
    // several replies of one attempt, such as a question that is asked again.
    const id = `${stored.attemptId}:${asks}`;
    if (before) await send({ id: `${id}:before`, content: before, fileIds: [] });
    // The upload is handed over as a promise, not awaited here. It starts only after the `before`
    // text has gone out.
    await sendAnswer({ id, content: text }, this.#upload(stored, fileIds, transport), send);
  }

  async #upload(stored: StoredMessage, fileIds: readonly string[], transport: ChannelTransport) {
    const { plane, localeOf } = this.#setup;
    const uploads: Record<string, string> = { ...stored.uploads };
    const unfit: string[] = [];
    for (const fileId of fileIds) {
      const file = findFile(plane, fileId);
      // Skips what an earlier attempt uploaded, and files that can no longer be found; the latter
      // don't count as unfit.
      if (uploads[fileId] !== undefined || !file) continue;
      const bytes = await readFile(contentPath(plane, fileId));
      const { fileName, mediaType } = file;
      try {
        uploads[fileId] = await transport.upload(stored, stored.message, { fileName, mediaType, bytes });
        // Kept after each file: if the third upload fails, the next attempt doesn't repeat the
        // first two.
        this.#journal.keepUploads(stored, uploads);
      } catch (failure) {
        // Only a final refusal of this one file lets the answer go out without it. Anything else
        // ends the attempt, and `deliver` decides about the next.
        if (!isRefused(failure)) throw failure;
        unfit.push(fileName);
      }
    }
    // Keeps the order of `fileIds` and drops those without an upload: of three files with the
    // second refused, two ids remain and one name goes into the note.
    const sent = fileIds.flatMap((fileId) => uploads[fileId] ?? []);
    return { fileIds: sent, missing: missingFilesNote(sent.length, unfit, localeOf(stored)) };
  }
}
