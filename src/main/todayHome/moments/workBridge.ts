/*
 * Brings one piece of moment work from its local record to the control plane: it binds the record,
 * and once the run is in an end state it uploads the files and reports the result. Both public
 * methods enter one operation, which joins equal calls in flight and puts the others for the same
 * action in a queue. Progress lives in a stored receipt, saved when the outputs are fixed and
 * after each upload, so a repeated call goes on from there. The login is compared again after
 * waits, and a run stops when it has changed.
 */
import {
  MOMENT_WORK_END_STATES,
  momentWorkFileSchema,
  parseTodayMomentsDesktopWorkResult,
  type MomentWorkFileRef,
  type TodayMomentsDesktopWorkResult,
} from "@corvane/client-sdk/todayHome/moments/work.ts";
import {
  MAX_MOMENT_RESULT_FILES,
  type TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { isDateString, isOneOf, isUuidV7 } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../../shared/async/keyedQueue.ts";
import type { MomentWorkFileContent, MomentWorkRecord } from "../../digitalCompanion/home/momentWork.ts";
import { identityChanged, runWithWorkbenchAccess, sameWorkbenchAccess } from "../../identity/ownerAccess.ts";
import type { MomentReceiptStore } from "./core.ts";
import type { MomentWorkScope } from "./scope.ts";
import {
  loadReceipt,
  outputKey,
  RECORD_INVALID,
  saveReceipt,
  type MomentWorkOutput,
  type MomentWorkReceipt,
} from "./workReceipts.ts";

/**
 * What a run needs from outside. The answers are not taken as given: the record is compared with
 * the request, the scope is asked for again during the run, and an uploaded file's reference is
 * parsed.
 */
export interface MomentWorkBridgePort {
  readonly receipts: MomentReceiptStore;
  authenticate(workspaceId: string): Promise<MomentWorkScope>;
  readRecord(scope: MomentWorkScope, postId: string, actionId: string): Promise<MomentWorkRecord>;
  /** Returns the action as the control plane holds it now. */
  bind(record: MomentWorkRecord): Promise<TodayMomentsWorkAction>;
  upload(record: MomentWorkRecord, file: MomentWorkFileContent): Promise<MomentWorkFileRef>;
  verifyFile(scope: MomentWorkScope, file: MomentWorkFileRef): Promise<void>;
  report(record: MomentWorkRecord, result: TodayMomentsDesktopWorkResult): Promise<TodayMomentsWorkAction>;
}

const isEndState = (state: string) => isOneOf(state, MOMENT_WORK_END_STATES);

type OutputState = Pick<MomentWorkOutput, "change" | "updatedAt" | "historySequence">;

/**
 * Compares what can differ while id and path stay the same. A difference in one of the three means
 * that the file is no longer the one the receipt names.
 */
const isSameOutput = (one: OutputState, other: OutputState) =>
  one.change === other.change &&
  one.updatedAt === other.updatedAt &&
  one.historySequence === other.historySequence;

/**
 * Leaves out files of earlier turns: with turnSequence 3, a file at 2 is dropped, while one at 3
 * or 4, or without a sequence, stays.
 */
function outputsOf({ files, turnSequence }: MomentWorkRecord): MomentWorkOutput[] {
  const outputs = files.filter(
    ({ change, historySequence }) =>
      change !== "unknown" &&
      change !== "deleted" &&
      (historySequence === undefined || historySequence >= turnSequence),
  );
  // Uploads are stored by outputKey, so two outputs with the same id and path would share one
  // upload. Too many files fail as a whole and are not cut to the limit.
  if (outputs.length > MAX_MOMENT_RESULT_FILES || new Set(outputs.map(outputKey)).size !== outputs.length)
    throw new Error("TODAY_MOMENTS_RESULT_FILES_INVALID");
  return outputs.map((output) => ({ ...output }));
}

/**
 * Tells the control plane which conversation does a moment's work, and in the end its state and files. After
 * failures, restarts and the many changes of a running conversation, the end is still recorded once and each
 * file uploaded once.
 */
export class DesktopMomentWorkBridge {
  readonly #port: MomentWorkBridgePort;
  /**
   * Operations in flight, by chain and report flag. An entry goes when its operation settles,
   * whether it succeeded or failed.
   */
  readonly #pending = new Map<string, Promise<TodayMomentsWorkAction>>();
  /**
   * Queued by chain without the report flag, so that a bind and a sync of one action take turns:
   * both load and save the same receipt.
   */
  readonly #inTurn = createKeyedQueue();

  constructor(port: MomentWorkBridgePort) {
    this.#port = port;
  }

  bind(workspaceId: string, postId: string, actionId: string): Promise<TodayMomentsWorkAction> {
    return this.#operation(workspaceId, postId, actionId, false);
  }

  sync(workspaceId: string, postId: string, actionId: string): Promise<TodayMomentsWorkAction> {
    return this.#operation(workspaceId, postId, actionId, true);
  }

  async #operation(
    workspaceId: string,
    postId: string,
    actionId: string,
    report: boolean,
    isRerun = false,
  ): Promise<TodayMomentsWorkAction> {
    if (!isUuidV7(postId) || !isUuidV7(actionId)) throw new Error("TODAY_MOMENTS_REQUEST_INVALID");
    const scope = await this.#port.authenticate(workspaceId);
    // The scope is part of the key, so a call under another login does not join this one.
    const chain = JSON.stringify([scope, postId, actionId]);
    const key = `${chain}:${report}`;
    const running = this.#pending.get(key);
    if (running) {
      // A rerun may share what it finds here, because that operation started after the one it had
      // waited for. This also ends the recursion after one more round.
      if (!report || isRerun) return running;
      const action = await running.catch(() => undefined);
      // The run may have ended after that operation had looked at it, or had failed.
      return action?.resultSource ? action : this.#operation(workspaceId, postId, actionId, true, true);
    }
    const operation = this.#inTurn(chain, () =>
      runWithWorkbenchAccess(scope, () => this.#perform(scope, postId, actionId, report)),
    ).finally(() => this.#pending.delete(key));
    // No await lies between the lookup in #pending and this line, so two calls with the same key
    // can't both start an operation.
    this.#pending.set(key, operation);
    return operation;
  }

  async #perform(
    scope: MomentWorkScope,
    postId: string,
    actionId: string,
    report: boolean,
  ): Promise<TodayMomentsWorkAction> {
    const port = this.#port;
    const check = async () => {
      if (!sameWorkbenchAccess(scope, await port.authenticate(scope.owner.workspaceId)))
        throw identityChanged();
    };
    /** Whatever was waited for may belong to an earlier login by now. */
    const checked = async <Value>(pending: Promise<Value>): Promise<Value> => {
      const value = await pending;
      await check();
      return value;
    };
    const save = (receipt: MomentWorkReceipt) => saveReceipt(port.receipts, receipt);

    const record = await port.readRecord(scope, postId, actionId);
    const { sessionId, turnSequence, state, completedAt } = record;
    const isRequested =
      sameWorkbenchAccess(record.scope, scope) && record.postId === postId && record.actionId === actionId;
    if (!isRequested || !Number.isSafeInteger(turnSequence) || turnSequence < 1 || sessionId === "")
      throw new Error(RECORD_INVALID);
    await check();

    const identity = { scope, postId, actionId, sessionId, turnSequence };
    let receipt: MomentWorkReceipt = (await loadReceipt(port.receipts, scope, actionId)) ?? {
      schemaVersion: 1,
      ...identity,
      uploads: {},
    };
    // One action stays with one conversation and turn. A record that names another is refused
    // before anything is saved over the receipt.
    if (receipt.postId !== postId || receipt.sessionId !== sessionId || receipt.turnSequence !== turnSequence)
      throw new Error(RECORD_INVALID);
    // Saved before the bind, so that the conversation and turn are on disk before the control
    // plane hears of them.
    await checked(save(receipt));

    const action = await checked(port.bind(record));
    if (!report || action.resultSource || !isEndState(state)) return action;

    let { terminal } = receipt;
    if (!terminal) {
      if (!isDateString(completedAt) || !isOneOf(state, MOMENT_WORK_END_STATES))
        throw new Error(RECORD_INVALID);
      // Fixed once and saved before the first upload. Later attempts take the state, time and
      // outputs from the receipt, even if the record has since changed.
      terminal = { state, completedAt, outputs: outputsOf(record) };
      receipt = { ...receipt, terminal };
      await save(receipt);
    }
    if (terminal.state !== state) throw new Error("TODAY_MOMENTS_WORK_RESULT_CHANGED");

    const fileRefs: MomentWorkFileRef[] = [];
    for (const output of terminal.outputs) {
      await check();
      const key = outputKey(output);
      // If two of three files were uploaded before a failure, the next sync uploads just the
      // third, but still verifies all three.
      let fileRef = receipt.uploads[key];
      if (!fileRef) {
        const current = record.files.find((file) => outputKey(file) === key);
        if (!current || !isSameOutput(current, output)) throw new Error("TODAY_MOMENTS_WORK_OUTPUT_CHANGED");
        const content = await checked(record.readFile(current));
        fileRef = parse(
          momentWorkFileSchema,
          await checked(port.upload(record, content)),
          "TODAY_MOMENTS_RESULT_FILE_INVALID",
        );
        // Saved after each file and not at the end, so that a failure at the next one does not
        // lose this reference.
        receipt = { ...receipt, uploads: { ...receipt.uploads, [key]: fileRef } };
        await save(receipt);
      }
      await checked(port.verifyFile(scope, fileRef));
      fileRefs.push(fileRef);
    }
    const result = parseTodayMomentsDesktopWorkResult({
      executionRef: sessionId,
      turnSequence,
      state: terminal.state,
      completedAt: terminal.completedAt,
      fileRefs,
    });
    await check();
    return checked(port.report(record, result));
  }
}
