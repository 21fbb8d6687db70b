/*
 * Builds the form actions of the model providers screen on top of the desktop bridge. Each action
 * reads its form, calls the controller and turns the answer into a result with a translated
 * message. The guarded wrapper turns rejections into error results through a handler chosen for
 * the action. Successful changes reach the caller's list through onChanged, either as a function
 * over the latest records or as a request to load again.
 */
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import {
  modelPurposeErrorKey,
  modelUsagePermissionErrorKey,
  moderationTestErrorKey,
  providerFailureKey,
  visualGenerationErrorKey,
} from "@corvane/client-sdk/modelProviders/errorKeys.ts";
import { parseModelReferenceConflict } from "@corvane/client-sdk/modelProviders/references.ts";
import {
  DEFAULT_MODEL_USAGE_PERMISSION,
  MODEL_USAGE_INTENTS,
  parseModelReferenceAffectedSelection,
  parseModelUsagePermission,
} from "@corvane/client-sdk/modelProviders/usagePermission.ts";
import { isOneOf } from "@corvane/client-sdk/validation/values.ts";
import type { Locale, Translate } from "@corvane/localization";
import {
  isSameProvider,
  upsertProviderRecord,
  type ModelProviderAction,
  type ModelProviderActionResult,
  type ModelProviderActions,
  type ProductModelProviderRecord,
} from "@corvane/product-ui/models/records.ts";
import { isVersionConflict } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type {
  ModelProviderDraftInput,
  ModelProviderOutcome,
  ModelProviderRecord,
} from "../../shared/modelProviders/types.ts";
import {
  capabilityFrom,
  configurationInput,
  draftInput,
  flag,
  providerFrom,
  text,
  toProductRecord,
  values,
} from "./formInput.ts";

type Records = readonly ProductModelProviderRecord[];
type Result = ModelProviderActionResult;

export interface ModelProviderActionContext {
  readonly controller: DesktopBridgeApi["modelProviders"];
  readonly workspaceId: string;
  readonly locale: Locale;
  readonly t: Translate;
  /**
   * Used to find the stored settings for a test. Changes don't start from this snapshot but go
   * through onChanged, so records that arrived in the meantime aren't lost.
   */
  readonly records: Records;
  /** Applies a change to the latest list. Without one, the list is loaded again. */
  readonly onChanged: (change?: (records: Records) => Records) => void;
}

/**
 * The settings that decide whether a form still matches its stored record. A setting that
 * influences a test has to be listed here, or an edit to it would go unnoticed and the old
 * configuration would be tested.
 */
const TESTED_SETTINGS = [
  "baseUrl",
  "modelId",
  "embeddingPath",
  "rerankPath",
  "compatibilityProfile",
  "speechMode",
  "speechLanguage",
  "speechWorkspaceId",
  "speechResourceId",
] as const;

/**
 * Leads from the message key of a failure to the form field to mark, so
 * "models.failure.unreachable" marks baseUrl. Undefined is allowed as a key so that an
 * unrecognized failure can be looked up too, and it marks no field.
 */
const FAILED_FIELDS = new Map<string | undefined, ModelProviderActionResult["field"]>([
  ["models.failure.authentication", "apiKey"],
  ["models.validation.keyForAddress", "apiKey"],
  ["models.failure.unreachable", "baseUrl"],
  ["models.failure.unexpectedResponse", "baseUrl"],
]);

/** Testing the stored configuration for an edited form would report on something else. */
const describes = (draft: ModelProviderDraftInput, { settings }: ProductModelProviderRecord) =>
  draft.credential === "" &&
  TESTED_SETTINGS.every((key) => draft[key] === undefined || draft[key] === settings[key]);

