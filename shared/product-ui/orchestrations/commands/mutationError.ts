/*
 * Turns a failed command into the message that the page shows and the flags that tell the screen
 * what to do next. orchestrationMutationError reads the failure as an API refusal where it can,
 * and hands it to helpers that each contribute a part. messageOf picks the text by the refusal's
 * code, its status and the form's command, and leaves the rest to failureSentence. The other
 * helpers return only the fields that apply, so that they can be spread into one result. Nothing
 * here sends a request or keeps state.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import {
  deserializeOrchestrationApiError,
  type OrchestrationApiError,
} from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import { codeText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import { isFilledText, isRecord, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { Translate } from "@corvane/localization";
import { isMessageKey } from "@corvane/localization/translator.ts";
import { optionalText } from "./formFields.ts";
import { problemMessage } from "./problemMessage.ts";

export interface BatchEnableFailure {
  readonly id: string;
  readonly code: string;
  /**
   * A translated sentence for people, unlike `code`, which stays as the server sent it.
   */
  readonly reason: string;
  readonly name?: string;
  readonly nodeId?: string;
  readonly componentKey?: string;
  readonly path?: string;
  readonly issueCode?: string;
}

export interface MutationFailure {
  readonly message: string;
  /**
   * The refusal itself, set only for an invalid configuration.
   */
  readonly configurationFailure?: Pick<OrchestrationApiError, "code" | "message" | "status" | "details">;
  readonly batchEnableFailures?: readonly BatchEnableFailure[];
  readonly batchEnableTraceId?: string;
  /** Nothing was published, because of the problems that the editor lists. */
  readonly isGraphInvalid?: true;
  /** Somebody else has changed the record meanwhile. */
  readonly isVersionConflict?: true;
  /** The rights of members, one's own too, may have changed. */
  readonly workspaceAccessRecheck?: true;
  /** The trigger is gone already. */
  readonly refreshTriggerPage?: true;
  readonly workspacePolicyVersionConflict?: true;
  readonly workspacePolicyAccessMemberInvalid?: true;
  readonly workspacePolicyWebhookMemberInvalid?: true;
}

/**
 * The order matters: portMessage takes the values apart by position, so a new or moved name must
 * be changed there, too.
 */
const PORT_DETAILS = [
  "sourceName",
  "sourcePort",
  "targetName",
  "targetPort",
  "sourceType",
  "targetType",
] as const;

function portMessage(details: ValueRecord, t: Translate): string {
  const [sourceName, sourcePort, targetName, targetPort, sourceType = "", targetType = ""] = PORT_DETAILS.map(
    (key) => (isFilledText(details[key]) ? details[key] : undefined),
  );
  // The detailed sentence needs all six texts; if a single one is missing or empty, the general
  // one is shown. With them, a name and its port are joined by a dot, as in "Reader.text".
  if (!sourceName || !sourcePort || !targetName || !targetPort || !sourceType || !targetType)
    return t("orchestration.api.portIncompatible");
  return t("orchestration.api.portIncompatibleEdge", {
    source: `${sourceName}.${sourcePort}`,
    target: `${targetName}.${targetPort}`,
    sourceType,
    targetType,
  });
}

function configurationMessage({ issueCode, path }: ValueRecord, t: Translate): string {
  const message = t("orchestration.api.configurationInvalid");
  // The path is mentioned only where a required value is missing; other issues get the general
  // sentence alone.
  return issueCode === "REQUIRED" && isString(path)
    ? `${message} ${t("orchestration.diagnostic.reason.required", { field: path })}`
    : message;
}

const OPTIONAL_TEXTS = ["name", "nodeId", "componentKey", "path", "issueCode"] as const;

/** Which of several orchestrations can't be switched on, and why. */
function batchEnableFeedback(
  { code, details = {} }: OrchestrationApiError,
  t: Translate,
): Partial<MutationFailure> {
  const { failures, traceId } = details;
  // An empty object adds nothing when it is spread into the result, so other refusals pass through
  // here unchanged.
  if (code !== "ORCHESTRATION_BATCH_ENABLE_BLOCKED" || !Array.isArray(failures)) return {};
  const batchEnableFailures = failures.filter(isRecord).flatMap((failure): BatchEnableFailure[] => {
    const { id, code: reasonCode } = failure;
    // An entry without a textual id or code is left out; the others are still listed.
    if (!isString(id) || !isString(reasonCode)) return [];
    // The issue is more exact than the code, so it is tried first: "REQUIRED" gives the key
    // "orchestration.problem.REQUIRED". If neither makes a known key, the general reason is used.
    // Keys are looked up in en-US, whatever language `t` speaks.
    const key = [failure["issueCode"], reasonCode]
      .map((each) => `orchestration.problem.${String(each)}`)
      .find((each) => isMessageKey(each, "en-US"));
    const reason = t(key ?? "orchestration.lifecycle.notRunnable");
    // The double brackets are needed because flatMap removes one level, which leaves the pairs
    // that Object.fromEntries takes. Values that aren't texts are dropped, such as a nodeId of 1.
    const rest = OPTIONAL_TEXTS.flatMap((name) => (isString(failure[name]) ? [[name, failure[name]]] : []));
    return [{ id, code: reasonCode, reason, ...(Object.fromEntries(rest) as object) }];
  });
  return { batchEnableFailures, ...(isString(traceId) && { batchEnableTraceId: traceId }) };
}

