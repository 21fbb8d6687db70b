/*
 * Renders the editor for the ways an automation starts, one card per trigger with a kind switch
 * and the settings of that kind. It holds no state of its own: an edit in a card passes through
 * `Details`, which knows nothing of its position, to `replace`, which builds a new array for
 * `onChange`. The caller must feed that array back as `triggers` for the change to show.
 */
import {
  AUTOMATION_LIMITS,
  AUTOMATION_TRIGGER_KINDS,
  type AutomationTrigger,
} from "@corvane/client-sdk/automations/definition.ts";
import Plus from "lucide-react/icons/plus";
import Trash2 from "lucide-react/icons/trash-2";
import { Button } from "../components/buttons/Button.tsx";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { Field } from "../components/forms/Field.tsx";
import { Textarea } from "../components/forms/Input.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { ScheduleField } from "../components/schedules/ScheduleField.tsx";
import { useFormat, useTranslate } from "../i18n/useTranslate.ts";
import { isDueBy, newSchedule } from "./draft.ts";

interface TriggerFieldsProps {
  readonly triggers: readonly AutomationTrigger[];
  /** Empty for an automation without an end. */
  readonly lastDay: string;
  readonly onChange: (triggers: readonly AutomationTrigger[]) => void;
}

function Details({
  trigger,
  lastDay,
  onChange,
}: Pick<TriggerFieldsProps, "lastDay"> & {
  readonly trigger: AutomationTrigger;
  readonly onChange: (trigger: AutomationTrigger) => void;
}) {
  const t = useTranslate();
  const format = useFormat();
  // The defaults give the inputs a defined value when a trigger lacks these parts.
  const { kind, schedule = "", timezone = "", eventFilters = [] } = trigger;
  // The error needs both a last day and a schedule that no longer comes due by it. An edit merges
  // both `schedule` and `timezone` into the trigger and leaves its other fields alone.
  if (kind === "SCHEDULE")
    return (
      <ScheduleField
        label={t("automation.form.times")}
        value={{ schedule, timezone }}
        // One that is done only once ends on its day, which is folded away.
        error={
          lastDay === "" || isDueBy(lastDay, trigger)
            ? undefined
            : t("automation.form.ended", { day: format.date(lastDay) })
        }
        onValueChange={(value) => onChange({ ...trigger, ...value })}
      />
    );
  // Filters are edited as one per line. Emptied text becomes undefined, because splitting "" would
  // give one blank filter. While typing, "a" and a line break give ["a", ""], which keeps the new
  // line in the box; `withoutBlankFilters` drops such blanks on saving.
  if (kind === "WEBHOOK")
    return (
      <Field label={t("automation.form.filter")} description={t("automation.form.filterHint")}>
        <Textarea
          autoGrow
          rows={1}
          placeholder={t("automation.form.anyCall")}
          value={eventFilters.join("\n")}
          onValueChange={(text) =>
            onChange({ ...trigger, eventFilters: text === "" ? undefined : text.split("\n") })
          }
        />
      </Field>
    );
  return <p className="mb-3 text-sm text-muted">{t(`automation.form.${kind}.hint`)}</p>;
}

/** Most automations have one start; others, such as those an agent has set up, may have several. */
export function TriggerFields({ triggers, lastDay, onChange }: TriggerFieldsProps) {
  const t = useTranslate();
  // Without `next` this removes the trigger, with one it swaps it. `toSpliced` returns a copy, so
  // the array from the props is never changed.
  const replace = (index: number, ...next: AutomationTrigger[]) =>
    onChange(triggers.toSpliced(index, 1, ...next));
  // Choosing another kind starts a fresh trigger, so the old schedule or filters are dropped. The
  // kind is part of the key, so the card is then mounted anew. Removal is offered from two
  // triggers up, which keeps at least one.
  return (
    <div className="mb-4">
      <p className="mb-1.5 font-medium">{t("automation.form.when")}</p>
      <div className="grid gap-3">
        {triggers.map((trigger, index) => (
          <div key={`${index} ${trigger.kind}`} className="rounded-lg border border-line px-3.5 pt-3">
            <div className="mb-3 flex items-center justify-between">
              <SegmentedControl
                aria-label={t("automation.form.when")}
                value={trigger.kind}
                onValueChange={(kind) =>
                  replace(index, kind === "SCHEDULE" ? newSchedule() : { kind, enabled: true })
                }
                choices={AUTOMATION_TRIGGER_KINDS.map((value) => ({
                  value,
                  label: t(`automation.start.${value}`),
                }))}
              />
              {triggers.length > 1 && (
                <IconButton icon={Trash2} label={t("common.remove")} onClick={() => replace(index)} />
              )}
            </div>
            <Details trigger={trigger} lastDay={lastDay} onChange={(next) => replace(index, next)} />
          </div>
        ))}
      </div>
      {triggers.length < AUTOMATION_LIMITS.triggers && (
        <Button
          tone="ghost"
          size="compact"
          icon={Plus}
          className="mt-1 -ml-2 text-muted"
          onClick={() => onChange([...triggers, newSchedule()])}
        >
          {t("automation.form.addStart")}
        </Button>
      )}
    </div>
  );
}
