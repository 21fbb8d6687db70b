import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { RequestFailure } from "../protocol/connection.ts";
import { ToolFailure, type ToolContext } from "./tool.ts";

/**
 * Sends a reverse request for a tool, and parses its result. The host asks the user nothing: a tool
 * that installs, deletes, creates or sends must call `permits.require` first.
 */
export async function callHost<Result>(
  { turn }: ToolContext,
  method: string,
  params: ValueRecord,
  schema: Schema<Result>,
): Promise<Result> {
  const response = await turn.request(method, params).catch((failure: unknown) => {
    if (!(failure instanceof RequestFailure)) throw failure;
    const { message, details } = failure;
    const hostCode = failureCode(details) ?? failureCode(message);
    throw new ToolFailure("TOOL_FAILED", details ? `${message}: ${details}` : message, hostCode);
  });
  const result = tryParse(schema, response);
  if (result === undefined) throw new ToolFailure("TOOL_FAILED", "The application's response is invalid.");
  return result;
}
