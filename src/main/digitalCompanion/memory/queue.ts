import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { CompanionMemoryEdit } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { failureChain, failureField } from "@corvane/client-sdk/errors/failures.ts";

/** Keeps the edits that the network could not carry, in a file for each member and workspace. */
export interface CompanionMemoryQueue {
  stage(scope: WorkbenchOwnerScope, edit: CompanionMemoryEdit): Promise<{ readonly offlineEdit: "queued" }>;
  status(scope: WorkbenchOwnerScope): Promise<CompanionMemoryQueueStatus>;
  /** Drops conflicts that the user has seen. */
  discard(scope: WorkbenchOwnerScope, keys: readonly string[]): Promise<void>;
  /** Sends what waits, in order. */
  drain(scope: WorkbenchOwnerScope, submit: (edit: CompanionMemoryEdit) => Promise<unknown>): Promise<void>;
}

export interface CompanionMemoryQueueStatus {
  readonly conflicts: readonly string[];
  readonly forgotten: readonly string[];
  /** Every fact that waits to be changed or forgotten. */
  readonly factIds: readonly string[];
}

const NETWORK_CODES = new Set<unknown>([
  "ECONNREFUSED",
  "ECONNRESET",
  "ECONNABORTED",
  "ENETDOWN",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "ETIMEDOUT",
  "ENOTFOUND",
  "EAI_AGAIN",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_SOCKET",
]);
const NETWORK_MESSAGE = /^(?:fetch failed|failed to fetch|network request failed|load failed)$/i;

/** Whether there was no answer at all, so that the request may be sent again. */
export function memoryNetworkFailure(failure: unknown): boolean {
  const chain = failureChain(failure);
  if (chain.some((each) => failureField(each, "status") !== undefined)) return false;
  return chain.some(
    (each) =>
      NETWORK_CODES.has(failureField(each, "code")) ||
      (each instanceof Error && NETWORK_MESSAGE.test(each.message)) ||
      isNetworkConnectionFailure(each),
  );
}
