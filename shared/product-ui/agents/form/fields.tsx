/*
 * Form fields that edit a `WorkerDraft` they don't own. Each field reads its value from `draft`
 * and reports an edit through `onChange` as a partial draft with just the keys that change, which
 * the parent has to merge. Some edits set two keys at once, because one value would contradict the
 * other if left alone. Choices with the value "" stand for "not set" and reach the draft as
 * undefined.
 */
import type { AgentEditorOptions, AgentModelProvider } from "@corvane/client-sdk/agents/pageData.ts";
import { THINKING_LEVELS, type Agent } from "@corvane/client-sdk/agents/workers.ts";
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import { Button } from "../../components/buttons/Button.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field, FieldMessage } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { MAX_AVATAR_BYTES } from "../../components/identity/avatarFromFile.ts";
import { AvatarUploadButton } from "../../components/identity/AvatarUploadButton.tsx";
import { useShownText } from "../../i18n/useShownText.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { ModelProviderLogo } from "../../models/ModelProviderLogo.tsx";
import { AgentAvatar } from "../AgentAvatar.tsx";
import { activeOnly, treeChoices } from "../choices.tsx";
import type { WorkerDraft } from "./draft.ts";

export interface FieldsProps {
  readonly draft: WorkerDraft;
  /**
   * Takes the changed keys alone. A key that is present with the value undefined means "unset
   * this", so a merge must not skip it.
   */
  readonly onChange: (change: Partial<WorkerDraft>) => void;
}

/** Props for the input of one text of the draft. */
export const bindText = (
  { draft, onChange }: FieldsProps,
  name: "name" | "roleTitle" | "description" | "responsibilities" | "instructions",
) => ({
  value: draft[name] ?? "",
  // An emptied input reports "" rather than undefined, unlike the pickers below.
  onValueChange: (value: string) => onChange({ [name]: value }),
});

/**
 * Shows the picture that saving the draft would lead to: a newly picked one first, then the stored
 * one, then none. The picked file stays in the draft as base64 content, so the preview needs no
 * upload.
 */
export function AvatarField({ draft, onChange, worker }: FieldsProps & { readonly worker?: Agent }) {
  const t = useTranslate();
  const format = useFormat();
  const [error, setError] = useShownText();
  const { avatar, clearAvatar, name, workerKind } = draft;
  const size = format.bytes(MAX_AVATAR_BYTES);
  // `clearAvatar` hides the stored picture at once, although the worker still has it until the
  // draft is saved.
  const stored = clearAvatar ? undefined : worker?.avatarUrl;
  const avatarUrl = avatar ? `data:${avatar.mediaType};base64,${avatar.content}` : stored;
  return (
    <div className="mb-5 flex items-center gap-3">
      <span role="img" aria-label={t("agents.avatar.named", { name })} className="inline-flex">
        <AgentAvatar size="large" agent={{ id: worker?.id ?? "", name, workerKind, avatarUrl }} />
      </span>
      <AvatarUploadButton
        label={t("agents.avatar.upload")}
        onPick={({ upload }) => {
          // Drops the message of an earlier failed pick, which would otherwise replace the hint
          // beside a good picture.
          setError();
          // Picking after a removal must also take back `clearAvatar`, or the draft would hold a
          // new picture and the order to clear it. The remove button sets the same two keys the
          // other way round.
          onChange({ avatar: upload, clearAvatar: false });
        }}
        onEmpty={() => setError((t) => t("digitalEmployees.create.avatarEmpty"))}
        onError={(failure) =>
          setError((t) =>
            t(
              failureCode(failure) === "DESKTOP_PROFILE_AVATAR_SIZE_INVALID"
                ? "digitalEmployees.create.avatarTooLarge"
                : "digitalEmployees.create.avatarInvalidType",
              { size },
            ),
          )
        }
      />
      {avatarUrl && (
        <Button tone="ghost" onClick={() => onChange({ avatar: undefined, clearAvatar: true })}>
          {t("common.remove")}
        </Button>
      )}
      <FieldMessage invalid={error !== undefined}>{error ?? t("agents.avatar.hint", { size })}</FieldMessage>
    </div>
  );
}

export function InstructionsField(props: FieldsProps) {
  const t = useTranslate();
  return (
    <Field label={t("agents.form.instructions")}>
      <Textarea
        autoGrow
        className="max-h-120 min-h-36"
        maxLength={32_000}
        placeholder={t("agents.form.instructionsHint")}
        {...bindText(props, "instructions")}
      />
    </Field>
  );
}

