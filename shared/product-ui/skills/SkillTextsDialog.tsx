import { MAX_SKILL_DESCRIPTION_LENGTH, MAX_SKILL_NAME_LENGTH } from "@corvane/client-sdk/skills/manifest.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input, Textarea } from "../components/forms/Input.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useBaseVersion } from "../data/useBaseVersion.ts";
import type { MutationOptions } from "../data/useMutation.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import type { SkillTexts } from "./actions.ts";
import { skillOperationError } from "./errors.ts";

interface SkillTextsDialogProps {
  /** Without it the dialog creates a skill. */
  readonly skill?: SkillTexts & { readonly version: number };
  readonly description?: string | undefined;
  /** For a skill that isn't one of the skills pages. */
  readonly write?: Pick<MutationOptions<void, unknown>, "errors" | "invalidates" | "successMessage">;
  /** The version is the one that the dialog was opened on. */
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
  const [name, setName] = useState(skill?.name ?? "");
  const [description, setDescription] = useState(skill?.description ?? "");
  const successMessage = t(skill ? "skills.detail.saved" : "skills.created");
  const withVersion = useBaseVersion(skill?.version ?? 0);
  const form = useWriteForm(
    () => withVersion((version) => onSave({ name: name.trim(), description }, version)),
    { errors: skillOperationError, successMessage, ...write, onClose },
  );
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
