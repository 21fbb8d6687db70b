/*
 * Edits the workspace's limits on knowledge uploads: which extensions, how large a file and how
 * many files. Local state starts from the policy passed in, and every render hands the edited
 * values to useSharedEdit, which returns the writer that the form runs on submit. The size is held
 * in mebibytes for the input and turned back into bytes when the edited value is built.
 */
import { KNOWLEDGE_FILE_TYPES, type KnowledgeUploadPolicy } from "@corvane/client-sdk/agents/knowledge.ts";
import {
  KNOWLEDGE_SOURCE_MAX_FILE_BYTES,
  KNOWLEDGE_UPLOAD_MAX_FILES,
} from "@corvane/client-sdk/agents/limits.ts";
import { useState } from "react";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAgentsScreen } from "../context.ts";
import { KNOWLEDGE_ERRORS } from "../errors.ts";
import { NumberField } from "../form/NumberField.tsx";
import { agentsWrite } from "../writes.ts";

const MIB = 1024 * 1024;

interface UploadPolicyDialogProps {
  readonly policy: KnowledgeUploadPolicy;
  readonly onClose: () => void;
}

/** What members may upload as knowledge, for all employees of the workspace. */
export function UploadPolicyDialog({ policy, onClose }: UploadPolicyDialogProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [allowedExtensions, setExtensions] = useState(policy.allowedExtensions);
  // Division keeps fractions, so a limit of 1572864 bytes is shown as 1.5. The state is read from
  // the policy on the first render only, and a later policy prop leaves the typed values alone.
  const [maxMegabytes, setMegabytes] = useState(policy.maxFileBytes / MIB);
  const [maxFiles, setMaxFiles] = useState(policy.maxFiles);
  // The product is rounded because a typed fraction rarely gives whole bytes: 0.1 MiB is 104857.6
  // and becomes 104858.
  const write = useSharedEdit(
    policy,
    { allowedExtensions, maxFileBytes: Math.round(maxMegabytes * MIB), maxFiles },
    {
      // Uses the same three keys as the edited value and the labels, so a new policy field has to
      // be added in all of these places.
      fieldsOf: (shown) => ({
        allowedExtensions: shown.allowedExtensions,
        maxFileBytes: shown.maxFileBytes,
        maxFiles: shown.maxFiles,
      }),
      reloads: agentsWrite.invalidates,
      labels: {
        allowedExtensions: [t("agents.knowledge.policy.types"), (types) => types.join(", ")],
        maxFileBytes: [t("agents.knowledge.policy.size"), (bytes) => String(bytes / MIB)],
        maxFiles: t("agents.knowledge.policy.files"),
      },
    },
  );
  // The expected version comes from the writer's callback, along with the fields to save, and not
  // from the policy prop.
  const form = useWriteForm(
    () =>
      write((fields, { version: expectedVersion }) =>
        api.saveKnowledgeUploadPolicy({ ...fields, expectedVersion }),
      ),
    {
      ...agentsWrite,
      successMessage: t("agents.knowledge.policy.saved"),
      errors: KNOWLEDGE_ERRORS,
      onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      size="small"
      title={t("agents.knowledge.policy.title")}
      description={t("agents.knowledge.policy.hint")}
      submitDisabled={allowedExtensions.length === 0}
    >
      <Field label={t("agents.knowledge.policy.types")}>
        <Combobox
          multiple
          value={allowedExtensions}
          onValueChange={setExtensions}
          choices={[...KNOWLEDGE_FILE_TYPES.keys()].map((value) => ({ value, label: value }))}
        />
      </Field>
      <NumberField
        label={t("agents.knowledge.policy.size")}
        min={0.1}
        max={KNOWLEDGE_SOURCE_MAX_FILE_BYTES / MIB}
        step="any"
        value={maxMegabytes}
        onValueChange={setMegabytes}
      />
      <NumberField
        label={t("agents.knowledge.policy.files")}
        min={1}
        max={KNOWLEDGE_UPLOAD_MAX_FILES}
        value={maxFiles}
        onValueChange={setMaxFiles}
      />
    </FormDialog>
  );
}
