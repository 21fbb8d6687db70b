/*
 * Provides two form dialogs for a skill's detail page: one creates an empty file at a typed path,
 * the other replaces the skill's content with picked files. Each wraps its write in `useWriteForm`
 * and spreads the result into `FormDialog`, which ties submission, errors and closing together.
 * Submitting stays disabled until there is a path or a file.
 */
import {
  importMediaType,
  MAX_SKILL_PATH_LENGTH,
  type SkillFileInput,
} from "@corvane/client-sdk/skills/files.ts";
import type { SkillRow } from "@corvane/client-sdk/skills/pageModels.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { serializeSkillUploadFiles } from "../upload/serialize.ts";
import { SkillFilePicker } from "../upload/SkillFilePicker.tsx";
import { skillOperationError } from "../errors.ts";

interface SkillDialogProps {
  readonly skill: SkillRow;
  readonly actions: SkillActions;
  readonly onClose: () => void;
}

export function NewFileDialog({
  onCreate,
  onClose,
}: {
  /**
   * The resolved value is ignored here. A rejection is what counts, as it becomes the error text
   * of the form.
   */
  readonly onCreate: (file: SkillFileInput) => Promise<unknown>;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const [path, setPath] = useState("");
  // The file starts out empty and gets its text later in the editor. Its media type is derived
  // from the path without surrounding blanks.
  const create = () => onCreate({ path, content: "", mediaType: importMediaType(path.trim(), "text/plain") });
  const form = useWriteForm(create, {
    errors: skillOperationError,
    successMessage: t("skills.detail.fileSaved"),
    onClose,
  });
  return (
    <FormDialog
      {...form}
      title={t("skills.detail.newFile")}
      submitLabel={t("common.create")}
      submitDisabled={path.trim() === ""}
    >
      <Field label={t("skills.detail.path")}>
        <Input
          value={path}
          maxLength={MAX_SKILL_PATH_LENGTH}
          spellCheck={false}
          placeholder="scripts/report.py"
          onValueChange={setPath}
        />
      </Field>
    </FormDialog>
  );
}

export function ReplaceDialog({ skill, actions, onClose }: SkillDialogProps) {
  const t = useTranslate();
  const [files, setFiles] = useState<readonly File[]>([]);
  // The files are read on submission, not when they are picked. Because this happens inside the
  // async write, a failure to read them is reported like a failure of the import.
  const form = useWriteForm(
    async () => actions.replaceImport(skill, await serializeSkillUploadFiles(files)),
    {
      // The skill's name is needed for one message: if the package is named `b` and the skill `a`,
      // the text gives `b` as the actual name and `a` as the expected one.
      errors: (failure) => skillOperationError(failure, t, skill.name),
      successMessage: t("skills.detail.replaced"),
      onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      dangerous
      title={t("skills.detail.replaceImport")}
      description={t("skills.detail.replaceDetail", { name: skill.name })}
      submitLabel={t("skills.detail.confirmReplaceImport")}
      submitDisabled={files.length === 0}
    >
      <SkillFilePicker files={files} onChange={setFiles} />
    </FormDialog>
  );
}
