/*
 * Provides the forms for changing, updating, deleting and creating runtimes. Each dialog keeps its
 * input in local state and hands `useWriteForm` a function that calls one of the `RuntimeActions`;
 * the result of that hook is spread into `FormDialog`. The options in `runtimeWrite` supply the
 * common error text and the queries to invalidate. Callers mount a dialog to open it and unmount
 * it in `onClose`.
 */
import {
  CLOUD_RUNTIME_TEXTS,
  MAX_CLOUD_SLOTS,
  MAX_RUNTIME_REMARK_LENGTH,
  runtimeDeletionModes,
  TARGET_VERSION_PATTERN,
  type RuntimeDeletionMode,
  type RuntimeUses,
  type RuntimeView,
} from "@corvane/client-sdk/runtimes/records.ts";
import { useState } from "react";
import { Field } from "../components/forms/Field.tsx";
import { Input } from "../components/forms/Input.tsx";
import { Select } from "../components/forms/Select.tsx";
import { FormDialog } from "../components/overlays/FormDialog.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useSharedEdit } from "../data/useSharedEdit.ts";
import { useWriteForm } from "../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { runtimeWrite, type RuntimeActions } from "./actions.ts";

interface DialogProps {
  readonly actions: RuntimeActions;
  readonly onClose: () => void;
}

type RuntimeDialogProps = DialogProps & { readonly runtime: RuntimeView };

export function RemarkDialog({ runtime, actions, onClose }: RuntimeDialogProps) {
  const t = useTranslate();
  // Read once, on mounting: a runtime reloaded while the dialog is open doesn't overwrite what has
  // been typed.
  const [remark, setRemark] = useState(runtime.remark);
  // `fieldsOf` picks the edited field out of a runtime, in the same shape as the second argument.
  // The write below goes to the `newest` record it is handed, not to the `runtime` the dialog was
  // opened with.
  const write = useSharedEdit(
    runtime,
    { remark },
    {
      fieldsOf: (shown: RuntimeView) => ({ remark: shown.remark }),
      reloads: runtimeWrite.invalidates,
      labels: { remark: t("runtime.remark.label") },
    },
  );
  const form = useWriteForm(() => write((fields, newest) => actions.updateRemark(newest, fields.remark)), {
    ...runtimeWrite,
    successMessage: t("runtime.remark.saved"),
    onClose,
  });
  return (
    <FormDialog {...form} title={t("runtime.remark.edit")} description={runtime.name}>
      <Field label={t("runtime.remark.label")}>
        <Input value={remark} maxLength={MAX_RUNTIME_REMARK_LENGTH} onValueChange={setRemark} />
      </Field>
    </FormDialog>
  );
}

export function UpdateDialog({ runtime, actions, onClose }: RuntimeDialogProps) {
  const t = useTranslate();
  const [target, setTarget] = useState("");
  // Trimmed here just as in the check for `submitDisabled`, so the version that is tested is the
  // one that is sent: " 1.2.3 " goes out as "1.2.3".
  const form = useWriteForm(() => actions.requestUpdate(runtime, target.trim()), {
    ...runtimeWrite,
    successMessage: t("runtime.notice.updateRequested"),
    onClose,
  });
  const title = t("runtime.update.request");
  return (
    <FormDialog
      {...form}
      title={title}
      submitLabel={title}
      submitDisabled={!TARGET_VERSION_PATTERN.test(target.trim())}
    >
      <Field label={t("runtime.update.target")} description={t("runtime.update.hint")}>
        <Input value={target} placeholder="1.2.3" maxLength={120} onValueChange={setTarget} />
      </Field>
    </FormDialog>
  );
}

/**
 * Longer lists are cut to this many names but keep the full count: 7 workers give 5 names and the
 * count 7, while 5 workers are simply named.
 */
const MAX_NAMES = 5;

/** Nothing for a runtime that nobody uses. */
export function RuntimeUsesText({ uses: { executions, workers } }: { readonly uses: RuntimeUses }) {
  const [t, format] = [useTranslate(), useFormat()];
  const names = format.list(workers.slice(0, MAX_NAMES));
  return (
    <>
      {executions > 0 && <p>{t("runtime.uses.executions", { count: executions })}</p>}
      {workers.length > 0 && (
        <p className="wrap-anywhere">
          {workers.length > MAX_NAMES
            ? t("runtime.uses.manyWorkers", { names, count: workers.length })
            : t("runtime.uses.workers", { names })}
        </p>
      )}
    </>
  );
}

/**
 * Without `onDeleted`, a deletion just closes the dialog, which suits a list; a page about the
 * runtime itself passes its way back.
 */