/** The screen's form actions. None of them throws. */
export function createModelProviderActions({
  controller,
  workspaceId,
  locale,
  t,
  records,
  onChanged,
}: ModelProviderActionContext): ModelProviderActions {
  // Relies on the actions being async functions, because then an error thrown while reading the
  // form is a rejection as well and reaches the catch. The handler supplies all but the kind,
  // which is fixed to "error" here.
  const guarded =
    (
      action: ModelProviderAction,
      onFailure: (failure: unknown) => Omit<Result, "kind">,
    ): ModelProviderAction =>
    (form) =>
      action(form).catch((failure: unknown) => ({ kind: "error", ...onFailure(failure) }));

  /** Why the provider could not be used, where its failure is known. */
  const reasonOf = (failure: unknown) => {
    // Accepts a thrown failure as well as the plain message of a completed test. For an unknown
    // failure both properties are undefined.
    const key = providerFailureKey(failure);
    return { detail: key && t(key), field: FAILED_FIELDS.get(key) };
  };
  const operationFailed = (failure: unknown) => {
    // The most specific text wins: first a known purpose error, then the refusal text, then the
    // general message. The refusal is left out when reasonOf has a detail, or the same cause would
    // be told twice.
    const key = modelPurposeErrorKey(failure);
    // What a provider answered follows as the detail.
    const refusal = reasonOf(failure).detail === undefined ? refusalText(failure, t) : undefined;
    return { message: key ? t(key) : (refusal ?? t("models.notice.operationFailed")) };
  };
  // The conflict flag is added only when it applies, so other failures don't carry the property at
  // all.
  const usageFailed = (failure: unknown): Omit<Result, "kind"> => ({
    message: t(modelUsagePermissionErrorKey(failure)),
    ...(isVersionConflict(failure) && { isVersionConflict: true }),
  });

  // Puts the saved record into the latest list and returns the same converted record, so the
  // action's result and the list agree.
  function merge(saved: ModelProviderRecord): ProductModelProviderRecord {
    const record = toProductRecord(saved);
    onChanged((current) => upsertProviderRecord(current, record));
    return record;
  }

  // A conflict is an ordinary answer here, not an exception, and leaves the list untouched.
  // Otherwise building the result also merges the returned provider into the list.
  const switched = (outcome: ModelProviderOutcome, message: string, blocked: string): Result =>
    outcome.kind === "conflict"
      ? { kind: "error", message: blocked, conflict: outcome.conflict }
      : { kind: "success", message, configuration: merge(outcome.provider) };

  return {
    action: guarded(
      async (form) => {
        const capability = capabilityFrom(form);
        const input = configurationInput(form);
        // On a version conflict the newest records of this capability are merged into the list
        // before the failure goes on.
        const saved = await controller
          .configure(workspaceId, providerFrom(form), input, capability)
          .catch(async (failure: unknown) => {
            // What the form doesn't change then follows the newest record.
            if (isVersionConflict(failure))
              for (const record of await controller.list(workspaceId, capability)) merge(record);
            // Thrown again after the refresh, because the save did not happen and the handler
            // below still has to report it.
            throw failure;
          });
        // The merge happens while the result is built, so the list changes only after configure
        // has succeeded.
        return { kind: "success", message: t("models.notice.saved"), configuration: merge(saved) };
      },
      (failure) => {
        // Checked first, so that a stale version is reported with its flag and not as a reference
        // conflict or provider failure.
        if (isVersionConflict(failure)) return { ...operationFailed(failure), isVersionConflict: true };
        const conflict = parseModelReferenceConflict(failure);
        if (conflict) {
          // The same kind of conflict can come from removing a connection or from dropping a model
          // that is in use, and only the message differs.
          const isDeletion = conflict.conflictType === "CONNECTION_DELETE";
          return {
            message: t(
              isDeletion ? "models.references.connectionDeleteBlocked" : "models.references.modelBlocked",
            ),
            conflict,
          };
        }
        // A known visual generation error stands alone with its own text. Other failures combine
        // the general message with the provider's reason and the field to mark.
        const visualKey = visualGenerationErrorKey(failure);
        return visualKey ? { message: t(visualKey) } : { ...operationFailed(failure), ...reasonOf(failure) };
      },
    ),

    toggleAction: guarded(async (form) => {
      // The impact confirmation is passed along with the switch. If the controller answers with a
      // conflict, the result carries it to the screen and the provider keeps its place in the list
      // unchanged.
      const outcome = await controller.setEnabled(
        workspaceId,
        providerFrom(form),
        flag(form, "enabled"),
        capabilityFrom(form),
        text(form, "impactConfirmation"),
      );
      return switched(
        outcome,
        t("models.notice.statusUpdated"),
        t("models.references.providerDisableBlocked"),
      );
    }, operationFailed),

    modelToggleAction: guarded(async (form) => {
      // Works as toggleAction does, but for one model of the provider, so the record merged
      // afterwards is still the whole provider.
      const outcome = await controller.setModelEnabled(
        workspaceId,
        providerFrom(form),
        text(form, "model"),
        flag(form, "enabled"),
        capabilityFrom(form),
        text(form, "impactConfirmation"),
      );
      return switched(outcome, t("models.notice.modelStatusUpdated"), t("models.references.modelBlocked"));
    }, operationFailed),

    deleteAction: guarded(async (form) => {
      const [provider, capability, impact] = [
        providerFrom(form),
        capabilityFrom(form),
        text(form, "impactConfirmation"),
      ];
      const checkOnly = flag(form, "checkOnly");
      // The check and the deletion answer in the same form, so one test for a conflict serves
      // both. The check also needs to know what is to be removed, hence its connection and model
      // fields.
      const outcome = await (checkOnly
        ? controller.checkDeletion(
            workspaceId,
            provider,
            text(form, "connectionId"),
            text(form, "conflictType"),
            text(form, "modelId"),
            values(form, "modelIds"),
            capability,
            impact,
          )
        : controller.deleteProvider(workspaceId, provider, capability, impact));
      if (outcome.kind === "conflict")
        return { kind: "error", message: t("models.references.providerBlocked"), conflict: outcome.conflict };
      // A passed check ends here with an empty message. Going on would take the provider off the
      // list although nothing was deleted.
      if (checkOnly) return { kind: "success", message: "" };
      // Matches on provider and capability together, as one provider can be configured for several
      // capabilities.
      onChanged((current) => current.filter((record) => !isSameProvider(record, { provider, capability })));
      return { kind: "success", message: t("models.notice.providerDeleted"), provider };
    }, operationFailed),

    testAction: guarded(
      async (form) => {
        // Taken before the call, so the latency covers the whole way through the bridge and not
        // only the provider's own answer.
        const start = performance.now();
        const [provider, capability, draft] = [providerFrom(form), capabilityFrom(form), draftInput(form)];
        // May be undefined for a provider that isn't configured yet, and then the draft is tested.
        const stored = records.find((record) => isSameProvider(record, { provider, capability }));
        // Moderation and visual models are tested as a draft even if the form is unchanged. For
        // the others the stored configuration is used when no new key was entered and the tested
        // settings are the same.
        const testsStored =
          capability !== "MODERATION" && capability !== "VISUAL" && stored && describes(draft, stored);
        const { available, message, testedAt } = await (testsStored
          ? controller.test(workspaceId, provider, capability)
          : controller.testDraft(workspaceId, provider, draft, capability));
        // The latency is rounded to whole milliseconds and is at least 1: 0.3 rounds to 0 and
        // becomes 1, while 12.6 becomes 13.
        const facts = { available, testedAt, latencyMs: Math.max(1, Math.round(performance.now() - start)) };
        if (available) return { kind: "success", message: t("models.health.success"), ...facts };
        // Moderation has messages of its own, so neither a provider detail nor a field is added.
        if (capability === "MODERATION")
          return { kind: "warning", message: t(moderationTestErrorKey(message)), ...facts };
        // The message is wrapped in an object to give the lookup the form of a failure. For other
        // capabilities there is no key, and the general text is used below.
        const visualKey = capability === "VISUAL" ? visualGenerationErrorKey({ message }) : undefined;
        // A completed test with a bad outcome is a warning. A call that rejects goes to the
        // handler below, which reports an error and fills in the time itself, since no answer
        // brought one.
        return {
          kind: "warning",
          message: t(visualKey ?? "models.notice.testFailed"),
          ...reasonOf(message),
          ...facts,
        };
      },
      (failure) => ({
        message: t("models.toast.testUnavailable"),
        ...reasonOf(failure),
        available: false,
        testedAt: new Date().toISOString(),
      }),
    ),

    listModelsAction: guarded(
      async (form) => ({
        kind: "success",
        message: "",
        models: await controller.draftModels(
          workspaceId,
          providerFrom(form),
          draftInput(form),
          capabilityFrom(form),
        ),
      }),
      (failure) => ({ message: t("models.toast.syncUnavailable"), ...reasonOf(failure) }),
    ),

    syncAction: guarded(
      async (form) => {
        const [provider, capability] = [providerFrom(form), capabilityFrom(form)];
        // The retain flag counts as set only for the exact text "true", so an absent field means
        // false.
        const { models, visionModels, configuration } = await controller.syncModels(
          workspaceId,
          provider,
          [],
          text(form, "customConnectionId"),
          text(form, "confirmationToken"),
          form.get("retainMissingModels") === "true",
          capability,
        );
        // The catalogue is stored already, so a failed second read is no failure.
        const saved =
          configuration ??
          (await controller.list(workspaceId, capability).catch(() => [])).find(
            (each) => each.provider === provider,
          );
        // If neither the sync nor the second read yields a record, configuration is undefined and
        // the list stays as it is. The synced models and their count are reported all the same.
        return {
          kind: "success",
          message: t("models.notice.syncedCount", { count: models.length }),
          models,
          visionModels,
          configuration: saved && merge(saved),
        };
      },
      (failure) => ({
        message: t(
          visualGenerationErrorKey(failure) ??
            modelPurposeErrorKey(failure) ??
            "models.toast.syncUnavailable",
        ),
        ...reasonOf(failure),
        models: [],
        visionModels: [],
        conflict: parseModelReferenceConflict(failure),
      }),
    ),

    usagePermissionAction: guarded(async (form) => {
      const intent = form.get("intent");
      // Throws on an unknown intent before the controller is called, and usageFailed turns the
      // error into the message for the form.
      if (!isOneOf(intent, MODEL_USAGE_INTENTS)) throw new Error("MODEL_USAGE_PERMISSION_INVALID");
      const [provider, capability] = [providerFrom(form), capabilityFrom(form)];
      // Reading a permission needs no scope in the form, so a default fills the argument. For the
      // other intents the form is parsed first, and an invalid one throws here, before anything is
      // sent.
      const permission =
        intent === "get"
          ? DEFAULT_MODEL_USAGE_PERMISSION
          : parseModelUsagePermission({
              scope: form.get("scope"),
              memberIds: values(form, "memberIds"),
              version: Number(form.get("version")),
            });
      // An absent field is null and falls back to page 1 with 10 entries.
      const [page, limit] = [Number(form.get("page") ?? 1), Number(form.get("limit") ?? 10)];
      // A save asks for a new list whether it succeeded or not, because after a version conflict
      // the list on screen is out of date. The finally step doesn't alter the outcome or the
      // failure.
      const outcome = await controller
        .usagePermission(
          workspaceId,
          provider,
          capability,
          text(form, "modelId"),
          intent,
          permission,
          page,
          limit,
          locale,
        )
        .finally(() => intent === "save" && onChanged());
      // The outcome is spread last, so a permission it brings replaces the one that was sent.
      return { permission, ...outcome };
    }, usageFailed),

    replaceReferencesAction: guarded(async (form) => {
      // Absent reference ids are passed as undefined, which keeps them apart from an empty
      // selection. The affected selection arrives as JSON text, and if it can't be parsed the
      // action ends in usageFailed before the call.
      const { updatedCount } = await controller.replaceReferences(
        workspaceId,
        text(form, "sourceConfigurationId"),
        text(form, "sourceModel"),
        providerFrom(form, "targetProvider"),
        text(form, "targetModel"),
        form.has("referenceIds") ? values(form, "referenceIds") : undefined,
        form.has("affectedSelection")
          ? parseModelReferenceAffectedSelection(JSON.parse(text(form, "affectedSelection")))
          : undefined,
      );
      // The answer gives a count and no records to merge, so the list is loaded again.
      onChanged();
      return {
        kind: "success",
        updatedCount,
        message: t("models.references.batchReplaceSuccess", { count: updatedCount }),
      };
    }, usageFailed),
  };
}
