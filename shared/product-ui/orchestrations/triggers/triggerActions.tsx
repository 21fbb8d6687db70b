/*
 * Renders the pieces that show one trigger and let it be changed: its times, its last firing, a
 * switch and a menu. Changes go out as commands that carry the version of the trigger as rendered.
 * Switching on goes through the take-over question first, rotating and deleting through a
 * confirmation, and a refusal there sends nothing. The menu keeps the open dialog and a newly
 * issued secret in separate states, so the secret can stay on screen after the dialog that
 * produced it has closed.
 */
import { codeText } from "@corvane/client-sdk/orchestrations/failureTexts.ts";
import {
  isTriggerActionAllowed,
  type OrchestrationTrigger,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import KeyRound from "lucide-react/icons/key-round";
import Link from "lucide-react/icons/link";
import Logs from "lucide-react/icons/logs";
import Pencil from "lucide-react/icons/pencil";
import Trash from "lucide-react/icons/trash-2";
import UserCheck from "lucide-react/icons/user-check";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../components/overlays/DropdownMenu.tsx";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { useCopyText } from "../../components/text/copyText.ts";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useInvalidate } from "../../data/invalidation.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import {
  CommandRefused,
  ORCHESTRATIONS,
  useOrchestrationCommand,
} from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";
import { zonedScheduleText } from "../../components/schedules/zonedScheduleText.ts";
import { DeliveriesSheet } from "./DeliveriesSheet.tsx";
import { RunAsDialog } from "./RunAsDialog.tsx";
import { scheduleOf } from "./schedule.ts";
import { TriggerDialog } from "./TriggerDialog.tsx";
import { useTakeOver } from "./useTakeOver.ts";
import { WebhookSecret, type IssuedWebhook } from "./WebhookSecret.tsx";

interface TriggerProps {
  readonly trigger: OrchestrationTrigger;
  readonly canEdit: boolean;
}

/** "Weekdays at 9:00 AM", "When called". */
export function TriggerTimes({ trigger: { type, configuration, timezone } }: Pick<TriggerProps, "trigger">) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  // The stored expression still has its seconds, so scheduleOf drops them first: "0 0 9 * * *" is
  // put into words as "0 9 * * *".
  return type === "CRON"
    ? zonedScheduleText({ schedule: scheduleOf(configuration["expression"]), timezone }, t, format, locale)
    : t("orchestration.triggers.onCall");
}

/**
 * Gives a dash before the first firing, the time after one without a failure code, and otherwise
 * the reason for the failure in place of the time. The failure text has no link to a run, even if
 * lastRunId is set.
 */
export function LastFiring({ trigger }: Pick<TriggerProps, "trigger">) {
  const t = useTranslate();
  const { navigate } = useOrchestrationsScreen();
  const { definitionId, lastFiredAt, lastRunId, lastFailureCode } = trigger;
  if (!lastFiredAt) return "—";
  if (!lastFailureCode) {
    const time = <RelativeTime value={lastFiredAt} />;
    // A firing can have a time but no run id. The time is then plain text, as there is no run to
    // open.
    return lastRunId ? (
      <TextButton
        title={t("orchestration.run.details")}
        onClick={() => navigate(`/orchestrations/${definitionId}?runId=${lastRunId}`)}
      >
        {time}
      </TextButton>
    ) : (
      time
    );
  }
  const text = t("orchestration.triggers.failed", { reason: codeText(lastFailureCode, t) });
  return (
    <span className="text-danger-ink" title={text}>
      {text}
    </span>
  );
}

export function TriggerSwitch({ trigger, canEdit }: TriggerProps) {
  const t = useTranslate();
  const command = useOrchestrationCommand();
  const mayTakeOver = useTakeOver();
  const { id, version, enabled, configuration, timezone, misfirePolicy, maxCatchUp } = trigger;
  // For a trigger that already runs as the current actor, mayTakeOver answers true without a
  // question. While a question is open nothing has been sent, so the switch still shows the stored
  // state, and a "no" needs no undoing.
  const change = async (next: boolean) => {
    // One that is off starts nothing in anybody's name.
    if (next && !(await mayTakeOver(trigger))) return;
    // Sends the other settings along as they are, with the configuration turned into JSON text, so
    // that `enabled` is the one value that differs from the rendered trigger.
    command.mutate({
      command: "update-trigger",
      triggerId: id,
      version,
      enabled: next,
      configuration: JSON.stringify(configuration),
      timezone,
      misfirePolicy,
      maxCatchUp,
    });
  };
  // While the command is pending, the switch shows the opposite of the stored state: a trigger
  // with `enabled` false appears on right after the click. Once the command ends, the stored state
  // counts again, so a failed change falls back by itself. Being disabled meanwhile keeps a second
  // click from sending the same version again.
  return (
    <Switch
      size="compact"
      aria-label={`${t("orchestration.triggers.enabled")}: ${trigger.orchestrationName}`}
      checked={command.isPending ? !enabled : enabled}
      disabled={!canEdit || !isTriggerActionAllowed(trigger, "CHANGE") || command.isPending}
      onCheckedChange={(next) => void change(next)}
    />
  );
}

