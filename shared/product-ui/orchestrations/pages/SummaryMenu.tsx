/*
 * Supplies the menu entries and dialogs for acting on one orchestration, and the export that can
 * also take several. `useSummaryActions` returns the two parts separately: the caller puts `items`
 * in a menu and `dialogs` outside it, so a dialog can outlive the menu that opened it. Choosing an
 * entry either sends a command at once, asks for confirmation first, or sets which dialog is
 * shown. An optional `beside` wraps the writes of the dialogs and of the lifecycle commands, for
 * when the graph is open in an editor.
 */
import type {
  OrchestrationBundle,
  OrchestrationSummary,
} from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { exportFileName } from "@corvane/client-sdk/orchestrations/transferFile.ts";
import Copy from "lucide-react/icons/copy";
import Download from "lucide-react/icons/download";
import LayoutTemplate from "lucide-react/icons/layout-template";
import Pencil from "lucide-react/icons/pencil";
import Power from "lucide-react/icons/power";
import Trash from "lucide-react/icons/trash-2";
import Users from "lucide-react/icons/users";
import { useState } from "react";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { downloadBlob } from "../../components/files/downloadBlob.ts";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import type { OrchestrationCommandResult } from "../commands/mutate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { UsageAccessDialog } from "../governance/UsageAccessDialog.tsx";
import { TemplateDialog } from "./TemplateDialog.tsx";
import { useLifecycleCommand } from "./useLifecycleCommand.tsx";

/**
 * Takes a write that hasn't started yet and returns its result, so the wrapper chooses when it
 * runs.
 */
type Beside = (write: () => Promise<OrchestrationCommandResult>) => Promise<OrchestrationCommandResult>;

interface DialogProps {
  readonly summary: Pick<OrchestrationSummary, "id" | "name" | "description">;
  readonly beside: Beside | undefined;
  readonly onClose: () => void;
}

/**
 * Cuts a record down to the two texts the details dialog edits, so that what was seen and what is
 * stored are compared in the same shape.
 */
const basicsOf = ({ name, description }: Pick<OrchestrationSummary, "name" | "description">) => ({
  name,
  description,
});

function DetailsDialog({ summary, beside, onClose }: DialogProps) {
  const t = useTranslate();
  const { api } = useOrchestrationsScreen();
  // The texts are copied from the summary when the dialog mounts. It is mounted anew on each
  // opening, so abandoned edits are gone the next time, and a summary that changes meanwhile
  // doesn't overwrite what is being typed.
  const [name, setName] = useState(summary.name);
  const [description, setDescription] = useState(summary.description);
  const write = useSharedEdit<ReturnType<typeof basicsOf>, ReturnType<typeof basicsOf>>(
    summary,
    { name, description },
    {
      fieldsOf: basicsOf,
      // Reads the definition as it is stored now, since the summary in hand may be older.
      load: async () => (await api.detail(summary.id)).definition,
      labels: { name: t("common.name"), description: t("common.description") },
    },
  );
  const saving = useOrchestrationCommand({
    ...(beside && { beside }),
    // Submitting mutates with just `{ command: "update" }`; the full command is built here, from
    // what the shared edit passes in. It holds the texts to write and the ones they were based on:
    // renaming "Intake" to "Intake 2" sends `name` "Intake 2" with `seenName` "Intake".
    save: (send) =>
      write((texts, seen) =>
        send({
          command: "update",
          orchestrationId: summary.id,
          ...texts,
          seenName: seen.name,
          seenDescription: seen.description,
        }),
      ),
    inlineError: true,
    onSuccess: onClose,
  });
  return (
    <FormDialog
      title={t("orchestration.details.title")}
      submitDisabled={name.trim() === ""}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => saving.mutate({ command: "update" })}
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={120} value={name} onValueChange={setName} />
      </Field>
      <Field label={t("common.description")}>
        <Textarea rows={4} maxLength={10_000} value={description} onValueChange={setDescription} />
      </Field>
    </FormDialog>
  );
}

function SaveAsTemplateDialog({ summary, beside, onClose }: DialogProps) {
  const t = useTranslate();
  // Starts as a copy of the orchestration's own texts, under a default category in the user's
  // language and shared with the workspace. Turning the switch off sends "PRIVATE" in place of
  // "WORKSPACE".
  const [fields, setFields] = useState({
    name: summary.name,
    description: summary.description,
    category: t("orchestration.templates.defaultCategory"),
    visibleToWorkspace: true,
  });
  const saving = useOrchestrationCommand({
    ...(beside && { beside }),
    inlineError: true,
    onSuccess: onClose,
  });
  return (
    <TemplateDialog
      title={t("orchestration.templates.save")}
      fields={fields}
      onChange={setFields}
      saving={saving}
      onSave={() =>
        saving.mutate({
          command: "save-template",
          orchestrationId: summary.id,
          templateName: fields.name,
          templateDescription: fields.description,
          category: fields.category,
          visibility: fields.visibleToWorkspace ? "WORKSPACE" : "PRIVATE",
        })
      }
      onClose={onClose}
    />
  );
}

