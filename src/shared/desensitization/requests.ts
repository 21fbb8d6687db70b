import {
  governanceOperations,
  type DesensitizationPreference,
  type GovernanceRequest,
} from "@corvane/client-sdk/desensitization/governance.ts";
import type { InstallationOutcome } from "@corvane/client-sdk/desensitization/installation.ts";
import type { DesensitizationFileJob } from "@corvane/client-sdk/desensitization/jobs.ts";
import type {
  DesensitizationResultPage,
  DesensitizationResultPreview,
  DesensitizationResultQuery,
} from "@corvane/client-sdk/desensitization/results.ts";
import type {
  DesensitizationRule,
  DesensitizationRuleMutation,
  DesensitizationRulePage,
  DesensitizationRuleQuery,
  DesensitizationRuleResult,
} from "@corvane/client-sdk/desensitization/rules.ts";
import {
  desensitizationComponents,
  installationModes,
  type DesensitizationComponent,
  type DesensitizationStatus,
} from "@corvane/client-sdk/desensitization/status.ts";
import { fileBatchPurposes } from "@corvane/client-sdk/desensitization/types.ts";
import { hasOnlyKeys, isBoolean, isCount, isOneOf, isString } from "@corvane/client-sdk/validation/values.ts";
import {
  byDefault,
  first,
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
import { readRecord, readString, refusePayload } from "../ipc/payload.ts";

const MAX_GOVERNANCE_REQUEST_LENGTH = 100_000;
const MAX_FINGERPRINT_LENGTH = 1024;

function refuseInput(): never {
  throw new Error("DESENSITIZATION_INPUT_INVALID");
}

function readGovernanceRequest(value: unknown): GovernanceRequest {
  const fields = readRecord(value);
  if (JSON.stringify(fields).length > MAX_GOVERNANCE_REQUEST_LENGTH) refuseInput();
  const operation = readString(fields, "operation");
  return isOneOf(operation, governanceOperations) ? { ...fields, operation } : refuseInput();
}

const readFileCount = (value: unknown) => (isCount(value) && value >= 1 ? value : refusePayload());
const readBatchId = (value: unknown) =>
  isString(value) && /^[0-9a-f-]{36}$/.test(value) ? value : refusePayload();

function readFingerprint(value: unknown): string {
  if (!isString(value)) return refusePayload();
  return value.length <= MAX_FINGERPRINT_LENGTH ? value : refuseInput();
}

/** The service checks the values. */
function readResultQuery(value: unknown): DesensitizationResultQuery {
  const fields = readRecord(value);
  const known = hasOnlyKeys(fields, ["section", "fileId", "replacementId", "page", "pageSize"]);
  return known ? (fields as unknown as DesensitizationResultQuery) : refusePayload();
}

/** A key that holds no value counts as absent. */
const unlessAbsent =
  <Value>(read: (value: unknown) => Value) =>
  (value: unknown) =>
    value === undefined ? undefined : read(value);

const choice =
  <const Value extends string>(allowed: readonly Value[]) =>
  (value: unknown): Value =>
    isOneOf(value, allowed) ? value : refuseInput();

const readId = (value: unknown) => (isString(value) ? value : refusePayload());
const readFlag = (value: unknown) => (isBoolean(value) ? value : refuseInput());

/** The control plane checks what is in it. */
const recordOf = <Value>(value: unknown) => readRecord(value) as Value;

const workspaceId = text("workspaceId");
const jobId = text("jobId");
const requestId = sentAs(
  (id?: string) => id || undefined,
  optional(parsed("requestId", unlessAbsent(readId))),
);

/** Pages find these under `productSettings.desensitization`. */
export const desensitizationRequests = notDerived(
  requestGroup(
    "productSettings",
    {
      governance: request(
        workspaceId,
        first(parsed("request", readGovernanceRequest)),
        requestId,
      ).returns<unknown>(),
      /** Asks the control plane; `localStatus` answers from what this has read. */
      status: request(workspaceId, requestId).returns<DesensitizationStatus>(),
      localStatus: request(workspaceId).returns<DesensitizationStatus>(),
      /** Abandons a `status` or `governance` read that was given this id. */
      cancelRead: request(workspaceId, text("requestId")),

      listRules: request(
        workspaceId,
        byDefault({}, parsed("query", recordOf<DesensitizationRuleQuery>)),
      ).returns<DesensitizationRulePage>(),
      mutateRule: request(
        workspaceId,
        parsed("mutation", recordOf<DesensitizationRuleMutation>),
      ).returns<DesensitizationRuleResult>(),
      saveLocalRules: request(
        workspaceId,
        parsed("rules", (value) => value as readonly DesensitizationRule[]),
      ),
      synchronize: request(workspaceId),
      /** Only switches off what earlier versions had switched on for all files. */
      configure: request(workspaceId, parsed("preference", recordOf<DesensitizationPreference>)),

      /** Returns the batch's id, or nothing when redaction is off; files are then sent without a batch. */
      beginFileBatch: request(
        workspaceId,
        oneOf("purpose", fileBatchPurposes),
        first(parsed("totalFiles", readFileCount)),
        first(optional(parsed("retryBatchId", unlessAbsent(readBatchId)))),
        optional(flag("enabled")),
        optional(text("contextId")),
      ).returns<string | undefined>(),
      finishFileBatch: request(workspaceId, text("batchId"), flag("completed")),
      /** Sent by the bridge for a file method that was given a batch id. */
      invokeFileBatch: request(
        workspaceId,
        text("batchId"),
        text("channel"),
        parsed("payload", readRecord),
      ).returns<unknown>(),

      fileJobs: request(workspaceId).returns<readonly DesensitizationFileJob[]>(),
      fileResults: request(
        workspaceId,
        jobId,
        first(parsed("query", readResultQuery)),
      ).returns<DesensitizationResultPage>(),
      resultPreview: request(workspaceId, jobId, text("fileId")).returns<DesensitizationResultPreview>(),
      acknowledgeFileJob: request(workspaceId, jobId),
      cancelFileJob: request(workspaceId, jobId),
      /** Answers a job's `originalConfirmation`, and with `forAll` those that its other files would ask for. */
      confirmOriginalFile: request(
        workspaceId,
        jobId,
        text("token"),
        first(flag("confirmed")),
        optional(flag("forAll")),
      ),

      install: request(
        workspaceId,
        byDefault("update", first(optional(parsed("mode", unlessAbsent(choice(installationModes)))))),
      ).returns<InstallationOutcome>(),
      checkComponents: request(workspaceId),
      updateComponent: request(
        workspaceId,
        first(parsed("component", choice(desensitizationComponents))),
      ).returns<InstallationOutcome>(),
      cancel: request(
        workspaceId,
        sentAs(
          (component?: DesensitizationComponent) => component || undefined,
          first(optional(parsed("component", unlessAbsent(choice(desensitizationComponents))))),
        ),
      ),
      clearDownloads: request(workspaceId).returns<{ readonly outcome: "cleared" | "empty" }>(),
      uninstall: request(
        workspaceId,
        byDefault(false, first(optional(parsed("clearDownloads", unlessAbsent(readFlag))))),
      ),
      /** True for the first window that asks, so that a notice is shown once. */
      claimComponentNotice: request(workspaceId, first(parsed("fingerprint", readFingerprint)))
        .returns<boolean>()
        .as("claim-notice"),
    },
    "desensitization-",
  ),
);
