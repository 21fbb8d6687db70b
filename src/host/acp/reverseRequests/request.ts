import type { UsersOwn } from "@corvane/client-sdk/toolCalls/usersOwn.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { rpcKey, type RpcId } from "../protocol.ts";
import { readSessionId, refuse, requireRecord } from "../readers.ts";
import type { AcpSession, AcpTurn, RequestKind } from "../state.ts";
import { write, writeBestEffort } from "../connection/wire.ts";
import type { ErrorMapper } from "./failures.ts";
import { refuseUsersOwn } from "./usersOwn.ts";

/** The context of a tool call: the requesting turn is running in this session. */
export interface ToolCall {
  readonly session: AcpSession;
  readonly turn: AcpTurn;
  readonly params: ValueRecord;
  /** Aborts when the response is no longer needed. */
  readonly signal: AbortSignal;
}

/** Something that the client does for the agent. */
export interface ReverseRequest {
  readonly method: string;
  /** What it tells or changes of what is the user's own, which may depend on the parameters. */
  readonly usersOwn: UsersOwn | ((params: ValueRecord) => UsersOwn | Promise<UsersOwn>);
  /** Without a kind nothing ends it early. */
  readonly kind?: RequestKind;
  /** The turn doesn't end before the response is sent. */
  readonly holdsTurn?: true;
  /** The agent would wait for ever if even the error response failed, so the connection ends with this code. */
  readonly unanswered?: string;
  readonly refusals: {
    /** The parameters are none. */
    readonly invalid: string;
    /** It is for another session, or no turn runs. */
    readonly foreign: string;
    /** The error code if its turn ended meanwhile; without one the response is sent anyway. */
    readonly late?: string;
  };
  /** Rejects if it can't be served now, whatever it is given: agents ask before they ask people. */
  readonly check?: (call: ToolCall) => Promise<void>;
  readonly serve: (call: ToolCall) => unknown;
  readonly failure: ErrorMapper;
}

export const usersOwnOf = async (
  { usersOwn }: Pick<ReverseRequest, "usersOwn">,
  params: ValueRecord,
): Promise<UsersOwn> => (typeof usersOwn === "function" ? usersOwn(params) : usersOwn);

/** Handles a request as the session's owner and always responds exactly once. */
export async function handleRequest(
  session: AcpSession,
  { kind, usersOwn, refusals, serve, failure: mapError }: ReverseRequest,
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
    const refusal = refuseUsersOwn(await usersOwnOf({ usersOwn }, record), { session, turn });
    if (refusal) return write(session, { id, ...refusal });
    const result = await serve({ session, turn, params: record, signal });
    signal.throwIfAborted();
    // What was made for one turn must not reach the next.
    if (refusals.late && session.turn !== turn) refuse(refusals.late);
    write(session, { id, result: result ?? null });
  } catch (failure) {
    writeBestEffort(session, { id, ...mapError(failure, session.turn?.promptLocale) });
  } finally {
    session.activeRequests.delete(active);
  }
}