export function useExport() {
  const { api } = useOrchestrationsScreen();
  const locale = useLocale();
  const t = useTranslate();
  // Takes a list of ids, so one bundle can hold several orchestrations; the menu below passes a
  // list of one. The file is built in the browser from the bundle, indented by two spaces, and its
  // name is derived from the same bundle.
  return useMutation(
    async (ids: readonly string[]) => {
      const bundle = (await api.transfer({ operation: "EXPORT", ids }, locale)) as OrchestrationBundle;
      const file = new Blob([JSON.stringify(bundle, undefined, 2)], { type: "application/json" });
      downloadBlob(exportFileName(bundle), file);
    },
    {
      errors: (failure) => failureSentence(failure, t, t("orchestration.transfer.exportFailed")),
      onSuccess: () => productToast.success(t("orchestration.transfer.exported")),
    },
  );
}

interface SummaryActionsOptions {
  /** Around each write, for the graph that is open. */
  readonly beside?: Beside;
  readonly onDeleted?: () => void;
}

/** The actions on one orchestration, for a row's menu and for the editor's; the dialogs stand beside the menu. */
export function useSummaryActions(
  summary: OrchestrationSummary,
  canEdit: boolean,
  { beside, onDeleted }: SummaryActionsOptions = {},
) {
  const t = useTranslate();
  const confirm = useConfirm();
  // One value for three dialogs, so at most one of them is open. The dialog that explains a
  // blocked command comes from `command` and is independent of this.
  const [dialog, setDialog] = useState<"details" | "template" | "access">();
  const command = useLifecycleCommand({ ...(beside && { beside }) });
  // Kept apart from `command` so that `onDeleted` runs after a deletion and not after duplicating,
  // enabling or disabling.
  const deletion = useOrchestrationCommand({ onSuccess: () => onDeleted?.() });
  const exporting = useExport();
  const { id, name, version, status } = summary;
  // The parameter hides the outer `name`: here it is the command, such as "duplicate", which is
  // why the orchestration's name is read from `summary`. The version goes along as last seen in
  // the summary.
  const send = (name: string) =>
    command.mutate({ command: name, orchestrationId: id, version, orchestrationName: summary.name });
  // Nothing is sent unless the confirmation resolves to true; declining leaves everything as it
  // was.
  const remove = async () => {
    const isSure = await confirm({
      title: t("orchestration.delete.title", { name }),
      description: t("orchestration.delete.hint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (isSure) deletion.mutate({ command: "delete", orchestrationId: id, version });
  };
  const close = () => setDialog(undefined);
  // `isBusy` covers lifecycle commands, deletion and export. Saving in a dialog isn't part of it,
  // as each dialog shows its own progress. Export is the one entry offered without `canEdit`, and
  // a draft gets no entry for enabling or disabling.
  return {
    isBusy: command.isPending || deletion.isPending || exporting.isPending,
    items: (
      <>
        {canEdit && (
          <>
            <DropdownMenuItem icon={Pencil} onSelect={() => setDialog("details")}>
              {t("orchestration.details.title")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={Copy} onSelect={() => send("duplicate")}>
              {t("orchestration.canvas.duplicate")}
            </DropdownMenuItem>
            <DropdownMenuItem icon={LayoutTemplate} onSelect={() => setDialog("template")}>
              {t("orchestration.templates.save")}
            </DropdownMenuItem>
          </>
        )}
        <DropdownMenuItem icon={Download} onSelect={() => exporting.mutate([id])}>
          {t("orchestration.transfer.export")}
        </DropdownMenuItem>
        {canEdit && (
          <>
            <DropdownMenuItem icon={Users} onSelect={() => setDialog("access")}>
              {t("orchestration.access.title")}
            </DropdownMenuItem>
            {status !== "DRAFT" && (
              <DropdownMenuItem
                icon={Power}
                onSelect={() => send(status === "DISABLED" ? "enable" : "disable")}
              >
                {t(
                  status === "DISABLED"
                    ? "orchestration.lifecycle.enable"
                    : "orchestration.lifecycle.disable",
                )}
              </DropdownMenuItem>
            )}
            <DropdownMenuSeparator />
            <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove()}>
              {t("common.delete")}
            </DropdownMenuItem>
          </>
        )}
      </>
    ),
    dialogs: (
      <>
        {command.blockedDialog}
        {dialog === "details" && <DetailsDialog summary={summary} beside={beside} onClose={close} />}
        {dialog === "access" && <UsageAccessDialog orchestrationId={id} onClose={close} />}
        {dialog === "template" && <SaveAsTemplateDialog summary={summary} beside={beside} onClose={close} />}
      </>
    ),
  };
}
