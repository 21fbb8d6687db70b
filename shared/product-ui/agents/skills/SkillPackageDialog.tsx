/*
 * Collects the files, name and description of a skill package, for a new skill or to replace the
 * files of an existing one. Each selection is merged with the files chosen so far, then the
 * package's own texts are read in the background as suggestions for the form. Submitting is
 * blocked until that read is done, and while the package has a problem or the name is blank. The
 * files are serialized only on submit.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import { skillUploadSizeIssue } from "@corvane/client-sdk/skills/files.ts";
import { MAX_SKILL_DESCRIPTION_LENGTH, MAX_SKILL_NAME_LENGTH } from "@corvane/client-sdk/skills/manifest.ts";
import type { MessageKey } from "@corvane/localization";
import { useRef, useState } from "react";
import { Alert } from "../../components/feedback/Alert.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { uploadPathOf } from "../../skills/upload/serialize.ts";
import { SkillFilePicker } from "../../skills/upload/SkillFilePicker.tsx";
import { OWNED_SKILL_ERRORS } from "../errors.ts";
import { agentsWrite } from "../writes.ts";
import { mergePackageFiles, readSkillMetadata, serializePackage, type SkillPackage } from "./skillPackage.ts";

interface SkillPackageDialogProps {
  /** The skill whose files the package replaces. */
  readonly replaces?: OwnedSkill;
  readonly successMessage?: string;
  readonly onSave: (skill: SkillPackage) => Promise<unknown>;
  readonly onClose: () => void;
}

export function SkillPackageDialog({ replaces, successMessage, onSave, onClose }: SkillPackageDialogProps) {
  const t = useTranslate();
  const [files, setFiles] = useState<readonly File[]>([]);
  const [metadata, setMetadata] = useState<Awaited<ReturnType<typeof readSkillMetadata>>>();
  /** What the user has typed wins over the package. */
  const [typed, setTyped] = useState<{ name?: string; description?: string }>({ name: replaces?.name });
  // The ref holds the newest selection even before the next render, so a quick second choice
  // merges with the first, and a finished read can tell whether it is outdated.
  const latest = useRef(files);
  // The name of a replaced skill counts as typed, so it wins over the package's. Clearing the
  // field leaves it empty, since ?? falls through only on null or undefined.
  const name = typed.name ?? metadata?.name ?? "";
  const description = typed.description ?? metadata?.description ?? replaces?.description ?? "";
  const sizeIssue = skillUploadSizeIssue(
    files.map((file) => ({ path: uploadPathOf(file), size: file.size })),
  );

  async function select(added: readonly File[]) {
    // For a first selection isSwitched is false, which keeps a name typed before any file was
    // chosen.
    const { files: chosen, isSwitched, replaced } = mergePackageFiles(latest.current, added);
    if (isSwitched) productToast.warning(t("agents.skills.packageSelectionSwitched"));
    else if (replaced > 0) productToast.warning(t("agents.skills.filesReplaced", { count: replaced }));
    // A name given to another package says nothing about this one.
    if (isSwitched) setTyped({ name: replaces?.name });
    latest.current = chosen;
    setFiles(chosen);
    // Dropping the old metadata disables submit until the new read ends.
    setMetadata(undefined);
    const read = await readSkillMetadata(chosen);
    // With reads of A and then B under way, A may finish last. The identity check discards it, so
    // B's texts stay.
    if (latest.current === chosen) setMetadata(read);
  }
  function problem(): MessageKey | undefined {
    if (sizeIssue)
      return sizeIssue === "FILE_TOO_LARGE"
        ? "agents.skills.errorFileTooLarge"
        : "agents.skills.errorPackageTooLarge";
    // Undefined metadata means that no read has finished yet. That gives no warning here;
    // submitDisabled covers it.
    return metadata?.manifestPresent === false ? "agents.skills.errorManifestMissing" : undefined;
  }
  const warning = problem();
  const form = useWriteForm(
    async () => onSave({ name: name.trim(), description, files: await serializePackage(files) }),
    { ...agentsWrite, successMessage, errors: OWNED_SKILL_ERRORS, onClose },
  );

  return (
    <FormDialog
      {...form}
      title={t(replaces ? "agents.skills.replace" : "agents.skills.upload")}
      submitDisabled={!metadata || warning !== undefined || name.trim() === ""}
    >
      <SkillFilePicker files={files} onChange={(chosen) => void select(chosen)} />
      {warning && (
        <Alert tone="warning" className="mb-4">
          {t(warning)}
        </Alert>
      )}
      <Field label={t("common.name")}>
        <Input
          maxLength={MAX_SKILL_NAME_LENGTH}
          value={name}
          onValueChange={(next) => setTyped({ ...typed, name: next })}
        />
      </Field>
      <Field label={t("common.description")} description={t("skills.descriptionHint")}>
        <Textarea
          maxLength={MAX_SKILL_DESCRIPTION_LENGTH}
          value={description}
          onValueChange={(next) => setTyped({ ...typed, description: next })}
        />
      </Field>
    </FormDialog>
  );
}