/**
 * Responsibilities are offered for digital employees alone, which matches `draftOf`: it leaves
 * them undefined for other workers.
 */
export function DescriptionFields(props: FieldsProps) {
  const t = useTranslate();
  return (
    <>
      <Field label={t("common.description")}>
        <Textarea
          autoGrow
          maxLength={2000}
          placeholder={t("agents.form.descriptionHint")}
          {...bindText(props, "description")}
        />
      </Field>
      {props.draft.workerKind === "DIGITAL_EMPLOYEE" && (
        <Field label={t("digitalEmployees.responsibilities")}>
          <Textarea autoGrow className="min-h-16" maxLength={4000} {...bindText(props, "responsibilities")} />
        </Field>
      )}
    </>
  );
}

/** An agent's category, or an employee's organization. */
export function GroupField({
  draft,
  onChange,
  options,
}: FieldsProps & { readonly options: Pick<AgentEditorOptions, "categories" | "organizations"> | undefined }) {
  const t = useTranslate();
  const isEmployee = draft.workerKind === "DIGITAL_EMPLOYEE";
  // The same combobox writes one of two draft keys, so reading the value and reporting the change
  // must both go through `name`.
  const name = isEmployee ? "organizationId" : "categoryId";
  // Both lists may still be undefined while the options load, and then just the "none" choice
  // shows. Inactive entries are filtered for categories, not for organizations.
  const groups = treeChoices(isEmployee ? (options?.organizations ?? []) : activeOnly(options?.categories));
  return (
    <Field label={t(isEmployee ? "digitalEmployees.group" : "agents.group")}>
      <Combobox
        value={draft[name] ?? ""}
        choices={[{ value: "", label: t("common.none") }, ...groups]}
        onValueChange={(id) => onChange({ [name]: id || undefined })}
      />
    </Field>
  );
}

export function ModelFields({
  draft,
  onChange,
  providers = [],
  offered,
}: FieldsProps & {
  readonly providers: readonly AgentModelProvider[] | undefined;
  /** The models of the chosen runtime, once they are known. */
  readonly offered: readonly string[] | undefined;
}) {
  const t = useTranslate();
  // A worker names only the model, and runs on the first provider that offers it.
  const models = availableWorkbenchModelOptions(providers).filter(
    (option, index, all) =>
      all.findIndex(({ model }) => model === option.model) === index &&
      (offered?.includes(option.model) ?? true),
  );
  // Searched in the filtered list, so a model that the chosen runtime doesn't offer counts as not
  // found even if a provider has it.
  const chosen = models.find(({ model }) => model === draft.model);
  // An undefined model means the default and is therefore not gone.
  const isGone = draft.model !== undefined && !chosen;
  // A model that is gone still gets a disabled row. Without it the combobox would hold a value
  // that matches none of its choices, and the user couldn't see what has to be replaced.
  const choices = [
    {
      value: "",
      label: t("agents.model.default"),
      description: models.find(({ isDefault }) => isDefault)?.displayName,
    },
    ...(isGone ? [{ value: draft.model, label: plainModelName(draft.model), disabled: true }] : []),
    ...models.map(({ model, displayName, provider }) => ({
      value: model,
      label: displayName,
      icon: <ModelProviderLogo inline provider={provider} />,
    })),
  ];
  // The level already in the draft stays listed even if the model doesn't name it, so the select
  // can show it. Others must be among the model's efforts, compared in lower case: "HIGH" would
  // match "high". With the default model there is no `chosen`, so at most the draft's own level
  // remains, and an empty list disables the select.
  const levels = THINKING_LEVELS.filter(
    (level) => level === draft.thinkingLevel || chosen?.reasoningEfforts.includes(level.toLowerCase()),
  );
  // A new model resets the thinking level in the same change, since the old level may not exist
  // for it.
  return (
    <>
      <Field label={t("agents.model.label")} error={isGone ? t("agents.model.reselect") : undefined}>
        <Combobox
          value={draft.model ?? ""}
          choices={choices}
          onValueChange={(model) => onChange({ model: model || undefined, thinkingLevel: undefined })}
        />
      </Field>
      <Field label={t("desktop.workbench.effort.label")}>
        <Select
          disabled={levels.length === 0}
          value={draft.thinkingLevel ?? ""}
          choices={[
            { value: "", label: t("desktop.workbench.effort.auto") },
            ...levels.map((value) => ({ value, label: t(`agents.thinking.${value}`) })),
          ]}
          onValueChange={(level) => onChange({ thinkingLevel: level || undefined })}
        />
      </Field>
    </>
  );
}