export function TriggerMenu({ trigger, canEdit }: TriggerProps) {
  const t = useTranslate();
  const copy = useCopyText();
  const confirm = useConfirm();
  const invalidate = useInvalidate();
  // One value for three dialogs, so two of them can't be open at once; undefined means none.
  const [open, setOpen] = useState<"edit" | "deliveries" | "runAs">();
  const { id: triggerId, definitionId, version, type, webhookUrl, orchestrationName } = trigger;
  // Filled by a rotation here or by TriggerDialog through onSecret. Closing the secret's dialog
  // sets it back to undefined, which drops the secret from this component.
  const [webhook, setWebhook] = useState<IssuedWebhook>();
  // Remembers between two rotations that the last one was refused as unanswered. The next one then
  // goes out with isAgain set to true.
  const [isUnanswered, setUnanswered] = useState(false);
  const rotation = useOrchestrationCommand({
    // The answer is read for the secret alone; the address comes from the trigger. An answer
    // without a secret opens no dialog.
    onSuccess({ createdTriggerSecret: secret }) {
      setUnanswered(false);
      if (secret) setWebhook({ secret, webhookUrl });
    },
    // A refusal sets the flag or clears it, depending on its result. An error of another kind
    // leaves it as it was.
    onError: (error) => error instanceof CommandRefused && setUnanswered(error.result.isUnanswered === true),
  });
  const refresh = () => void invalidate([ORCHESTRATIONS, "triggers"]);
  const deletion = useOrchestrationCommand({
    onSuccess: refresh,
    // A refusal may ask for fresh triggers too. Without this, the list would go on showing the
    // state that the deletion was refused for.
    onError: (error) => error instanceof CommandRefused && error.result.refreshTriggerPage && refresh(),
  });
  const rotate = async () => {
    const isSure = await confirm({
      title: t("orchestration.triggers.rotate"),
      description: t("orchestration.triggers.rotateHint"),
      confirmLabel: t("orchestration.triggers.rotate"),
    });
    if (isSure)
      rotation.mutate({
        command: "rotate-trigger-secret",
        triggerId,
        definitionId,
        version,
        isAgain: isUnanswered,
      });
  };
  const remove = async () => {
    const isSure = await confirm({
      title: t("orchestration.triggers.deleteTitle", { name: orchestrationName }),
      description: t("orchestration.triggers.deleteHint"),
      confirmLabel: t("common.delete"),
      dangerous: true,
    });
    if (isSure) deletion.mutate({ command: "delete-trigger", triggerId, version });
  };
  const close = () => setOpen(undefined);
  const mayChange = isTriggerActionAllowed(trigger, "CHANGE");
  // Somebody who may edit but not change this trigger still gets the menu for a webhook, because
  // its deliveries and address can be looked up without changing it. For other types no item would
  // be left, so there is no menu at all.
  if (!canEdit || (!mayChange && type !== "WEBHOOK")) return undefined;
  // The dialogs stand beside the menu and not inside it, so they don't depend on the menu staying
  // open. Webhooks offer a new secret where other types offer editing.
  return (
    <>
      <ActionMenu busy={rotation.isPending || deletion.isPending}>
        {type === "WEBHOOK" && (
          <>
            <DropdownMenuItem icon={Logs} onSelect={() => setOpen("deliveries")}>
              {t("orchestration.deliveries.title")}
            </DropdownMenuItem>
            {webhookUrl && (
              <DropdownMenuItem icon={Link} onSelect={() => copy(webhookUrl)}>
                {t("orchestration.triggers.copyAddress")}
              </DropdownMenuItem>
            )}
          </>
        )}
        {mayChange && (
          <>
            {type === "WEBHOOK" ? (
              <DropdownMenuItem icon={KeyRound} onSelect={() => void rotate()}>
                {t("orchestration.triggers.rotate")}
              </DropdownMenuItem>
            ) : (
              <DropdownMenuItem icon={Pencil} onSelect={() => setOpen("edit")}>
                {t("common.edit")}
              </DropdownMenuItem>
            )}
            <DropdownMenuItem icon={UserCheck} onSelect={() => setOpen("runAs")}>
              {t("orchestration.triggers.runAsMe")}
            </DropdownMenuItem>
            <DropdownMenuSeparator />
            <DropdownMenuItem dangerous icon={Trash} onSelect={() => void remove()}>
              {t("common.delete")}
            </DropdownMenuItem>
          </>
        )}
      </ActionMenu>
      {open === "edit" && <TriggerDialog trigger={trigger} onSecret={setWebhook} onClose={close} />}
      {open === "runAs" && <RunAsDialog trigger={trigger} onClose={close} />}
      {open === "deliveries" && <DeliveriesSheet trigger={trigger} onClose={close} />}
      {webhook && <WebhookSecret webhook={webhook} onClose={() => setWebhook(undefined)} />}
    </>
  );
}
