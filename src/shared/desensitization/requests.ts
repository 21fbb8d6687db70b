import {
  governanceOperations,
  type GovernanceRequest,
} from "@corvane/client-sdk/desensitization/governance.ts";
import { fileBatchPurposes } from "@corvane/client-sdk/desensitization/types.ts";
import { isCount, isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  flag,
  notDerived,
  oneOf,
  optional,
  parsed,
  request,
  requestGroup,
  sentAs,
  text,
} from "../ipc/contract.ts";
import { readRecord, refusePayload } from "../ipc/payload.ts";

const MAX_GOVERNANCE_REQUEST_LENGTH = 100_000;

function readGovernanceRequest(value: unknown): GovernanceRequest {
  const fields = readRecord(value);
  const { operation } = fields;
  return isOneOf(operation, governanceOperations) &&
    JSON.stringify(fields).length <= MAX_GOVERNANCE_REQUEST_LENGTH
    ? { ...fields, operation }
    : refusePayload();
}

const readFileCount = (value: unknown) => (isCount(value) && value >= 1 ? value : refusePayload());
const readBatchId = (value: unknown) =>
  isString(value) && /^[0-9a-f-]{36}$/.test(value) ? value : refusePayload();

/** Pages find these under `productSettings.desensitization`. */
export const desensitizationRequests = notDerived(
  requestGroup(
    "productSettings",
    {
      governance: request(
        text("workspaceId"),
        parsed("request", readGovernanceRequest),
        sentAs((id?: string) => id || undefined, optional(text("requestId"))),
      ).returns<unknown>(),
      /** Returns the batch's id, or nothing when redaction is off; files are then sent without a batch. */
      beginFileBatch: request(
        text("workspaceId"),
        oneOf("purpose", fileBatchPurposes),
        parsed("totalFiles", readFileCount),
        optional(parsed("retryBatchId", readBatchId)),
        optional(flag("enabled")),
        optional(text("contextId")),
      ).returns<string | undefined>(),
      finishFileBatch: request(text("workspaceId"), text("batchId"), flag("completed")),
      /** Sent by the bridge for a file method that was given a batch id. */
      invokeFileBatch: request(
        text("workspaceId"),
        text("batchId"),
        text("channel"),
        parsed("payload", readRecord),
      ).returns<unknown>(),
    },
    "desensitization-",
  ),
);
