/*
 * Provides three dialogs that import skills into a layer: from picked files, from a URL, and from
 * the command line tools found on the user's devices. All of them ask how to resolve conflicts and
 * submit through `useWriteForm` with the shared skill errors. The runtime dialog does more, since
 * it first scans the selected tool for skills and then imports the ticked ones. Its device, scan
 * result and ticked keys belong together, so a change of tool clears the keys.
 */
import type { RunnerDevice } from "@corvane/client-sdk/controlPlane/operations/runnerDevices.ts";
import { SKILL_IMPORT_EXAMPLE } from "@corvane/client-sdk/skills/importSources.ts";
import type {
  SkillHubCategory,
  SkillResolution,
  WritableSkillLayer,
} from "@corvane/client-sdk/skills/records.ts";
import { useState } from "react";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import type { SkillActions } from "../actions.ts";
import { serializeSkillUploadFiles } from "../upload/serialize.ts";
import { SkillFilePicker } from "../upload/SkillFilePicker.tsx";
import { skillOperationError } from "../errors.ts";
import { agentCliKindLabel } from "./agentCliKinds.ts";

/**
 * Limits how many skills can be ticked for one import. The legend above the list shows the same
 * number, so text and limit cannot drift apart.
 */
const MAX_RUNTIME_IMPORTS = 16;

interface ImportDialogProps {
  readonly layer: WritableSkillLayer;
  readonly actions: SkillActions;
  readonly onClose: () => void;
}

function SkillConflictResolutionField(props: {
  readonly value: SkillResolution;
  readonly onValueChange: (value: SkillResolution) => void;
  /**
   * Set only by the runtime dialog, where one import can cover several skills and leaving out a
   * single one makes sense.
   */
  readonly includeSkip?: boolean;
}) {
  const t = useTranslate();
  // The const assertions keep the values as literals such as `"FAIL"`. Widened to `string`, they
  // would no longer fit `SkillResolution`.
  const choices = [
    { value: "FAIL", label: t("skills.conflict.fail") },
    { value: "REPLACE", label: t("skills.conflict.replace") },
    { value: "RENAME", label: t("skills.conflict.rename") },
    ...(props.includeSkip ? [{ value: "SKIP", label: t("skills.conflict.skip") } as const] : []),
  ] as const;
  return (
    <Field label={t("skills.conflictLabel")}>
      <Select value={props.value} onValueChange={props.onValueChange} choices={choices} />
    </Field>
  );
}

export function UploadDialog({
  layer,
  categories,
  actions,
  onClose,
}: ImportDialogProps & { readonly categories: readonly SkillHubCategory[] }) {
  const t = useTranslate();
  const [files, setFiles] = useState<readonly File[]>([]);
  // `FAIL` is preselected, so replacing or renaming takes a deliberate choice by the user.
  const [resolution, setResolution] = useState<SkillResolution>("FAIL");
  // Stays undefined unless a category is picked. The field appears only in the workspace layer and
  // only if categories exist, so other uploads pass undefined.
  const [categoryId, setCategoryId] = useState<string>();
  const isHub = layer === "WORKSPACE";
  // Serializing is part of the write: the picked files are read on submission, and a failure there
  // shows up in the form like one from the import.
  const form = useWriteForm(
    async () =>
      actions.importUploaded({ layer, resolution }, await serializeSkillUploadFiles(files), categoryId),
    {
      errors: skillOperationError,
      successMessage: t(isHub ? "skills.skillHub.submittedNotice" : "skills.uploaded"),
      onClose,
    },
  );
  return (
    <FormDialog
      {...form}
      title={t(isHub ? "skills.skillHub.uploadToHub" : "skills.importUpload")}
      description={t(isHub ? "skills.skillHub.uploadDescription" : "skills.trustHint")}
      submitLabel={t(isHub ? "skills.skillHub.uploadToHub" : "skills.import")}
      submitDisabled={files.length === 0}
    >
      <SkillFilePicker files={files} onChange={setFiles} />
      {isHub && categories.length > 0 && (
        <Field label={t("skills.skillHub.category")}>
          <Select
            value={categoryId}
            onValueChange={setCategoryId}
            placeholder={t("skills.skillHub.noCategory")}
            choices={categories.map(({ id, name }) => ({ value: id, label: name }))}
          />
        </Field>
      )}
      <SkillConflictResolutionField value={resolution} onValueChange={setResolution} />
    </FormDialog>
  );
}

export function UrlDialog({ layer, actions, onClose }: ImportDialogProps) {
  const t = useTranslate();
  const [source, setSource] = useState("");
  const [resolution, setResolution] = useState<SkillResolution>("FAIL");
  // Unlike in the upload dialog, an empty input does not disable the submit button. The source
  // goes to `importUrl` as typed, and a refusal comes back through `skillOperationError`, which
  // has a text for a missing URL.
  const form = useWriteForm(() => actions.importUrl({ layer, resolution }, source), {
    errors: skillOperationError,
    successMessage: t("skills.urlImported"),
    onClose,
  });
  return (
    <FormDialog
      {...form}
      title={t("skills.importUrl")}
      description={t("skills.trustHint")}
      submitLabel={t("skills.import")}
    >
      <Field label={t("skills.url")} description={t("skills.urlHint")}>
        <Input
          value={source}
          inputMode="url"
          spellCheck={false}
          placeholder={SKILL_IMPORT_EXAMPLE}
          onValueChange={setSource}
        />
      </Field>
      <SkillConflictResolutionField value={resolution} onValueChange={setResolution} />
    </FormDialog>
  );
}

