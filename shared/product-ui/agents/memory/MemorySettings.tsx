/*
 * Displays a digital employee's memory snapshot and memory policy, each with a dialog to edit it.
 * `MemorySettings` remembers which dialog is open and mounts it with the same props it was given.
 * A dialog copies its section into local state, hands the original and the edited values to
 * useSharedEdit, and wraps the resulting `write` in useWriteForm, which supplies the props of the
 * form dialog. The API call receives the fields and the version from `write`, not from the
 * dialog's own state.
 */
import type {
  EmployeeMemoryOverview,
  MemoryPolicyInput,
  MemorySnapshotInput,
} from "@corvane/client-sdk/agents/memory.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Textarea } from "../../components/forms/Input.tsx";
import { linesError } from "../../components/forms/limits.ts";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { may, useAgentsScreen } from "../context.ts";
import { MEMORY_ERRORS } from "../errors.ts";
import { linesOf } from "../form/draft.ts";
import { NumberField } from "../form/NumberField.tsx";
import { agentsWrite } from "../writes.ts";

/**
 * The order matters: in the snapshot dialog the texts, the parsed lists and the error messages are
 * all matched to these names by index.
 */
const SNAPSHOT_LISTS = ["risks", "openQuestions", "nextActions"] as const;
/**
 * Applied to each of the three lists separately, not to their sum.
 */
const LIST_LIMITS = { lines: 100, length: 1000 };

/**
 * Naming the fields one by one drops whatever else the object carries, such as its version. A new
 * editable field has to be added here as well as to the dialog's values and labels.
 */
const snapshotFields = ({
  currentJudgment,
  risks,
  openQuestions,
  nextActions,
  sourceMemoryIds,
}: MemorySnapshotInput): MemorySnapshotInput => ({
  currentJudgment,
  risks,
  openQuestions,
  nextActions,
  sourceMemoryIds,
});

/**
 * Does for the policy what snapshotFields does for the snapshot, and has to stay in step with the
 * values in PolicyDialog.
 */
const policyFields = ({ autoPromoteLowRisk, retentionDays }: MemoryPolicyInput): MemoryPolicyInput => ({
  autoPromoteLowRisk,
  retentionDays,
});

interface MemorySettingsProps {
  readonly worker: Agent;
  readonly memory: EmployeeMemoryOverview;
}

type DialogProps = MemorySettingsProps & { readonly onClose: () => void };

/**
 * The snapshot is copied into state only on mounting. MemorySettings mounts the dialog anew at
 * each opening, so abandoned edits are gone the next time, and a reload while it is open does not
 * overwrite what has been typed.
 */
function SnapshotDialog({ worker, memory: { snapshot, memories }, onClose }: DialogProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [currentJudgment, setJudgment] = useState(snapshot.currentJudgment);
  // Each list is edited as one text with an entry per line, so the entries "a" and "b" become "a",
  // a line break and "b".
  const [lists, setLists] = useState(SNAPSHOT_LISTS.map((name) => snapshot[name].join("\n")));
  // A memory that has been invalidated since can no longer be a source.
  const [sourceMemoryIds, setSources] = useState(
    snapshot.sourceMemoryIds.filter((id) => memories.some((each) => each.id === id)),
  );
  // Turns the texts back into lists on each render. `lists` always has three entries, so the
  // defaults never take effect and only keep undefined out of the types.
  const [risks = [], openQuestions = [], nextActions = []] = lists.map(linesOf);
  // Checks the parsed lines rather than the raw text. An entry here shows at the field with the
  // same index and also blocks submitting.
  const problems = [risks, openQuestions, nextActions].map((lines) => linesError(lines, LIST_LIMITS, t));
  const inLines = (lines: readonly string[]) => lines.join("\n");
  // A label given as a pair also says how to put the value into words. Source ids would mean
  // nothing to a reader, so they become the summaries of the matching memories, in the order of
  // `memories`. An id without a match adds no line.
  const write = useSharedEdit(
    snapshot,
    { currentJudgment, risks, openQuestions, nextActions, sourceMemoryIds },
    {
      fieldsOf: snapshotFields,
      reloads: agentsWrite.invalidates,
      labels: {
        currentJudgment: t("agents.memory.snapshot.currentJudgment"),
        risks: [t("agents.memory.snapshot.risks"), inLines],
        openQuestions: [t("agents.memory.snapshot.openQuestions"), inLines],
        nextActions: [t("agents.memory.snapshot.nextActions"), inLines],
        sourceMemoryIds: [
          t("agents.memory.snapshot.sources"),
          (ids) => inLines(memories.filter(({ id }) => ids.includes(id)).map(({ summary }) => summary)),
        ],
      },
    },
  );
  // The version sent is the one `write` passes to the callback. Taking `snapshot.version` instead
  // would tie the save to the props of this render.
  const form = useWriteForm(
    () => write((fields, { version }) => api.updateMemorySnapshot(worker.id, version, fields)),
    {
      ...agentsWrite,
      successMessage: t("agents.memory.notice.snapshotSaved"),
      errors: MEMORY_ERRORS,
      onClose,
    },
  );
  // `lists.with` returns a copy with one text replaced. That gives React a new array to notice and
  // leaves the other texts at their index.
  return (
    <FormDialog
      {...form}
      size="large"
      title={t("agents.memory.snapshot.title")}
      submitDisabled={problems.some(Boolean)}
    >
      <Field label={t("agents.memory.snapshot.currentJudgment")}>
        <Textarea maxLength={8000} value={currentJudgment} onValueChange={setJudgment} />
      </Field>
      {SNAPSHOT_LISTS.map((name, index) => (
        <Field key={name} label={t(`agents.memory.snapshot.${name}`)} error={problems[index]}>
          <Textarea
            autoGrow
            placeholder={t("agents.form.onePerLine")}
            value={lists[index]}
            onValueChange={(text) => setLists(lists.with(index, text))}
          />
        </Field>
      ))}
      <Field label={t("agents.memory.snapshot.sources")}>
        <Combobox
          multiple
          value={sourceMemoryIds}
          onValueChange={setSources}
          choices={memories.map(({ id, summary }) => ({ value: id, label: summary }))}
        />
      </Field>
    </FormDialog>
  );
}

