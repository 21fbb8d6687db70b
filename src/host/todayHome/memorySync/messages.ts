/*
 * Defines the messages between the host and the memory thread, and turns errors into plain objects
 * and back. Both directions use the same pair of functions: the sender flattens the failure, the
 * receiver rebuilds an Error with its status and cause.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";

export interface WireError {
  readonly message: string;
  readonly status?: number;
  readonly cause?: unknown;
}

/**
 * get and update expect a ToWorker answer with the same id, while result or failure ends the
 * exchange.
 */
export type FromWorker =
  | { readonly kind: "get"; readonly id: number }
  | { readonly kind: "update"; readonly id: number; readonly memories: string; readonly version: number }
  | { readonly kind: "result"; readonly value: unknown }
  | { readonly kind: "failure"; readonly error: WireError };

export type ToWorker =
  | { readonly id: number; readonly value: unknown }
  | { readonly id: number; readonly error: WireError };

/** An error loses its own fields between threads, and the synchronisation decides by the status. */
export function todayMemoryWorkerError(failure: unknown): WireError {
  const message = failureField(failure, "message");
  // A status that is not a number is left out below, so the rebuilt error has none either.
  const status = failureField(failure, "status");
  const cause = failureField(failure, "cause");
  return {
    message: isString(message) ? message : "TODAY_COMPANION_MEMORY_SYNC_FAILED",
    ...(typeof status === "number" && { status }),
    ...(cause !== undefined && { cause }),
  };
}

export const restoreTodayMemoryWorkerError = ({ message, status, cause }: WireError): Error =>
  Object.assign(
    new Error(message, cause === undefined ? {} : { cause }),
    status === undefined ? {} : { status },
  );
