import { hasControlCharacter, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { isAcpSessionId, isRpcId, type RpcId } from "./protocol.ts";

/**
 * Readers for all that the agent runtime sends. Each gives the value, or throws the code that it was
 * given; lengths count UTF-16 code units.
 */

export const refuse = (code: string): never => {
  throw new Error(code);
};

/** Line breaks and tabs are fine in texts. */
// oxlint-disable-next-line no-control-regex
const PROTOCOL_CONTROL = /[\u0000\u000b\u000c\u000e-\u001f\u007f]/;

export const requireRecord = (value: unknown, code: string): ValueRecord =>
  isRecord(value) ? value : refuse(code);

export function readProtocolString(value: unknown, maximum: number, code: string): string {
  const isString = typeof value === "string" && value.length > 0 && value.length <= maximum;
  return isString && !PROTOCOL_CONTROL.test(value) ? value : refuse(code);
}

export const readProtocolText = (value: unknown, code: string): string =>
  readProtocolString(value, Infinity, code);

export function readProtocolIdentifier(value: unknown, maximum: number, code: string): string {
  const text = readProtocolString(value, maximum, code);
  return hasControlCharacter(text) ? refuse(code) : text;
}

export const readOptionalProtocolIdentifier = (
  value: unknown,
  maximum: number,
  code: string,
): string | undefined =>
  value === undefined || value === null ? undefined : readProtocolIdentifier(value, maximum, code);

export const readProtocolBoolean = (value: unknown, code: string): boolean =>
  typeof value === "boolean" ? value : refuse(code);

export function protocolInteger(value: unknown, minimum: number, maximum: number, code: string): number {
  const isInteger = typeof value === "number" && Number.isSafeInteger(value);
  return isInteger && value >= minimum && value <= maximum ? value : refuse(code);
}

export const readSessionId = (value: unknown): string =>
  isAcpSessionId(value) ? value : refuse("WORKBENCH_ACP_SESSION_INVALID");

export const readRpcId = (value: unknown): RpcId =>
  isRpcId(value) ? value : refuse("WORKBENCH_ACP_REQUEST_ID_INVALID");

/** The model of an agent that work is passed on to; without a name it is the workspace's usual one. */
export const readAgentRunModel = (value: unknown): string =>
  value === "" ? value : readProtocolString(value, 128, "WORKBENCH_ACP_AGENT_RUN_INVALID").trim();