export function DeleteDialog({
  runtime,
  actions,
  onClose,
  onDeleted = onClose,
}: RuntimeDialogProps & { readonly onDeleted?: () => void }) {
  const t = useTranslate();
  // Asks for the uses as soon as the dialog is mounted. Submitting waits for an answer or an
  // error, so that nobody confirms before knowing who is affected; a failed request doesn't block
  // the deletion.
  const { data: uses, error } = useQuery({
    key: ["runtimeUses", runtime.id],
    load: () => actions.loadUses(runtime.id),
  });
  // False while loading and after a failure without data as well, which is why `modes` looks at
  // `error` too. A used runtime gets the modes without the first, a failed request offers them
  // all, and a runtime known to be unused gets no choice.
  const isUsed = uses !== undefined && (uses.executions > 0 || uses.workers.length > 0);
  // What is in use can't be deleted without a word on its users, and without any there is nothing to choose.
  const modes = isUsed ? runtimeDeletionModes.slice(1) : error ? runtimeDeletionModes : [];
  // Stays undefined until the user picks a mode, so the preselected one can follow `modes` when
  // the uses arrive.
  const [chosen, setMode] = useState<RuntimeDeletionMode>();
  // With no choice on offer, "REFUSE_REFERENCES" is sent, so a use that began after the check
  // leads to a refusal and not to a silent deletion.
  const mode = chosen ?? modes[0] ?? "REFUSE_REFERENCES";
  const form = useWriteForm(() => actions.deleteRuntime(runtime, mode), {
    ...runtimeWrite,
    // Refused because somebody uses it by now: then there is something to choose.
    invalidates: [["runtimeUses", runtime.id], ...runtimeWrite.invalidates],
    successMessage: t("runtime.notice.deleted"),
    onSuccess: onDeleted,
    onClose,
  });
  return (
    <FormDialog
      {...form}
      dangerous
      title={t("runtime.delete.title", { name: runtime.name })}
      description={t("runtime.delete.hint")}
      submitLabel={t("common.delete")}
      submitDisabled={!uses && !error}
    >
      {uses && (
        <div className="mb-4 empty:hidden">
          <RuntimeUsesText uses={uses} />
        </div>
      )}
      {modes.length > 0 && (
        <Field label={t("runtime.delete.mode")}>
          <Select
            value={mode}
            onValueChange={setMode}
            choices={modes.map((value) => ({ value, label: t(`runtime.delete.${value}`) }))}
          />
        </Field>
      )}
    </FormDialog>
  );
}

export function CloudRuntimeDialog({ actions, onClose }: DialogProps) {
  const t = useTranslate();
  // Slots are kept as text like the rest, so the input can be empty or half typed; the number is
  // derived below.
  const [fields, setFields] = useState({
    fleetName: "",
    nodeName: "",
    provider: "",
    region: "",
    providerNodeReference: "",
    slots: "4",
  });
  // Empty text becomes 0 and fails the lower bound; "2.5" and "abc", which becomes NaN, fail
  // `Number.isInteger`.
  const slots = Number(fields.slots);
  // A copy, so the loop can trim the texts to be sent without touching the state; trimming that
  // would swallow a space typed between two words.
  const input = { ...fields, slots };
  for (const [key] of CLOUD_RUNTIME_TEXTS) input[key] = fields[key].trim();
  // The texts are checked after trimming, so one made of spaces counts as missing.
  const valid =
    CLOUD_RUNTIME_TEXTS.every(([key]) => input[key]) &&
    Number.isInteger(slots) &&
    slots >= 1 &&
    slots <= MAX_CLOUD_SLOTS;
  const form = useWriteForm(() => actions.createCloudRuntime(input), {
    ...runtimeWrite,
    successMessage: t("runtime.workspace.cloudCreated"),
    onClose,
  });
  // The slots field is appended to the text fields so that one loop renders them all; its 4 is the
  // maximum number of characters, not of slots.
  return (
    <FormDialog
      {...form}
      title={t("runtime.cloud.create")}
      description={t("runtime.cloud.hint")}
      submitDisabled={!valid}
    >
      <div className="grid grid-cols-2 gap-x-4">
        {[...CLOUD_RUNTIME_TEXTS, ["slots", 4] as const].map(([key, maxLength]) => (
          <Field key={key} label={t(`runtime.cloud.${key}`)}>
            <Input
              value={fields[key]}
              maxLength={maxLength}
              onValueChange={(value) => setFields({ ...fields, [key]: value })}
            />
          </Field>
        ))}
      </div>
    </FormDialog>
  );
}
