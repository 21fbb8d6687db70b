/*
 * Sends JSON-RPC messages to an agent over its stdin, one per line, and matches the responses to
 * the requests that wait for them. A request keeps its promise's resolvers in session.pending
 * under a new id, until receiveResponse, its timer or rejectPending settles it. Whichever comes
 * first also removes the entry, so a later one finds nothing to settle. Messages that nobody waits
 * for go through writeBestEffort, which hands a failure to the session instead of throwing it.
 */
import { isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { workbenchAcpRemoteError } from "../../../main/workbench/sessions/workbenchFailures.ts";
import { acpWriteError, rpcKey, type RpcId } from "../protocol.ts";
import { readRpcId, refuse } from "../readers.ts";
import type { AcpSession, PendingRequest } from "../state.ts";

/** A connection that is being closed on purpose may refuse what comes late. */
export function failWrite(session: AcpSession, cause: unknown): void {
  if (!session.closing) session.fail(acpWriteError(cause));
}

function requireConnection({ ended, child }: AcpSession): void {
  if (ended || !child.stdin.writable) throw new Error("WORKBENCH_ACP_CONNECTION_CLOSED");
}

/** Sends one message; fails when the connection can't take it. */
export function write(session: AcpSession, message: object): void {
  requireConnection(session);
  // JSON.stringify escapes line breaks inside strings, so the newline at the end is the only one
  // and marks where the message stops. The stream reports a failure after this method has
  // returned, which is why the callback gives it to the session.
  session.child.stdin.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`, (failure) => {
    if (failure) failWrite(session, failure);
  });
}

/** For what nobody waits for. */
export function writeBestEffort(session: AcpSession, message: object): void {
  try {
    write(session, message);
  } catch (failure) {
    failWrite(session, failure);
  }
}

export const respondBestEffort = (session: AcpSession, id: RpcId, result: object): void =>
  writeBestEffort(session, { id, result });

export const notify = (session: AcpSession, method: string, params: object): void =>
  writeBestEffort(session, { method, params });

interface TimeLimit {
  readonly milliseconds: number;
  readonly message?: string;
}

/** Without a timeout, the request waits as long as the connection lasts. */
export async function request(
  session: AcpSession,
  method: string,
  params: object,
  limit?: TimeLimit,
): Promise<unknown> {
  // Checked before an id is used or a timer started, so a closed connection leaves nothing behind.
  requireConnection(session);
  const id = session.nextRequestId++;
  const response = Promise.withResolvers<unknown>();
  const timer =
    limit &&
    setTimeout(() => {
      const message = limit.message ?? `WORKBENCH_ACP_OPERATION_TIMEOUT: method=${method}`;
      takePending(session, id)?.reject(new Error(message));
    }, limit.milliseconds);
  // Registered before the write, so that an answer finds its entry however soon it comes.
  session.pending.set(rpcKey(id), { resolve: response.resolve, reject: response.reject, timer });
  try {
    write(session, { id, method, params });
  } catch (failure) {
    // The caller gets the failure from the throw, so the entry and its timer must go: nobody holds
    // the promise they would reject.
    takePending(session, id);
    throw failure;
  }
  return response.promise;
}

/** The requests that open a session share one budget, so that none of them gets a fresh one. */
export function startupRequest(session: AcpSession, method: string, params: object): Promise<unknown> {
  // With 800 ms left the request gets 800; once the deadline has passed it still gets 1, not a
  // negative delay.
  return request(session, method, params, {
    milliseconds: Math.max(1, session.startupDeadlineMs - performance.now()),
    message: `WORKBENCH_ACP_STARTUP_TIMEOUT: method=${method}`,
  });
}

function takePending(session: AcpSession, id: RpcId): PendingRequest | undefined {
  const key = rpcKey(id);
  const pending = session.pending.get(key);
  clearTimeout(pending?.timer);
  session.pending.delete(key);
  return pending;
}

/** A response with no pending request is ignored. */
export function receiveResponse(session: AcpSession, message: ValueRecord): void {
  const { id, result, error } = message;
  const hasError = "error" in message;
  // Exactly one of result and error must be there: with both or neither, the two sides of the
  // comparison are equal.
  if (!("id" in message) || hasError === "result" in message) refuse("WORKBENCH_ACP_MESSAGE_INVALID");
  const pending = takePending(session, readRpcId(id));
  if (!pending) return;
  if (!hasError) return pending.resolve(result);
  if (isRecord(error)) return pending.reject(workbenchAcpRemoteError(error));
  const failure = new Error("WORKBENCH_ACP_ERROR_INVALID");
  pending.reject(failure);
  // The waiting request is already rejected; the throw lets the caller know of the malformed
  // message too.
  throw failure;
}

export function rejectPending(session: AcpSession, failure: Error): void {
  for (const { timer, reject } of session.pending.values()) {
    clearTimeout(timer);
    // Handlers of a rejected promise run later, so they can't change the map during this loop.
    reject(failure);
  }
  session.pending.clear();
}
