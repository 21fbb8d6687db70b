/*
 * Makes a new trigger or edits one, either on a schedule or by webhook. The inputs live in one
 * fields object; submit asks for a take-over where needed and starts the command, whose save
 * passes through useSharedEdit's write. There the fields are merged with the newest trigger,
 * turned into a draft and sent as an update or a creation. A secret that comes back goes to the
 * caller through onSecret.
 */
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import {
  orchestrationTriggerFromDraft,
  TRIGGER_MISFIRE_POLICIES,
  TRIGGER_TYPES,
  type OrchestrationTrigger,
  type TriggerMisfirePolicy,
} from "@corvane/client-sdk/orchestrations/governance/triggers.ts";
import { useState } from "react";
import { Field } from "../../components/forms/Field.tsx";
import { Input } from "../../components/forms/Input.tsx";
import { numberError } from "../../components/forms/limits.ts";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { comesDue, ScheduleField, type Schedule } from "../../components/schedules/ScheduleField.tsx";
import { zonedScheduleText } from "../../components/schedules/zonedScheduleText.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ORCHESTRATIONS, useOrchestrationCommand } from "../commands/useOrchestrationCommand.ts";
import { OrchestrationPicker } from "../OrchestrationPicker.tsx";
import { scheduleOf, triggerExpression } from "./schedule.ts";
import { useTakeOver } from "./useTakeOver.ts";
import type { IssuedWebhook } from "./WebhookSecret.tsx";

/**
 * Cron for minute 0 of hour 9 on every day, so a new trigger starts out at 09:00.
 */
const DAILY = "0 9 * * *";

/**
 * maxCatchUp stays text while it is typed, so that an empty or half-typed number can be held;
 * numberError judges it.
 */
interface TriggerFields {
  readonly schedule: Schedule;
  readonly misfirePolicy: TriggerMisfirePolicy;
  readonly maxCatchUp: string;
}

/**
 * Fills the form and gives useSharedEdit the same view of a trigger. Without one it gives the
 * daily schedule, the local time zone, FIRE_ONCE and "10". A webhook trigger gets the local zone
 * as well, since only a CRON trigger's own zone is used.
 */
const fieldsOf = (trigger: OrchestrationTrigger | undefined): TriggerFields => ({
  schedule: {
    schedule: trigger ? scheduleOf(trigger.configuration["expression"]) : DAILY,
    timezone: trigger?.type === "CRON" ? trigger.timezone : localTimeZone(),
  },
  misfirePolicy: trigger?.misfirePolicy ?? "FIRE_ONCE",
  maxCatchUp: String(trigger?.maxCatchUp ?? 10),
});

interface TriggerDialogProps {
  /** Without one, a new trigger is made. */
  readonly trigger?: OrchestrationTrigger | undefined;
  /** Without one, the user chooses it. */
  readonly orchestrationId?: string | undefined;
  /**
   * Called after onClose, and only if the command's result has a secret, so the caller must be
   * able to show it once this dialog is gone.
   */
  readonly onSecret: (webhook: IssuedWebhook) => void;
  readonly onClose: () => void;
}