/** `devices` are the user's own. */
export function RuntimeDialog({
  layer,
  devices,
  actions,
  onClose,
}: ImportDialogProps & { readonly devices: readonly RunnerDevice[] }) {
  const t = useTranslate();
  const format = useFormat();
  // Flattens the online devices into one entry per detected tool. An online device with two tools
  // and an offline one with three give two entries. Combining device ID and protocol keeps the
  // values distinct when two devices have the same tool. Each entry doubles as a choice of the
  // select and as the argument for scanning and importing.
  const tools = devices
    .filter(({ status }) => status === "ONLINE")
    .flatMap(({ id, deviceName, detectedTools }) =>
      detectedTools.map(({ protocol }) => ({
        value: `${id}/${protocol}`,
        label: `${deviceName} · ${agentCliKindLabel(protocol)}`,
        runtimeId: id,
        protocolFamily: protocol,
      })),
    );
  const [chosen, setChosen] = useState<string>();
  const [keys, setKeys] = useState<readonly string[]>([]);
  const [resolution, setResolution] = useState<SkillResolution>("FAIL");
  // Derived on every render instead of stored, so the first tool is preselected without an effect,
  // and a chosen tool that disappears gives way to the first one left. Undefined means that no
  // online device has a tool.
  const tool = tools.find(({ value }) => value === chosen) ?? tools[0];
  // The tool's value is part of the key, so each tool has its own scan result. With `staleMs` at 0
  // an earlier result counts as outdated at once, because the skills on a device can change at any
  // time.
  const found = useQuery({
    key: ["runtime-skills", tool?.value],
    // Without a tool the query resolves to an empty list instead of scanning.
    load: async () => (tool ? actions.discoverRuntime(tool) : []),
    staleMs: 0,
  });
  const form = useWriteForm(
    async () => (tool ? actions.importRuntime({ layer, resolution }, tool, keys) : []),
    {
      errors: skillOperationError,
      successMessage: t("skills.runtimeImported"),
      // Some files may have been left out although the import succeeded, so they are named in a
      // warning. A skill `report` that lost `.env` contributes `report/.env`; skills with nothing
      // left out add no entry, and an empty result shows no warning.
      onSuccess(imported) {
        const files = imported.flatMap(({ name, leftOut }) => leftOut.map((path) => `${name}/${path}`));
        if (files.length > 0)
          productToast.warning(t("skills.keyFilesLeftOut", { files: format.list(files) }));
        onClose();
      },
      onClose,
    },
  );
  // Shared by the two empty cases: a scan that found no skills, and no usable device at all.
  const notice = (text: string) => <p className="py-6 text-center text-sm text-muted">{text}</p>;

  // At the limit only the unticked boxes are disabled. With 16 skills ticked a 17th cannot be
  // added, but each ticked one can still be removed, which frees the others again. Submitting
  // needs a tool and at least one ticked skill.
  return (
    <FormDialog
      {...form}
      title={t("skills.importRuntime")}
      submitLabel={t("skills.import")}
      submitDisabled={!tool || keys.length === 0}
    >
      {tool ? (
        <>
          <Field label={t("skills.device")}>
            <Select
              value={tool.value}
              choices={tools}
              onValueChange={(value) => {
                setChosen(value);
                // The keys come from the scan of the previous tool. Kept, they would be submitted
                // together with the new tool, though its list may not contain them.
                setKeys([]);
              }}
            />
          </Field>
          <fieldset className="mb-4 min-w-0">
            <legend className="mb-1.5 text-sm font-medium">
              {t("skills.deviceSkills", { count: MAX_RUNTIME_IMPORTS })}
            </legend>
            <div className="flex h-48 flex-col gap-2.5 overflow-y-auto rounded-md border border-line p-3">
              <AsyncView
                query={found}
                errors={{ fallback: "skills.scanFailed" }}
                empty={notice(t("skills.noDeviceSkills"))}
              >
                {(skills) =>
                  skills.map(({ key, name, description }) => (
                    <Checkbox
                      key={key}
                      checked={keys.includes(key)}
                      disabled={!keys.includes(key) && keys.length >= MAX_RUNTIME_IMPORTS}
                      description={<span className="line-clamp-2">{description}</span>}
                      onCheckedChange={(checked) =>
                        setKeys(checked ? [...keys, key] : keys.filter((each) => each !== key))
                      }
                    >
                      {name}
                    </Checkbox>
                  ))
                }
              </AsyncView>
            </div>
          </fieldset>
          <SkillConflictResolutionField includeSkip value={resolution} onValueChange={setResolution} />
        </>
      ) : (
        notice(t("skills.noDevices"))
      )}
    </FormDialog>
  );
}
