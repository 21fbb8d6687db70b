import { hasControlCharacter, textOf } from "@corvane/client-sdk/validation/values.ts";

/** The words, times and limits of the client's side of ACP. */

export const ACP_PROTOCOL_VERSION = 1;

/** One budget for all requests that open a session. */
export const ACP_STARTUP_ATTEMPT_TIMEOUT_MS = 30_000;
export const ACP_STARTUP_MAX_ATTEMPTS = 2;
export const ACP_APPROVAL_UPDATE_TIMEOUT_MS = 5000;
export const ACP_CLOSE_REQUEST_TIMEOUT_MS = 1000;
/** A cancelled turn ends within this time, or its connection does. */
export const ACP_CANCEL_GRACE_MS = 3000;
/** How long closing waits for the runtime to exit, and again after each escalation. */
export const ACP_END_WAIT_MS = 2000;

export const MAX_SESSION_AUTHORIZED_ATTACHMENTS = 20;

export const CORVANE_LIST_COMMANDS_METHOD = "corvane/commands/list";
export const CORVANE_KEPT_COMMANDS_METHOD = "corvane/commands/kept";
export const CORVANE_STEER_METHOD = "corvane/session/steer";
export const CORVANE_END_CONNECTORS_METHOD = "corvane/connectors/end";
export const CORVANE_MEMORY_FORGOTTEN_METHOD = "corvane/memory/forgotten";
export const CORVANE_PROXY_CHANGED_METHOD = "corvane/proxy/changed";
export const CORVANE_TIME_ZONE_CHANGED_METHOD = "corvane/time-zone/changed";
export const ACP_CANCEL_REQUEST_METHOD = "$/cancel_request";

export const APPROVAL_CONFIG_ID = "_corvane_approval";

/** Error codes of the client's responses. */
export const METHOD_NOT_FOUND = -32601;
export const REQUEST_FAILED = -32000;

export type RpcId = number | string;

export const isRpcId = (value: unknown): value is RpcId =>
  typeof value === "string"
    ? value !== "" && value.length <= 256 && !hasControlCharacter(value)
    : Number.isSafeInteger(value);

export const isAcpSessionId = textOf(/^[A-Za-z0-9_-]{1,128}$/);

/** The key of a request: a number and a text that reads the same are two requests. */
export const rpcKey = (id: RpcId): string => `${typeof id}:${id}`;

export const permissionRequestId = (id: RpcId): string => `rpc:${rpcKey(id)}`;

export const acpWriteError = (cause: unknown): Error => new Error("WORKBENCH_ACP_WRITE_FAILED", { cause });