export function TriggerDialog({ trigger, orchestrationId, onSecret, onClose }: TriggerDialogProps) {
  const [t, format, locale] = [useTranslate(), useFormat(), useLocale()];
  // Stays undefined if neither prop gives one, and the form can't be submitted until the picker
  // sets it.
  const [definitionId, setDefinitionId] = useState(trigger?.definitionId ?? orchestrationId);
  // Can change for a new trigger only, since the control for it isn't shown when editing.
  const [type, setType] = useState(trigger?.type ?? "CRON");
  // Read from the trigger once: a newer trigger in the props doesn't overwrite what has been
  // typed.
  const [fields, setFields] = useState(() => fieldsOf(trigger));
  const { schedule, misfirePolicy, maxCatchUp } = fields;
  // Replaces whole fields: a new schedule must bring its timezone along.
  const change = (next: Partial<TriggerFields>) => setFields({ ...fields, ...next });
  const write = useSharedEdit<OrchestrationTrigger | undefined, TriggerFields>(trigger, fields, {
    fieldsOf,
    reloads: [[ORCHESTRATIONS, "triggers"]],
    labels: {
      schedule: [t("orchestration.triggers.times"), (times) => zonedScheduleText(times, t, format, locale)],
      misfirePolicy: [
        t("orchestration.triggers.misfire"),
        (policy) => t(`orchestration.triggers.misfire.${policy}`),
      ],
      maxCatchUp: t("orchestration.triggers.maxCatchUp"),
    },
  });
  const saving = useOrchestrationCommand({
    save: (send) =>
      write((merged, newest) => {
        // Built from the merged fields and not from the form's state, so that changes saved by
        // others meanwhile aren't undone.
        const draft = orchestrationTriggerFromDraft({
          definitionId: definitionId ?? "",
          type,
          expression: triggerExpression(merged.schedule.schedule),
          timezone: merged.schedule.timezone,
          misfirePolicy: merged.misfirePolicy,
          maxCatchUp: merged.maxCatchUp,
        });
        // newest decides between update and creation. Its version and enabled are sent instead of
        // the prop's, so a trigger that was switched off while the dialog was open stays off.
        return send({
          ...(newest
            ? {
                command: "update-trigger",
                triggerId: newest.id,
                version: newest.version,
                enabled: newest.enabled,
              }
            : { command: "create-trigger", triggerType: type }),
          definitionId: draft.definitionId,
          configuration: JSON.stringify(draft.configuration),
          timezone: draft.timezone,
          misfirePolicy: draft.misfirePolicy,
          maxCatchUp: draft.maxCatchUp,
        });
      }),
    inlineError: true,
    onSuccess({ createdTriggerSecret: secret, webhookUrl }) {
      onClose();
      if (secret) onSecret({ secret, webhookUrl });
    },
  });
  // Worked out even while the field is hidden, so isValid has to ask for CATCH_UP before it
  // counts.
  const countError = numberError(maxCatchUp, { min: 1, max: 100 }, t);
  // A webhook needs just its orchestration. A schedule must also come due, and its count matters
  // with CATCH_UP alone: 250 blocks the button there, but not with FIRE_ONCE.
  const isValid =
    definitionId !== undefined &&
    (type !== "CRON" || (comesDue(schedule) && (misfirePolicy !== "CATCH_UP" || !countError)));

  const mayTakeOver = useTakeOver();

  async function submit(): Promise<void> {
    // An enabled trigger waits for an answer first, and a no sends nothing. New and disabled
    // triggers go straight on.
    if (trigger?.enabled && !(await mayTakeOver(trigger))) return;
    saving.mutate({ command: trigger ? "update-trigger" : "create-trigger" });
  }

  return (
    <FormDialog
      title={t(trigger ? "orchestration.triggers.edit" : "orchestration.triggers.add")}
      submitDisabled={!isValid}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => void submit()}
      onClose={onClose}
    >
      {!trigger && !orchestrationId && (
        <Field label={t("orchestration.triggers.orchestration")}>
          <OrchestrationPicker value={definitionId} onValueChange={setDefinitionId} />
        </Field>
      )}
      {!trigger && (
        <SegmentedControl
          aria-label={t("orchestration.triggers.starts")}
          className="mb-4"
          value={type}
          onValueChange={setType}
          choices={TRIGGER_TYPES.map((value) => ({
            value,
            label: t(`orchestration.triggers.type.${value}`),
          }))}
        />
      )}
      {type === "WEBHOOK" ? (
        <p className="mb-3 text-muted">{t("orchestration.triggers.webhookHint")}</p>
      ) : (
        <>
          <ScheduleField
            label={t("orchestration.triggers.times")}
            value={schedule}
            onValueChange={(next) => change({ schedule: next })}
          />
          <p className="mb-4 text-sm text-muted">{t("orchestration.triggers.formHint")}</p>
          <div className="flex gap-3">
            <Field className="grow" label={t("orchestration.triggers.misfire")}>
              <Select
                value={misfirePolicy}
                onValueChange={(next) => change({ misfirePolicy: next })}
                choices={TRIGGER_MISFIRE_POLICIES.map((value) => ({
                  value,
                  label: t(`orchestration.triggers.misfire.${value}`),
                }))}
              />
            </Field>
            {misfirePolicy === "CATCH_UP" && (
              <Field className="w-36" label={t("orchestration.triggers.maxCatchUp")} error={countError}>
                <Input
                  inputMode="numeric"
                  value={maxCatchUp}
                  onValueChange={(next) => change({ maxCatchUp: next })}
                />
              </Field>
            )}
          </div>
        </>
      )}
    </FormDialog>
  );
}
