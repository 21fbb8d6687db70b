/*
 * Carries the work on a moment's action from the conversation that does it back to the moment, and
 * lets the host read its results. Connecting binds the action to a session and the sequence of its
 * message, then keeps a callback by session that syncs the outcome; a resume goes through the same
 * step. Reading a record starts from the stored message reference, checks owner, login and
 * history, and returns the outputs with a reader that checks the scope again around every file.
 * The callbacks and the set of reported sessions live in memory only, which is why a resume
 * rebuilds them from the store.
 */
import { constants } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import { retryBackgroundRead } from "@corvane/client-sdk/async/retry.ts";
import { attachmentUploadMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { TodayHomeMessageReference } from "@corvane/client-sdk/todayHome/messageReferences.ts";
import { present } from "@corvane/client-sdk/validation/values.ts";
import type { WorkbenchOutputFile } from "@corvane/client-sdk/workbench/outputs.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { sameLogicalSession } from "../../identity/auth/records.ts";
import { localScope } from "../../identity/localScope.ts";
import {
  bindWorkbenchAccess,
  identityChanged,
  runWithWorkbenchAccess,
  sameWorkbenchAccess,
  workbenchAccessOf,
  type WorkbenchAccessContext,
} from "../../identity/ownerAccess.ts";
import type { CompanionFrame } from "../frame.ts";
import type { HomePorts } from "./homePorts.ts";
import type { StoredDigitalCompanion } from "../record.ts";
import { requireCompanionSession, TERMINAL_SESSION_STATES } from "../conversations/sessions.ts";

/** The work on a moment of the home page: one conversation with a single message, whose results are collected. */

/** Whose work it is, and in which login it was asked for. */
export type MomentWorkScope = WorkbenchAccessContext;

export interface MomentWorkFileContent {
  readonly fileName: string;
  readonly mediaType: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

/** It never leaves the host. */
export interface MomentWorkRecord {
  readonly scope: MomentWorkScope;
  readonly postId: string;
  readonly actionId: string;
  readonly sessionId: string;
  /**
   * Sequence of the only user message in the session. Outputs are counted from this place in the
   * history onwards.
   */
  readonly turnSequence: number;
  readonly state: WorkbenchSessionState;
  readonly files: readonly WorkbenchOutputFile[];
  /**
   * Set only once the session has reached a terminal state.
   */
  readonly completedAt?: string;
  readonly desensitizationEnabled?: boolean;
  readonly desensitizationContextId?: string;
  /**
   * Rejects while the work is still running, and for a file that is not among `files`.
   */
  readFile(file: WorkbenchOutputFile): Promise<MomentWorkFileContent>;
}

const RECORD_INVALID = "TODAY_MOMENTS_WORK_RECORD_INVALID";
const HOST_UNAVAILABLE = "TODAY_MOMENTS_WORK_HOST_UNAVAILABLE";
const SCOPE_DENIED = "TODAY_MOMENTS_WORK_SCOPE_DENIED";
const OUTPUT_CHANGED = "TODAY_MOMENTS_WORK_OUTPUT_CHANGED";
/**
 * 26,214,400 bytes for one output. The check in `readOutput` is inclusive, so a file of exactly
 * this size still passes.
 */
const MAX_FILE_BYTES = 25 * 1024 * 1024;
/**
 * A session id and a message sequence, as in "abc_1:12". The sequence starts at 1 and has no
 * leading zero, so "abc_1:0" and "abc_1:012" do not match, and ten digits at most keep it exact as
 * a number.
 */
const MESSAGE_KEY = /^(?<sessionId>[A-Za-z0-9_-]{1,128}):(?<sequence>[1-9]\d{0,9})$/;
/** Older work has ended long ago. */
const MAX_RESUMED = 10;

export interface MomentAction extends TodayHomeMessageReference {
  readonly actionId: string;
}

/**
 * Narrows the reference so that `actionId` is a string afterwards. An undefined reference gives
 * false.
 */
export const isMomentAction = (reference: TodayHomeMessageReference | undefined): reference is MomentAction =>
  reference?.kind === "moment" && reference.intent === "work" && reference.actionId !== undefined;

function readMessageKey(key: string) {
  // A key that does not match has no groups, so the empty object leaves `sessionId` undefined and
  // the next line throws.
  const { sessionId, sequence } = MESSAGE_KEY.exec(key)?.groups ?? {};
  if (sessionId === undefined) throw new Error(RECORD_INVALID);
  return { key, sessionId, sequence: Number(sequence) };
}

/** The message that has started an action. */
export function momentReferenceEntry(
  { messageReferences }: StoredDigitalCompanion,
  postId: string,
  actionId: string,
) {
  const found = Object.entries(messageReferences).filter(
    ([, reference]) =>
      isMomentAction(reference) && reference.id === postId && reference.actionId === actionId,
  );
  // Two messages for one action would leave it open whose results count, so this fails instead of
  // taking the first.
  if (found.length > 1) throw new Error(RECORD_INVALID);
  const key = found[0]?.[0];
  return key === undefined ? undefined : readMessageKey(key);
}

/** Reads a file that must not change meanwhile, nor have changed since the work ended. */
async function readOutput(file: string, completedAt: number): Promise<Uint8Array<ArrayBuffer>> {
  // With O_NOFOLLOW the open fails if the last part of the path is a symbolic link. Both stats and
  // the read go through this one handle, so they concern the same file even if the path is
  // replaced meanwhile.
  const handle = await open(file, constants.O_RDONLY | constants.O_NOFOLLOW);
  try {
    const before = await handle.stat();
    // An empty file is refused as well. File times can have fractions of a millisecond while the
    // end of the work may not: a file written at 1000.6 is truncated to 1000 and still passes for
    // work that ended at 1000.
    const isAsLeft =
      before.isFile() &&
      before.size >= 1 &&
      before.size <= MAX_FILE_BYTES &&
      Math.trunc(before.mtimeMs) <= completedAt;
    if (!isAsLeft) throw new Error(OUTPUT_CHANGED);
    // One byte more than expected shows growth during the read. For a file of 100 bytes the buffer
    // holds 101; if the file has grown, `length` becomes 101 and the comparison below fails.
    const bytes = new Uint8Array(before.size + 1);
    let length = 0;
    while (length < bytes.length) {
      // A read may return fewer bytes than asked for, so the loop goes on from `length` until the
      // buffer is full or the file ends.
      const { bytesRead } = await handle.read(bytes, length, bytes.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    const after = await handle.stat();
    // A shorter or longer read, another size or another modification time each mean that the
    // content may be a mix of two versions.
    if (length !== before.size || after.size !== before.size || after.mtimeMs !== before.mtimeMs)
      throw new Error(OUTPUT_CHANGED);
    // Copies the content without the spare byte.
    return bytes.slice(0, length);
  } finally {
    await handle.close();
  }
}

export function momentWork(frame: CompanionFrame, home: HomePorts) {
  const { identity } = frame;
  const scopeOf = localScope(identity, { denied: SCOPE_DENIED, signedOut: SCOPE_DENIED });
  /** By conversation: brings the state and the results of its work to the moment. */
  const callbacks = new Map<string, () => void>();
  /** Conversations whose end the moment shows. */
  const reported = new Set<string>();

  // Reads the login first and the scope second, then compares them. If the user changes between
  // the two reads, they do not match and the call fails instead of mixing two logins.
  async function currentMomentScope(workspaceId: string): Promise<MomentWorkScope> {
    const login = await identity.localSessionIdentity().catch((failure: unknown) => {
      throw new Error(HOST_UNAVAILABLE, { cause: failure });
    });
    const scope = await scopeOf(workspaceId);
    if (!sameLogicalSession(login, scope)) throw identityChanged();
    return workbenchAccessOf(scope);
  }

  // Works out the scope afresh for the expected workspace, so it also rejects when the same user
  // has signed in again and the access no longer matches.
  async function assertMomentScope(expected: MomentWorkScope): Promise<void> {
    const current = await currentMomentScope(expected.owner.workspaceId);
    if (!sameWorkbenchAccess(current, expected)) throw identityChanged();
  }

  async function connectMomentWork(
    { owner: { workspaceId } }: MomentWorkScope,
    reference: TodayHomeMessageReference,
    sessionId: string,
    turnSequence: number,
  ): Promise<void> {
    const { moments } = home;
    if (!isMomentAction(reference) || !moments) throw new Error(RECORD_INVALID);
    const { id, actionId } = reference;
    const binding = { origin: "desktop", executionRef: sessionId, turnSequence } as const;
    // Awaited before the callback is registered: if the binding fails, no callback is kept and
    // nothing is synced.
    await moments.bind(workspaceId, id, actionId, binding);
    const callback = bindWorkbenchAccess(() => {
      // The last change of a conversation is its end, and no other would make up for it.
      retryBackgroundRead(() => moments.sync(workspaceId, id, actionId)).then(
        (isReported) => isReported && reported.add(sessionId),
        (failure: unknown) => {
          // Only a message shaped like a code is passed on, such as "TIMEOUT". Free text such as
          // "read failed" is replaced by the general code, so its details do not reach the moment.
          const code = failure instanceof Error ? failure.message : "";
          const isCode = /^[A-Z][A-Z0-9_]{0,99}$/.test(code);
          moments.reportFailure(isCode ? code : "TODAY_MOMENTS_WORK_RESULT_SYNC_FAILED");
        },
      );
    });
    // A later connection of the same session replaces the callback.
    callbacks.set(sessionId, callback);
    // Runs once straight away, because the session may have changed before the callback was
    // registered.
    callback();
  }

  return {
    currentMomentScope,
    assertMomentScope,
    connectMomentWork,
    /** Runs whenever the conversation changes. */
    sessionChanged: (sessionId: string) => callbacks.get(sessionId)?.(),

    /** Work may have ended while the connection was lost, or with the last run of this program. */
    resumeMomentWork: async (workspaceId: string): Promise<void> => {
      const record = await frame.store.load(await frame.scope(workspaceId));
      const started = Object.entries(record?.messageReferences ?? {}).filter(([, reference]) =>
        isMomentAction(reference),
      );
      // Leaves before the login is read when there is nothing to resume.
      if (!record || !home.moments || started.length === 0) return;
      const scope = await currentMomentScope(workspaceId);
      // Takes the last entries in stored order: of 14 started works, the first four are left
      // alone. They are connected one after another.
      for (const [key, reference] of started.slice(-MAX_RESUMED)) {
        const { sessionId, sequence } = readMessageKey(key);
        // Skips a conversation whose end has already been reported, and a message sent under
        // another login than the present one.
        if (reported.has(sessionId) || record.momentWorkLogins[key] !== scope.loginSessionId) continue;
        // The moment or the conversation may be gone.
        await runWithWorkbenchAccess(scope, () =>
          connectMomentWork(scope, reference, sessionId, sequence),
        ).catch(() => undefined);
      }
    },

    readMomentWorkRecord: async (
      expected: MomentWorkScope,
      postId: string,
      actionId: string,
    ): Promise<MomentWorkRecord> => {
      await assertMomentScope(expected);
      const { workspaceId } = expected.owner;
      const scope = await frame.scope(workspaceId);
      const record = await frame.store.load(scope);
      const entry = record && momentReferenceEntry(record, postId, actionId);
      // A message sent under another login gives the same error as one that does not exist.
      if (!entry || record.momentWorkLogins[entry.key] !== expected.loginSessionId)
        throw new Error("TODAY_MOMENTS_WORK_RECORD_NOT_FOUND");
      const { sessionId, sequence } = entry;
      const { workbench } = await frame.workbench();
      const session = requireCompanionSession(await workbench.getSession(sessionId), scope);
      // The session must belong to the expected owner, and sessions with `remoteRecord` set are
      // refused.
      if (!sameWorkbenchOwner(expected.owner, session.ownerScope) || session.remoteRecord)
        throw new Error(SCOPE_DENIED);

      const history = await workbench.history(sessionId);
      const messages = history.filter(({ kind }) => kind === "user-message");
      const [message] = messages;
      // The session must still hold exactly the one user message that started the action. After a
      // second message its state and outputs could no longer be assigned to this action, so the
      // whole record is refused.
      if (messages.length !== 1 || message?.sequence !== sequence)
        throw new Error("TODAY_MOMENTS_WORK_TURN_CHANGED");
      const isTerminal = TERMINAL_SESSION_STATES.has(session.state);
      // The last closing entry after the message gives the time at which the work ended.
      const closing = history.findLast(
        ({ kind, sequence: place }) => place > sequence && ["status", "error", "user-stopped"].includes(kind),
      );
      // Also throws when there is no closing entry, as undefined is not a finite number. Without
      // this time `readOutput` could not tell whether a file was changed afterwards.
      if (isTerminal && !Number.isFinite(closing?.at))
        throw new Error("TODAY_MOMENTS_WORK_TERMINAL_UNAVAILABLE");
      const completed = isTerminal ? closing?.at : undefined;

      const outputs = await workbench.outputs(sessionId);
      // Keeps what this message has produced. For a message with sequence 3, an output at 5 counts
      // and one at 2 does not; an output without a sequence is judged by its time against that of
      // the message.
      const files = (outputs?.files ?? []).filter(
        ({ change, historySequence, updatedAt }) =>
          change !== "deleted" &&
          change !== "unknown" &&
          (historySequence === undefined ? updatedAt >= message.at : historySequence >= sequence),
      );
      // Compares by value, so a copy of a listed file is accepted, but one with another path,
      // sequence or update time is not.
      const isListed = (file: WorkbenchOutputFile) =>
        files.some(
          ({ id, path: place, historySequence, updatedAt }) =>
            id === file.id &&
            place === file.path &&
            historySequence === file.historySequence &&
            updatedAt === file.updatedAt,
        );
      const { directory, directoryBookmark, desensitizationEnabled } = session;
      return {
        scope: expected,
        postId,
        actionId,
        sessionId,
        turnSequence: sequence,
        state: session.state,
        files,
        ...present({
          completedAt: completed === undefined ? undefined : new Date(completed).toISOString(),
          desensitizationEnabled,
        }),
        async readFile(file) {
          if (completed === undefined || !isListed(file))
            throw new Error("TODAY_MOMENTS_WORK_OUTPUT_UNAVAILABLE");
          // Checked before the path is resolved and again after the read, so content read across a
          // change of login is not handed over.
          await assertMomentScope(expected);
          const request = { workspaceId, directory, directoryBookmark, path: file.path };
          const resolved = await workbench.resolveResourcePath(request);
          const bytes = await readOutput(resolved, completed);
          await assertMomentScope(expected);
          const fileName = path.basename(resolved);
          return { fileName, mediaType: attachmentUploadMediaType(fileName), bytes };
        },
      };
    },
  };
}

export type MomentWork = ReturnType<typeof momentWork>;
