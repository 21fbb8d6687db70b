/*
 * Checks the values that list, page and transfer requests carry before they are used as typed
 * requests. The filter is rebuilt from its known keys, while page and transfer requests are handed
 * on whole once they have passed. A definition page goes through the page check first and then
 * through the filter check.
 */
import {
  ORCHESTRATION_RUN_MODES,
  ORCHESTRATION_RUN_SOURCES,
  type OrchestrationDefinitionPageRequest,
  type OrchestrationListFilter,
  type OrchestrationTemplatePageRequest,
  type TransferRequest,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import {
  hasExactKeys,
  isDateString,
  isOneOf,
  isString,
  isUuid,
  ownValue,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { readNumber, readRecord, readString, refusePayload } from "../ipc/payload.ts";

const MAX_FILTER_LENGTH = 80;
const MAX_TRANSFER_LENGTH = 5_000_000;

/**
 * Being keyed by the filter's type, this table fails to compile when a filter key has no test. It
 * also decides which keys are read at all.
 */
const filterTests: Readonly<Record<keyof OrchestrationListFilter, (value: string) => boolean>> = {
  actorId: isUuid,
  definitionId: isUuid,
  from: isDateString,
  to: isDateString,
  source: (value) => isOneOf(value, ORCHESTRATION_RUN_SOURCES),
  mode: (value) => isOneOf(value, ORCHESTRATION_RUN_MODES),
};

/** Only the filter's own keys, each of which may be absent. */
export function readOrchestrationListFilter(value: unknown): OrchestrationListFilter {
  const record = readRecord(value);
  const filter = Object.entries(filterTests).flatMap(([key, isValid]) => {
    const entry = record[key];
    if (entry === undefined) return [];
    return isString(entry) && entry.length <= MAX_FILTER_LENGTH && isValid(entry)
      ? [[key, entry] as const]
      : refusePayload();
  });
  // The two dates are compared only after each has passed its own test. Equal moments are refused,
  // and one bound alone is fine.
  const { from, to } = Object.fromEntries(filter);
  if (from && to && Date.parse(from) >= Date.parse(to)) refusePayload();
  // Other keys are dropped rather than refused, which lets a page request with page and pageSize
  // pass through here.
  return Object.fromEntries(filter);
}

function readPageRequest(value: unknown): ValueRecord {
  const record = readRecord(value);
  const pageSize = readNumber(record, "pageSize");
  return readNumber(record, "page") >= 1 && pageSize >= 1 && pageSize <= 100 ? record : refusePayload();
}

export function readDefinitionPageRequest(value: unknown): OrchestrationDefinitionPageRequest {
  const record = readPageRequest(value);
  // Called only for its refusal. The record returned below still holds the page numbers, which the
  // filter's result lacks.
  readOrchestrationListFilter(record);
  return record as unknown as OrchestrationDefinitionPageRequest;
}

export const readTemplatePageRequest = (value: unknown) =>
  readPageRequest(value) as unknown as OrchestrationTemplatePageRequest;

/** What each operation takes besides its name; the control plane checks the contents. */
const transferKeys: Readonly<Record<string, readonly (readonly string[])[]>> = {
  EXPORT: [["ids"]],
  OPTIONS: [["options"]],
  PREVIEW: [["bundle"], ["legacyFile"]],
  IMPORT: [["bundle"], ["bundle", "bindings"]],
};

export function readTransferRequest(value: unknown): TransferRequest {
  const request = readRecord(value);
  const operation = readString(request, "operation");
  const forms = ownValue(transferKeys, operation);
  // An unknown operation has no forms and is refused too. IMPORT passes with bundle alone or with
  // bundle and bindings, but not with bindings alone.
  if (!forms?.some((keys) => hasExactKeys(request, ["operation", ...keys]))) return refusePayload();
  // Counts the characters of the JSON text, not its bytes.
  if (JSON.stringify(request).length > MAX_TRANSFER_LENGTH) refusePayload();
  return request as unknown as TransferRequest;
}
