/*
 * Deals with a change that was refused because models are still in use. The conflict supplies the
 * references to list and the models to leave out of the possible replacements. Submitting runs
 * `replaceAll` through `useModelAction`, and only when every source model has been replaced does
 * `finish` close the dialog and call the pending `retry`. For `MODEL_SYNC` a second button skips
 * the replacement and retries with `retainMissingModels` set.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { ModelReferenceSummary } from "@corvane/client-sdk/modelProviders/references.ts";
import { isMessageKey } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { toFormData } from "../forms.ts";
import { modelChoices, parseModelChoice } from "../modelChoices.tsx";
import { enabledModels, type ModelProviderAction } from "../records.ts";
import { useModelAction, useModelScreen, type PendingConflict } from "../screenContext.ts";

/**
 * Conflict types that are not listed get the general `modelBlocked` text. The lookup below uses
 * `Object.hasOwn`, so an inherited name such as `toString` does not count as listed.
 */
const REASONS = {
  PROVIDER_DELETE: "models.references.providerBlocked",
  PROVIDER_DISABLE: "models.references.providerDisableBlocked",
  CONNECTION_DISABLE: "models.references.providerDisableBlocked",
  CONNECTION_DELETE: "models.references.connectionDeleteBlocked",
  MODEL_SYNC: "models.references.syncBlocked",
  USAGE_PERMISSION: "models.references.usageBlocked",
} as const;

/** Shows what still uses a model, moves all of it to another, and then repeats the refused change. */
export function ReferenceConflictDialog({
  pending,
  onClose,
}: {
  readonly pending: PendingConflict;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { records, actions, openWorker } = useModelScreen();
  const { run, busy, error } = useModelAction();
  const [target, setTarget] = useState<string>();
  const { conflict, permission, retry } = pending;
  // The defaults let the dialog render when the conflict leaves these parts out.
  const {
    conflictType,
    sourceConfigurationId,
    provider,
    capability = "CHAT",
    models = [],
    references = [],
    total = 0,
  } = conflict;
  // A model is left out only when both its provider and its name match. If provider P loses `m1`,
  // then `m2` of P and an `m1` of another provider both remain. Only enabled models of the same
  // capability are considered.
  const candidates = enabledModels(records, capability).filter(
    ({ record, name }) => record.provider !== provider || !models.includes(name),
  );
  // The keys are built from data, so one may have no message in this locale; `otherwise` is shown
  // then.
  const known = (key: string, otherwise: string) => (isMessageKey(key, locale) ? t(key) : otherwise);
  function nameOf({ id, type, name }: ModelReferenceSummary) {
    if (type === "PURPOSE") return known(`models.purpose.${name}`, name);
    // Only these two types can be opened by `openWorker`, so other references stay plain text.
    if (type !== "AGENT" && type !== "DIGITAL_EMPLOYEE") return name;
    const open = () => {
      // Leaves without calling `retry`, so the refused change is not repeated when the worker is
      // opened.
      onClose();
      openWorker(type, id);
    };
    return <TextButton onClick={open}>{name}</TextButton>;
  }
  const finish = (changes?: Record<string, string>) => {
    // Closes first, so that a new conflict from the retry can open the dialog again with its own
    // references.
    onClose();
    retry(changes);
  };

  /** A replacement has one source model, and a provider may lose several. */
  const replaceAll: ModelProviderAction = async (form) => {
    let count = 0;
    // The set gives one request for each source model, however many references share it:
    // references to `m1`, `m1` and `m2` make two requests.
    for (const sourceModel of new Set(references.map(({ model }) => model))) {
      form.set("sourceModel", sourceModel);
      // Awaited one at a time, because the passes share one form and overwrite its `sourceModel`.
      const result = await actions.replaceReferencesAction(form);
      // Stops at the first error. Replacements already made are not undone here, and the refused
      // change is not retried, since `finish` runs only on success.
      if (result.kind === "error") return result;
      count += result.updatedCount ?? 0;
    }
    return { kind: "success", message: t("models.references.batchReplaceSuccess", { count }) };
  };

  function submit() {
    // Submitting is disabled while `target` is undefined, so the empty string only satisfies the
    // type.
    const { provider: targetProvider, model: targetModel } = parseModelChoice(target ?? "");
    // Set only when a proposed permission was what was refused; it goes along with each
    // replacement request.
    const affectedSelection = permission && JSON.stringify({ permission, excludedReferenceIds: [] });
    run(replaceAll, toFormData({ sourceConfigurationId, targetProvider, targetModel, affectedSelection }), {
      onSuccess: () => finish(),
    });
  }

  // The conflict may list only some of the references: with a `total` of 25 and 20 listed, the
  // last row speaks of 5 more. Row keys join id and model, because one worker can appear with
  // several models.
  return (
    <FormDialog
      title={t("models.references.title")}
      description={t(
        Object.hasOwn(REASONS, conflictType)
          ? REASONS[conflictType as keyof typeof REASONS]
          : "models.references.modelBlocked",
      )}
      submitLabel={t("models.references.replace")}
      submitDisabled={target === undefined}
      busy={busy}
      error={error}
      onSubmit={submit}
      onClose={onClose}
    >
      <ul className="mb-4 max-h-56 divide-y divide-line overflow-y-auto rounded-lg border border-line">
        {references.map((reference) => (
          <li key={`${reference.id} ${reference.model}`} className="flex h-9 items-center gap-2 px-3">
            <Badge>
              {known(`models.references.type.${reference.type}`, t("models.references.type.OTHER"))}
            </Badge>
            <span className="grow truncate">{nameOf(reference)}</span>
            <span className="truncate text-sm text-muted">{plainModelName(reference.model)}</span>
          </li>
        ))}
        {total > references.length && (
          <li className="px-3 py-2 text-sm text-muted">
            {t("models.references.more", { count: total - references.length })}
          </li>
        )}
      </ul>
      {candidates.length > 0 ? (
        <Field label={t("models.references.target")}>
          <Combobox choices={modelChoices(candidates)} value={target} onValueChange={setTarget} />
        </Field>
      ) : (
        <Alert tone="warning" className="mb-3">
          {t("models.references.noTarget")}
        </Alert>
      )}
      {conflictType === "MODEL_SYNC" && (
        <Button onClick={() => finish({ retainMissingModels: "true" })}>
          {t("models.references.retain")}
        </Button>
      )}
    </FormDialog>
  );
}
