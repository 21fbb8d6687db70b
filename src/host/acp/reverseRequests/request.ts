import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { rpcKey, type RpcId } from "../protocol.ts";
import { readSessionId, refuse, requireRecord } from "../readers.ts";
import type { AcpSession, AcpTurn, RequestKind } from "../state.ts";
import { write, writeBestEffort } from "../connection/wire.ts";
import type { FailureAnswer } from "./failures.ts";

/** What a tool is called with: the turn that asked for it runs, in this session. */
export interface ToolCall {
  readonly session: AcpSession;
  readonly turn: AcpTurn;
  readonly params: ValueRecord;
  /** Fires when nobody needs the answer any more. */
  readonly signal: AbortSignal;
}

/** Something that the client does for the agent. */
export interface ReverseRequest {
  readonly method: string;
  /** Without a kind nothing ends it early. */
  readonly kind?: RequestKind;
  /** The turn doesn't end before the answer. */
  readonly holdsTurn?: true;
  readonly refusals: {
    /** The parameters are none. */
    readonly invalid: string;
    /** It is for another session, or no turn runs. */
    readonly foreign: string;
    /** Its turn ended meanwhile; without this code the answer is given all the same. */
    readonly late?: string;
  };
  readonly serve: (call: ToolCall) => unknown;
  readonly failure: FailureAnswer;
}

/** Serves a request and answers it, whatever comes, once. It works for the session's owner. */
export async function answerRequest(
  session: AcpSession,
  { kind, refusals, serve, failure: answerFailure }: ReverseRequest,
  id: RpcId,
  params: unknown,
): Promise<void> {
  const active = { key: rpcKey(id), kind, controller: new AbortController() };
  const { signal } = active.controller;
  session.activeRequests.add(active);
  try {
    const record = requireRecord(params, refusals.invalid);
    const { turn } = session;
    if (readSessionId(record["sessionId"]) !== session.sessionId || !turn) return refuse(refusals.foreign);
    const result = await serve({ session, turn, params: record, signal });
    signal.throwIfAborted();
    // What was made for one turn must not reach the next.
    if (refusals.late && session.turn !== turn) refuse(refusals.late);
    write(session, { id, result: result ?? null });
  } catch (failure) {
    writeBestEffort(session, { id, ...answerFailure(failure, session.turn?.locale) });
  } finally {
    session.activeRequests.delete(active);
  }
}
