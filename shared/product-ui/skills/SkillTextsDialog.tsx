/*
 * Edits the name and description of a skill, or creates one when no skill is given. The inputs
 * live in local state; `useSharedEdit` gets the starting skill and the current texts, and the
 * function it returns runs when `useWriteForm` submits. That ends in `onSave`, with the texts and
 * the version they belong to.
 */
import { MAX_SKILL_DESCRIPTION_LENGTH, MAX_SKILL_NAME_LENGTH } from "@corvane/client-sdk/skills/manifest.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import type { MutationOptions } from "../data/useMutation.ts";
import { useSharedEdit } from "../data/useSharedEdit.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { SkillTexts } from "./actions.ts";
import { skillOperationError } from "./errors.ts";

/**
 * Kept outside the component so that each render passes the same starting object for a new skill.
 */
const NEW_SKILL = { name: "", description: "", version: 0 };
const textsOf = ({ name, description }: SkillTexts): SkillTexts => ({ name, description });

interface SkillTextsDialogProps {
  /** Without it the dialog creates a skill. */
  readonly skill?: SkillTexts & { readonly version: number };
  readonly description?: string | undefined;
  /** For a skill that isn't one of the skills pages. */
  readonly write?: Pick<MutationOptions<void, unknown>, "errors" | "invalidates" | "successMessage">;
  /** The texts are those of that version, but for what the user has changed. */
  readonly onSave: (texts: SkillTexts, version: number) => Promise<unknown>;
  readonly onClose: () => void;
}

export function SkillTextsDialog({
  skill,
  description: hint,
  write,
  onSave,
  onClose,
}: SkillTextsDialogProps) {
  const t = useTranslate();
  // The prop only seeds the state: a `skill` that changes while the dialog is open doesn't
  // overwrite what was typed.
  const [name, setName] = useState(skill?.name ?? "");
  const [description, setDescription] = useState(skill?.description ?? "");
  const successMessage = t(skill ? "skills.detail.saved" : "skills.created");
  // The order counts: `write` replaces the default errors and message, and `onClose` is added
  // last.
  const options = { errors: skillOperationError, successMessage, ...write, onClose };
  // Only the name is trimmed, so " Notes " is saved as "Notes"; the description goes out as typed.
  const save = useSharedEdit(
    skill ?? NEW_SKILL,
    { name: name.trim(), description },
    {
      fieldsOf: textsOf,
      labels: { name: t("common.name"), description: t("common.description") },
      reloads: options.invalidates ?? [],
    },
  );
  // Take the version from this argument, not from `skill`, so that it matches the texts handed
  // over with it.
  const form = useWriteForm(() => save((texts, { version }) => onSave(texts, version)), options);
  return (
    <FormDialog
      {...form}
      title={t(skill ? "skills.detail.edit" : "skills.create")}
      description={hint}
      submitLabel={t(skill ? "common.save" : "common.create")}
      submitDisabled={name.trim() === ""}
    >
      <Field label={t("common.name")}>
        <Input value={name} maxLength={MAX_SKILL_NAME_LENGTH} onValueChange={setName} />
      </Field>
      <Field label={t("common.description")} description={t("skills.descriptionHint")}>
        <Textarea
          rows={4}
          value={description}
          maxLength={MAX_SKILL_DESCRIPTION_LENGTH}
          onValueChange={setDescription}
        />
      </Field>
    </FormDialog>
  );
}