/** The line to show for a failed request. Of some refusals only the code has crossed the bridge. */
export function failureSentence(
  failure: unknown,
  t: Translate,
  fallback = t("orchestration.server.operationFailed"),
): string {
  // Comes first, since a broken connection has its own sentence whatever else the failure says.
  if (isNetworkConnectionFailure(failure)) return t("common.error.networkConnection");
  const refusal = deserializeOrchestrationApiError(failure);
  // A message that differs from the code holds real words and is preferred. One that only repeats
  // the code is worthless to people, so the code is translated below.
  if (refusal && refusal.message !== refusal.code) return problemMessage(failure, fallback);
  const code = refusal?.code ?? failureCode(failure) ?? "";
  // Codes with these beginnings have texts of their own, which may use the refusal's details. For
  // others, a general refusal text, if there is one, replaces the fallback.
  return /^(?:ORCHESTRATION|GOVERNANCE|TRIGGER|WORKSPACE)_/.test(code)
    ? codeText(code, t, refusal?.details, fallback)
    : problemMessage(failure, refusalText(code, t) ?? fallback);
}

/** What the screen does about a refusal, besides telling of it. */
function consequences(command: string, code: string | undefined): Partial<MutationFailure> {
  // The same code can come from several commands, so two of the flags are set only while the
  // workspace's policy is saved. The last check, for webhook members, doesn't look at the command.
  // At most one flag is returned.
  const isPolicy = command === "save-workspace-policy";
  if (command === "delete-trigger" && code === "ORCHESTRATION_TRIGGER_NOT_FOUND")
    return { refreshTriggerPage: true };
  if (isPolicy && code === "ORCHESTRATION_POLICY_VERSION_CONFLICT")
    return { workspacePolicyVersionConflict: true };
  if (isPolicy && code === "ORCHESTRATION_ACCESS_MEMBER_INVALID")
    return { workspacePolicyAccessMemberInvalid: true };
  return code === "ORCHESTRATION_WEBHOOK_MEMBER_INVALID" ? { workspacePolicyWebhookMemberInvalid: true } : {};
}

/**
 * Searches within the message instead of comparing it, so the code is found even if other text
 * surrounds it.
 */
const isInvalidGraph = (failure: unknown) =>
  failure instanceof Error && failure.message.includes("ORCHESTRATION_VALIDATION_FAILED");

function messageOf(
  failure: unknown,
  refusal: OrchestrationApiError | undefined,
  form: FormData,
  t: Translate,
) {
  // A failure that isn't a refusal leaves code and status undefined, so the checks on them fail
  // and the later, more general ones decide.
  const { code, status, details = {} } = refusal ?? {};
  const command = optionalText(form, "command");
  // The first match wins, so this has to stand before the check for "enable-batch": a blocked
  // batch with status 400 would otherwise get that less exact sentence.
  if (code === "ORCHESTRATION_BATCH_ENABLE_BLOCKED") return t("orchestration.batch.failure.summary");
  if (code === "ORCHESTRATION_WEBHOOK_CONFIGURATION_ACCESS_DENIED")
    return t("orchestration.settings.webhookConfigurationDenied");
  if (code === "ORCHESTRATION_WEBHOOK_MEMBER_INVALID")
    return t("orchestration.settings.webhookMemberInvalid");
  // Stands before the checks for ports and configurations, so while enabling, a status of 400 is
  // told as a blocked orchestration whatever its code.
  if (command === "enable" && status === 400) {
    const name = form.has("orchestrationName")
      ? optionalText(form, "orchestrationName")
      : t("orchestration.title");
    return t("orchestration.lifecycle.enableBlocked", { name });
  }
  if (command === "enable-batch" && status === 400) return t("orchestration.batch.enableBlocked");
  if (code === "ORCHESTRATION_PORT_INCOMPATIBLE") return portMessage(details, t);
  if (code === "ORCHESTRATION_CONFIGURATION_INVALID") return configurationMessage(details, t);
  if (isInvalidGraph(failure)) return codeText("ORCHESTRATION_VALIDATION_FAILED", t);
  return failureSentence(failure, t);
}

/** What the page shows of a failed command, and does about it. */
export function orchestrationMutationError(failure: unknown, form: FormData, t: Translate): MutationFailure {
  const refusal = deserializeOrchestrationApiError(failure);
  // Denial is known by the status of a refusal or, for an error that carries none, by the code
  // within its message.
  const isDenied =
    refusal?.status === 403 ||
    (failure instanceof Error && failure.message.includes("DESKTOP_ORCHESTRATION_MANAGE_DENIED"));
  // Spreading false or undefined adds no field, so a flag that doesn't apply is absent rather than
  // false, as its type of only `true` demands.
  return {
    message: messageOf(failure, refusal, form, t),
    ...(refusal?.code === "ORCHESTRATION_CONFIGURATION_INVALID" && { configurationFailure: refusal }),
    ...(refusal && batchEnableFeedback(refusal, t)),
    ...consequences(optionalText(form, "command"), refusal?.code),
    ...(isInvalidGraph(failure) && { isGraphInvalid: true }),
    ...(isVersionConflict(refusal ?? failure) && { isVersionConflict: true }),
    ...(isDenied && { workspaceAccessRecheck: true }),
  };
}
