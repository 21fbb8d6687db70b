/*
 * Turns submitted forms into API calls for triggers, the workspace policy, cleanup and shared
 * variables, and answers with a translated message. Two tables map form names to handlers; those
 * in the second can also take the id of the orchestration being edited. Required fields and
 * choices are checked before the call that changes anything. A success is returned after reload
 * has finished, except for deleting a trigger, which asks for a page refresh in its result, and
 * for the database test, which doesn't reload. Failures go to the caller as they are thrown, apart
 * from a lost connection while a secret is rotated.
 */
import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import {
  COST_LIMIT_ACTIONS,
  EXECUTION_DISPLAYS,
  MICROS_PER_USD,
  NOTIFICATION_SCOPES,
  readOrchestrationAssistantModels,
  UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY,
  UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY,
  type OrchestrationPolicySettings,
  type OrchestrationPolicyWrite,
} from "@corvane/client-sdk/orchestrations/governance/policy.ts";
import {
  TRIGGER_MISFIRE_POLICIES,
  TRIGGER_TYPES,
  type OrchestrationTrigger,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { KEPT_SECRET } from "@corvane/client-sdk/orchestrations/governance/variables.ts";
import { isOneOf, isString, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { flagField, jsonRecordField, numberField, optionalText, requiredText } from "./formFields.ts";
import type { Command, MutationContext, OwnCommand } from "./mutate.ts";

/**
 * Unlike allValues, this keeps empty strings; only file entries are left out.
 */
const texts = (form: FormData, key: string) => form.getAll(key).filter(isString);

/**
 * A blank field throws the required-field code with its key, and a value outside the list throws
 * the trigger code. On success the return type narrows to the listed values.
 */
function requiredChoice<const Value extends string>(form: FormData, key: string, values: readonly Value[]) {
  const value = requiredText(form, key);
  if (isOneOf(value, values)) return value;
  throw new Error("DESKTOP_ORCHESTRATION_TRIGGER_INVALID");
}

/**
 * The part that creating and updating have in common. The caller passes misfirePolicy in because
 * it has already been checked against the allowed values. A blank configuration becomes {} and a
 * blank maxCatchUp becomes 0, but timezone must be filled in.
 */
const triggerChange = (form: FormData, misfirePolicy: (typeof TRIGGER_MISFIRE_POLICIES)[number]) => ({
  configuration: jsonRecordField(form, "configuration"),
  timezone: requiredText(form, "timezone"),
  misfirePolicy,
  maxCatchUp: numberField(form, "maxCatchUp"),
});

/**
 * Leaves the key out when there is no secret, so a result has createdTriggerSecret just when the
 * server sent one.
 */
const secretOf = ({ secret }: { readonly secret?: string | undefined }) =>
  secret === undefined ? {} : { createdTriggerSecret: secret };

/** An orchestration's webhook as the server has it now. */
export async function loadWebhook(
  { api, locale }: MutationContext,
  definitionId: string,
  triggerId: string,
): Promise<OrchestrationTrigger | undefined> {
  // Asks for a single page of the newest 100 webhooks, whatever their status. A trigger that isn't
  // on it gives undefined, and the rotation then keeps the version from its form.
  const order = { sortBy: "createdAt", direction: "descending", page: 1, pageSize: 100 } as const;
  const request = { definitionId, status: "ALL", type: "WEBHOOK", ...order } as const;
  const { items } = await api.loadTriggerPage(request, locale);
  return items.find(({ id }) => id === triggerId);
}

/** Ranges stand on lines of their own, or between commas. */
const rangesIn = (text: string) => [
  ...new Set(
    text
      .split(/[\n\r,]/)
      .map((range) => range.trim())
      .filter(Boolean),
  ),
];

/**
 * A decimal amount times the factor can end in a fraction through floating point, so the product
 * is rounded to whole micros. A blank limit is sent as 0.
 */
const micros = (form: FormData, key: string) => Math.round(numberField(form, key) * MICROS_PER_USD);

/** The host checks what this leaves open. */
function policyOf(form: FormData, t: Translate): OrchestrationPolicyWrite {
  // Throws a translated sentence where requiredChoice throws a code. Blank counts as invalid here,
  // so these selects need a value in each submission.
  const choice = <const Value extends string>(key: string, values: readonly Value[]): Value => {
    const value = optionalText(form, key);
    if (isOneOf(value, values)) return value;
    throw new Error(t("orchestration.server.invalidRequestParameter"));
  };
  const displays = {
    executionDetailDisplay: choice("executionDetailDisplay", EXECUTION_DISPLAYS),
    notificationRecipientScope: choice("notificationRecipientScope", NOTIFICATION_SCOPES),
    costLimitAction: choice("costLimitAction", COST_LIMIT_ACTIONS),
  };
  // Without the field, models stays undefined, which differs from an empty list. A field that is
  // present must hold JSON, since even blank text makes JSON.parse throw.
  const models = form.has("assistantAllowedModels")
    ? readOrchestrationAssistantModels(JSON.parse(optionalText(form, "assistantAllowedModels")))
    : undefined;
  // The order of the spreads matters, as later keys win. The unrestricted defaults come first,
  // keptRules is laid over them and over the keys above, and the numbers, ranges and cost limits
  // below replace whatever keptRules says about them. Moving keptRules to the end would let old
  // rules undo the user's edits to those fields.
  return {
    ...displays,
    accessScope: optionalText(form, "accessScope") as OrchestrationPolicySettings["accessScope"],
    accessMemberIds: texts(form, "accessMemberIds"),
    webhookConfigurationScope: optionalText(
      form,
      "webhookConfigurationScope",
    ) as OrchestrationPolicySettings["webhookConfigurationScope"],
    webhookMemberIds: texts(form, "webhookMemberIds"),
    assistantEnabled: flagField(form, "assistantEnabled"),
    // Without a value the key crosses all the same.
    assistantAllowedModels: models && [...models],
    debugEnabled: flagField(form, "debugEnabled"),
    debugVisibilityScope: optionalText(form, "debugVisibilityScope") === "ADMINS" ? "ADMINS" : "EDITORS",
    notifyOnSuccess: flagField(form, "notifyOnSuccess"),
    notifyOnFailure: flagField(form, "notifyOnFailure"),
    notifyOnTimeout: flagField(form, "notifyOnTimeout"),
    webhooksEnabled: flagField(form, "webhooksEnabled"),
    publishManagersOnly: flagField(form, "publishManagersOnly"),
    autoActivatePublishedVersion: flagField(form, "autoActivatePublishedVersion"),
    ...UNRESTRICTED_ORCHESTRATION_GENERATION_POLICY,
    ...UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY,
    externalHostAllowlist: [...UNRESTRICTED_ORCHESTRATION_SECURITY_POLICY.externalHostAllowlist],
    ...(parseJson(optionalText(form, "keptRules")) as Partial<OrchestrationPolicySettings> | undefined),
    defaultTimeoutSeconds: numberField(form, "defaultTimeoutSeconds"),
    maxConcurrentRuns: numberField(form, "maxConcurrentRuns"),
    defaultRetryCount: numberField(form, "defaultRetryCount"),
    runRetentionDays: numberField(form, "runRetentionDays"),
    debugRetentionDays: numberField(form, "debugRetentionDays"),
    snapshotRetentionDays: numberField(form, "snapshotRetentionDays"),
    maxRunDurationSeconds: numberField(form, "maxRunDurationSeconds"),
    maxNodeCount: numberField(form, "maxNodeCount"),
    maxLoopIterations: numberField(form, "maxLoopIterations"),
    webhookRateLimitPerMinute: numberField(form, "webhookRateLimitPerMinute"),
    publishedVersionRetention: numberField(form, "publishedVersionRetention"),
    version: numberField(form, "version"),
    webhookSourceCidrs: rangesIn(optionalText(form, "webhookSourceCidrs")),
    perRunCostLimitMicros: micros(form, "perRunCostLimitUsd"),
    monthlyCostLimitMicros: micros(form, "monthlyCostLimitUsd"),
  };
}

/** What starts orchestrations by itself, and what the workspace allows. */
export const governanceCommands: Readonly<Record<string, Command>> = {
  async "create-trigger"({ api, locale, form, reload, t }) {
    // Both choices are checked before the request, so a form with an unknown type or policy
    // creates nothing.
    const type = requiredChoice(form, "triggerType", TRIGGER_TYPES);
    const misfirePolicy = requiredChoice(form, "misfirePolicy", TRIGGER_MISFIRE_POLICIES);
    const definitionId = requiredText(form, "definitionId");
    // A new trigger starts enabled; the form has no say in it here.
    const draft = { definitionId, type, enabled: true, ...triggerChange(form, misfirePolicy) };
    const created = await api.createTrigger(draft, locale);
    await reload();
    // The id, the webhook address and a secret, if there is one, come from the server's answer,
    // since the form can't know them.
    return {
      kind: "success",
      message: t("orchestration.operationCompleted"),
      createdTriggerId: created.trigger.id,
      webhookUrl: created.trigger.webhookUrl,
      ...secretOf(created),
    };
  },
  // Rotates with the version the form was rendered with, unless the form says that this is a
  // repeat. A lost connection leaves open whether the server made the change, so it is answered as
  // unanswered and not as failed.
  async "rotate-trigger-secret"(submission) {
    const { api, locale, form, reload, t } = submission;
    const id = requiredText(form, "triggerId");
    // Reassigned below when a repeat finds a newer version. If the form holds 3 and the lost
    // attempt made 4, the repeat has to send 4.
    let version = numberField(form, "version");
    // The lookup of the webhook is inside the try as well, so losing the connection there gives
    // the same unanswered result as losing it during the rotation.
    try {
      // The attempt whose answer was lost may have made another version.
      if (flagField(form, "isAgain"))
        version = (await loadWebhook(submission, requiredText(form, "definitionId"), id))?.version ?? version;
      const rotated = await api.rotateTriggerSecret(id, version, locale);
      await reload();
      return { kind: "success", message: t("orchestration.operationCompleted"), ...secretOf(rotated) };
    } catch (failure) {
      // Just a lost connection is ambiguous. Any other failure is a definite answer and goes on to
      // the caller.
      if (!isNetworkConnectionFailure(failure)) throw failure;
      // Not awaited: the connection has just failed, and the user's message shouldn't wait for
      // another request.
      void reload();
      // isUnanswered sets this apart from an ordinary error; a repeated form then sends isAgain to
      // have the current version looked up.
      return { kind: "error", message: t("orchestration.triggers.rotationUnanswered"), isUnanswered: true };
    }
  },
  async "update-trigger"({ api, locale, form, reload, t }) {
    const misfirePolicy = requiredChoice(form, "misfirePolicy", TRIGGER_MISFIRE_POLICIES);
    // definitionId is sent only if the form has that field, so leaving it out leaves it out of the
    // change too. A field that is present but blank throws. An absent enabled field reads as
    // false, so the form must state it to keep the trigger on.
    const change = {
      enabled: flagField(form, "enabled"),
      ...triggerChange(form, misfirePolicy),
      ...(form.has("definitionId") && { definitionId: requiredText(form, "definitionId") }),
    };
    // The trigger's id and version identify what is changed and stay outside the change itself. A
    // missing version is sent as 0.
    await api.updateTrigger(requiredText(form, "triggerId"), numberField(form, "version"), change, locale);
    await reload();
    return { kind: "success", message: t("orchestration.operationCompleted") };
  },
  async "delete-trigger"({ api, locale, form, t }) {
    await api.deleteTrigger(requiredText(form, "triggerId"), numberField(form, "version"), locale);
    // Instead of calling reload, the result carries refreshTriggerPage, which leaves fetching the
    // page of triggers to the receiver.
    return { kind: "success", message: t("orchestration.governance.deleted"), refreshTriggerPage: true };
  },
  async "save-workspace-policy"({ api, locale, form, reload, t }) {
    // policyOf runs in full before the request. If a choice is invalid or the models can't be
    // parsed, nothing is saved.
    await api.updateWorkspacePolicy(policyOf(form, t), locale);
    await reload();
    // The new policy may change who has access, so the result also asks for workspace access to be
    // checked again.
    return { kind: "success", message: t("orchestration.settings.saved"), workspaceAccessRecheck: true };
  },
  async "cleanup-expired-data"({ api, locale, reload, t }) {
    // The three counts come from the server and are used only to fill the message. Nothing is read
    // from the form, so the cleanup can't be narrowed from here.
    const { purgedRuns, clearedAttemptSnapshots, clearedEventPayloads } =
      await api.cleanupExpiredData(locale);
    await reload();
    return {
      kind: "success",
      message: t("orchestration.settings.cleanupCompleted", {
        runs: purgedRuns,
        snapshots: clearedAttemptSnapshots,
        events: clearedEventPayloads,
      }),
    };
  },
};

/** The values that a workspace's orchestrations share, as an editor of one of them changes them. */
export const variableCommands: Readonly<Record<string, OwnCommand>> = {
  // Tests the connection without saving or reloading anything. A rejected call passes through as a
  // failure, so reaching the return means that the test succeeded.
  async "test-database-connection"({ api, locale, form, t }) {
    const uri = requiredText(form, "storedValue");
    const id = optionalText(form, "variableId");
    // KEPT_SECRET stands in the field when the user hasn't typed a new value. The variable's id is
    // sent just in that case, and only if the variable already exists; a newly typed URI is tested
    // by itself.
    await api.testDatabaseConnection(uri, uri === KEPT_SECRET && id !== "" ? id : undefined, locale);
    return { kind: "success", message: t("orchestration.variables.databaseTestSucceeded") };
  },
  // Creates or updates, depending on whether the form has a variableId. The saved name also
  // appears in the message, so the user sees it in its stored spelling.
  async "save-variable"({ api, locale, form, reload, t }, orchestrationId) {
    const id = optionalText(form, "variableId");
    // Names are upper-cased before saving: "api_key" is sent as "API_KEY".
    const name = requiredText(form, "variableName").toUpperCase();
    // A blank id adds neither id nor version, which marks the variable as new. Any kind other than
    // SECRET_REFERENCE is sent as VALUE, and storedValue and description may be blank.
    const variable = {
      ...(id !== "" && { id, version: numberField(form, "version") }),
      name,
      kind:
        optionalText(form, "variableKind") === "SECRET_REFERENCE"
          ? ("SECRET_REFERENCE" as const)
          : ("VALUE" as const),
      storedValue: optionalText(form, "storedValue"),
      description: optionalText(form, "variableDescription"),
    };
    await api.saveVariable(orchestrationId, variable, locale);
    await reload();
    return { kind: "success", message: t("orchestration.server.variableSaved", { name }) };
  },
  // Needs the variable's id, but not its name.
  async "delete-variable"({ api, locale, form, reload, t }, orchestrationId) {
    const id = requiredText(form, "variableId");
    const bindingName = optionalText(form, "bindingName");
    // A blank bindingName is falsy, and spreading it adds no key, so the request has bindingName
    // only when the form filled it in.
    const variable = { id, version: numberField(form, "version"), ...(bindingName && { bindingName }) };
    await api.deleteVariable(orchestrationId, variable, locale);
    await reload();
    return { kind: "success", message: t("orchestration.server.variableDeleted") };
  },
};
