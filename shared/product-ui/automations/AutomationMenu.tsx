import type { Automation } from "@corvane/client-sdk/automations/records.ts";
import ListX from "lucide-react/icons/list-x";
import Pencil from "lucide-react/icons/pencil";
import Play from "lucide-react/icons/play";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Switch } from "../components/forms/Switch.tsx";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import { useConfirmDeletion } from "../components/overlays/useConfirm.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { AutomationDialog } from "./AutomationDialog.tsx";
import { may, useAutomationCommand, useAutomations } from "./context.ts";

interface AutomationProps {
  readonly automation: Automation;
}

/** Anybody who may stop it sees a working switch; only its creator may start it again. */
export function EnabledSwitch({ automation }: AutomationProps) {
  const t = useTranslate();
  const command = useAutomationCommand();
  const { id, version, title, enabled } = automation;
  const [pending] = command.pendingInputs;
  const shown = pending ? pending["enabled"] === "true" : enabled;
  return (
    <Switch
      size="compact"
      aria-label={t("automation.enableNamed", { title })}
      checked={shown}
      disabled={!may(automation, enabled ? "DISABLE" : "UPDATE")}
      onCheckedChange={(checked) =>
        command.mutate({
          command: "set-enabled",
          automationId: id,
          version: String(version),
          enabled: String(checked),
        })
      }
    />
  );
}

export function useRunNow({ id }: Pick<Automation, "id">) {
  const command = useAutomationCommand();
  return {
    busy: command.isPending,
    run: () => command.mutate({ command: "trigger", automationId: id, payload: "" }),
  };
}

interface AutomationMenuProps extends AutomationProps {
  /** Given by the automation's own page, which has buttons for everything else. */
  readonly onDeleted?: () => void;
}

export function AutomationMenu({ automation, onDeleted }: AutomationMenuProps) {
  const t = useTranslate();
  const { navigate } = useAutomations();
  const confirmDeletion = useConfirmDeletion();
  const [isEditing, setEditing] = useState(false);
  const start = useRunNow(automation);
  const discarding = useAutomationCommand();
  const { id, version, title, pause, recentRuns } = automation;
  const removal = useAutomationCommand({
    onSuccess: (result) => (onDeleted ? onDeleted() : result?.destination && navigate(result.destination)),
  });
  async function askToDelete() {
    if (await confirmDeletion(t("automation.deleteTitle", { title })))
      removal.mutate({ command: "delete", automationId: id, version: String(version) });
  }
  /** What it has left waiting when it paused ends once it is off for good. */
  const discard = () =>
    discarding.mutate({
      command: "set-enabled",
      automationId: id,
      version: String(version),
      enabled: "false",
    });
  const isRow = onDeleted === undefined;
  if (!may(automation, "DELETE")) return undefined;
  return (
    <>
      <ActionMenu busy={start.busy || removal.isPending || discarding.isPending}>
        {isRow && may(automation, "RUN") && (
          <DropdownMenuItem icon={Play} onSelect={start.run}>
            {t("automation.runNow")}
          </DropdownMenuItem>
        )}
        {isRow && may(automation, "UPDATE") && (
          <DropdownMenuItem icon={Pencil} onSelect={() => setEditing(true)}>
            {t("common.edit")}
          </DropdownMenuItem>
        )}
        {pause && recentRuns.some(({ status }) => status === "QUEUED") && (
          <DropdownMenuItem icon={ListX} onSelect={discard}>
            {t("automation.discardWaiting")}
          </DropdownMenuItem>
        )}
        <DropdownMenuItem dangerous icon={Trash2} onSelect={() => void askToDelete()}>
          {t("common.delete")}
        </DropdownMenuItem>
      </ActionMenu>
      {isEditing && <AutomationDialog automation={automation} onClose={() => setEditing(false)} />}
    </>
  );
}
