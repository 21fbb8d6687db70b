import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { CHECK_REQUEST_METHOD } from "@corvane/client-sdk/toolCalls/checkRequest.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { isOneOf, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { TOOL_FAILURE_CODES } from "@corvane/client-sdk/workbench/toolFailures.ts";
import { RequestFailure } from "../protocol/connection.ts";
import { ToolFailure, type ToolContext } from "./tool.ts";

/** For what is to come at a later time. Whoever orders it on a phone expects it there, and may be away until then. */
export const ONLY_IN_APP =
  "It comes in the application on the user's computers, and never on the phone that they are writing from. Tell them so.";

export class HostFailure extends ToolFailure {
  /** Without the general message. */
  readonly reason: string;

  constructor({ message, details }: RequestFailure) {
    super(
      // Why the host refuses a tool where it is used, the user reads as well.
      isOneOf(message, TOOL_FAILURE_CODES) ? message : "TOOL_FAILED",
      details ? `${message}: ${details}` : message,
      failureCode(details) ?? failureCode(message),
    );
    this.reason = details ?? message;
  }
}

export interface HostContext {
  readonly turn: Pick<ToolContext["turn"], "request">;
  readonly signal?: AbortSignal;
}

const send = ({ turn, signal }: HostContext, method: string, params: ValueRecord): Promise<unknown> =>
  turn.request(method, params, signal).catch((failure: unknown) => {
    throw failure instanceof RequestFailure ? new HostFailure(failure) : failure;
  });

/**
 * Fails as `callHost` would where the host doesn't serve the request, such as in a room or on a phone. Whoever asks
 * the user first calls it before that: nobody is asked to allow what is then refused.
 */
export async function checkHost(
  context: HostContext,
  method: string,
  params: ValueRecord = {},
): Promise<void> {
  await send(context, CHECK_REQUEST_METHOD, { method, params });
}

/**
 * Sends a reverse request for a tool, and parses its result. The host asks the user nothing: a tool
 * that installs, deletes, creates or sends must call `permits.require` first.
 */
export async function callHost<Result>(
  context: HostContext,
  method: string,
  params: ValueRecord,
  schema: Schema<Result>,
): Promise<Result> {
  const result = tryParse(schema, await send(context, method, params));
  if (result === undefined) throw new ToolFailure("TOOL_FAILED", "The application's response is invalid.");
  return result;
}