/**
 * Follows the same path as the snapshot dialog, but both values go into the form and out to the
 * API unparsed, so the labels need no function beside them.
 */
function PolicyDialog({ worker, memory: { policy }, onClose }: DialogProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [autoPromoteLowRisk, setAutoPromote] = useState(policy.autoPromoteLowRisk);
  const [retentionDays, setRetention] = useState(policy.retentionDays);
  const write = useSharedEdit(
    policy,
    { autoPromoteLowRisk, retentionDays },
    {
      fieldsOf: policyFields,
      reloads: agentsWrite.invalidates,
      labels: {
        autoPromoteLowRisk: t("agents.memory.policy.autoPromote"),
        retentionDays: t("agents.memory.policy.retention"),
      },
    },
  );
  const form = useWriteForm(
    () => write((fields, { version }) => api.updateMemoryPolicy(worker.id, version, fields)),
    { ...agentsWrite, successMessage: t("agents.memory.notice.policySaved"), errors: MEMORY_ERRORS, onClose },
  );
  return (
    <FormDialog {...form} size="small" title={t("agents.memory.policy.title")}>
      <NumberField
        label={t("agents.memory.policy.retention")}
        min={1}
        max={3650}
        value={retentionDays}
        onValueChange={setRetention}
      />
      <Checkbox checked={autoPromoteLowRisk} onCheckedChange={setAutoPromote}>
        {t("agents.memory.policy.autoPromote")}
      </Checkbox>
    </FormDialog>
  );
}

export function MemorySettings(props: MemorySettingsProps) {
  const t = useTranslate();
  const format = useFormat();
  const { snapshot, policy } = props.memory;
  // One value for both dialogs means that they cannot be open together. Undefined means that
  // neither is.
  const [dialog, setDialog] = useState<"snapshot" | "policy">();
  // Without the UPDATE permission this yields false, which React renders as nothing. That is also
  // what keeps the dialogs closed, since only these buttons open them.
  const editButton = (name: typeof dialog) =>
    may(props.worker, "UPDATE") && (
      <Button size="compact" onClick={() => setDialog(name)}>
        {t("common.edit")}
      </Button>
    );
  // `whitespace-pre-wrap` keeps line breaks visible. The lists below are joined with line breaks
  // and would otherwise run together on one line.
  const frame = "rounded-lg border border-line px-4 py-3 whitespace-pre-wrap";
  // An empty list joins to an empty string, which is falsy, so it falls back to the same "none"
  // text as an empty judgment.
  return (
    <>
      <Section
        title={t("agents.memory.snapshot.title")}
        description={t("agents.memory.snapshot.hint")}
        actions={editButton("snapshot")}
      >
        <DescriptionList className={frame}>
          <DescriptionItem label={t("agents.memory.snapshot.currentJudgment")}>
            {snapshot.currentJudgment || t("agents.memory.none")}
          </DescriptionItem>
          {SNAPSHOT_LISTS.map((name) => (
            <DescriptionItem key={name} label={t(`agents.memory.snapshot.${name}`)}>
              {snapshot[name].join("\n") || t("agents.memory.none")}
            </DescriptionItem>
          ))}
        </DescriptionList>
      </Section>
      <Section title={t("agents.memory.policy.title")} actions={editButton("policy")}>
        <DescriptionList className={frame}>
          <DescriptionItem label={t("agents.memory.policy.review")}>
            {t(
              policy.autoPromoteLowRisk ? "agents.memory.policy.autoPromote" : "agents.memory.policy.manual",
            )}
          </DescriptionItem>
          <DescriptionItem label={t("agents.memory.policy.retention")}>
            {format.number(policy.retentionDays)}
          </DescriptionItem>
        </DescriptionList>
      </Section>
      {dialog === "snapshot" && <SnapshotDialog {...props} onClose={() => setDialog(undefined)} />}
      {dialog === "policy" && <PolicyDialog {...props} onClose={() => setDialog(undefined)} />}
    </>
  );
}
