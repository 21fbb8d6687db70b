/*
 * Shows the limits under which a worker may delegate and lets a user with the UPDATE right edit
 * them. The section loads the capability and hands it to the dialog, which copies the editable
 * fields into local state and saves them together with a version. Wall-clock time travels as an
 * ISO 8601 duration but is edited in minutes, so it is converted on the way in and again on the
 * way out. Both views draw the counted limits from one table, which keeps their order and labels
 * the same.
 */
import {
  DISPATCH_MODES,
  RISK_LEVELS,
  type Agent,
  type DelegationCapability,
  type DelegationLimits,
} from "@corvane/client-sdk/agents/workers.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, may, useAgentsScreen } from "../context.ts";
import { WORKER_ERRORS } from "../errors.ts";
import { NumberField } from "../form/NumberField.tsx";
import { agentsWrite } from "../writes.ts";

/**
 * Order here is the order of the rows and of the form fields. The number is the upper bound of the
 * input in the dialog; the read-only list ignores it. A name must be both a numeric field of the
 * limits and the last part of a delegationControl message key.
 */
const COUNTED_LIMITS = [
  ["maxDepth", 8],
  ["maxFanout", 32],
  ["maxParallel", 32],
  ["maxToolCalls", 1_000_000],
  ["maxTokens", 1e12],
] as const;

/** Of an ISO 8601 duration in days and less. */
function secondsOf(duration: string): number {
  // Groups that are absent come back undefined and take the default 0, and a string that does not
  // match at all falls back to an empty array, so it reads as 0 seconds.
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] =
    /^P(?:(\d+)D)?T?(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?$/.exec(duration) ?? [];
  // Works from the largest unit down: P1DT2H gives (1 * 24 + 2) * 60 * 60 = 93600, and PT1M30S
  // gives 90.
  return ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
}

/**
 * Copies the editable fields by name, so that employeeId and whatever else the capability carries
 * stay out of the form state. A new limit has to be added here as well as to the form, or it is
 * dropped from the edit.
 */
const limitsOf = (limits: DelegationLimits): DelegationLimits => ({
  dispatchMode: limits.dispatchMode,
  maxRiskLevel: limits.maxRiskLevel,
  maxDepth: limits.maxDepth,
  maxFanout: limits.maxFanout,
  maxParallel: limits.maxParallel,
  maxTokens: limits.maxTokens,
  maxCost: limits.maxCost,
  currency: limits.currency,
  maxToolCalls: limits.maxToolCalls,
  maxWallClock: limits.maxWallClock,
});

function DelegationDialog({
  capability,
  onClose,
}: {
  readonly capability: DelegationCapability;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const { employeeId } = capability;
  // The initialiser runs on the first render only, so a capability that is reloaded while the
  // dialog is open does not overwrite what the user has entered.
  const [limits, setLimits] = useState(() => limitsOf(capability));
  // Kept apart from limits because the input works on a number while the limit is a string: PT90S
  // starts as 1.5. The string in limits.maxWallClock is not changed by the form and serves as the
  // reference for the comparison below.
  const [minutes, setMinutes] = useState(secondsOf(capability.maxWallClock) / 60);
  // Compares minutes, not strings, and keeps the loaded string when they agree. Otherwise PT1H
  // would be rewritten as PT3600S, an apparent edit of the same length of time.
  const isUntouched = minutes === secondsOf(limits.maxWallClock) / 60;
  // Rounded to whole seconds: 1.5 minutes becomes PT90S and the minimum of 0.1 becomes PT6S.
  const edited = isUntouched ? limits : { ...limits, maxWallClock: `PT${Math.round(minutes * 60)}S` };
  // Labels are given per field, and the pairs add a function that words the value, such as 1.5 for
  // PT90S. The currency has no input of its own and shares the label of the cost it belongs to.
  const write = useSharedEdit(capability, edited, {
    fieldsOf: limitsOf,
    reloads: agentsWrite.invalidates,
    labels: {
      dispatchMode: [
        t("digitalEmployees.delegationControl.dispatchMode"),
        (mode) => t(`digitalEmployees.delegationControl.mode.${mode}`),
      ],
      maxRiskLevel: [
        t("digitalEmployees.delegationControl.maxRiskLevel"),
        (level) => t(`agents.risk.${level}`),
      ],
      maxDepth: t("digitalEmployees.delegationControl.maxDepth"),
      maxFanout: t("digitalEmployees.delegationControl.maxFanout"),
      maxParallel: t("digitalEmployees.delegationControl.maxParallel"),
      maxTokens: t("digitalEmployees.delegationControl.maxTokens"),
      maxCost: t("digitalEmployees.delegationControl.maxCost"),
      currency: t("digitalEmployees.delegationControl.maxCost"),
      maxToolCalls: t("digitalEmployees.delegationControl.maxToolCalls"),
      maxWallClock: [t("agents.asset.latencyMinutes"), (duration) => String(secondsOf(duration) / 60)],
    },
  });
  // The fields and the version come from the shared edit, not straight from the state above. Since
  // errors follows the spread of agentsWrite it replaces that entry whole, which is why
  // WORKER_ERRORS is spread again beside the fallback.
  const form = useWriteForm(
    () => write((fields, { version }) => api.configureDelegationCapability(employeeId, version, fields)),
    {
      ...agentsWrite,
      successMessage: t("agents.notice.updated"),
      errors: { ...WORKER_ERRORS, fallback: "digitalEmployees.delegationControl.saveFailed" },
      onClose,
    },
  );
  return (
    <FormDialog {...form} title={t("digitalEmployees.delegationControl.title")}>
      <div className="grid grid-cols-2 items-start gap-x-4">
        <Field label={t("digitalEmployees.delegationControl.dispatchMode")}>
          <Select
            value={limits.dispatchMode}
            choices={DISPATCH_MODES.map((value) => ({
              value,
              label: t(`digitalEmployees.delegationControl.mode.${value}`),
            }))}
            onValueChange={(dispatchMode) => setLimits({ ...limits, dispatchMode })}
          />
        </Field>
        <Field label={t("digitalEmployees.delegationControl.maxRiskLevel")}>
          <Select
            value={limits.maxRiskLevel}
            choices={RISK_LEVELS.map((value) => ({ value, label: t(`agents.risk.${value}`) }))}
            onValueChange={(maxRiskLevel) => setLimits({ ...limits, maxRiskLevel })}
          />
        </Field>
        {COUNTED_LIMITS.map(([name, max]) => (
          <NumberField
            key={name}
            label={t(`digitalEmployees.delegationControl.${name}`)}
            min={1}
            max={max}
            value={limits[name]}
            onValueChange={(value) => setLimits({ ...limits, [name]: value })}
          />
        ))}
        <NumberField
          label={t("digitalEmployees.delegationControl.maxCost")}
          description={t("agents.asset.costHint")}
          min={0}
          max={1e9}
          step="any"
          value={limits.maxCost}
          onValueChange={(maxCost) => setLimits({ ...limits, maxCost })}
        />
        <NumberField
          label={t("agents.asset.latencyMinutes")}
          min={0.1}
          max={43_200}
          step="any"
          value={minutes}
          onValueChange={setMinutes}
        />
      </div>
    </FormDialog>
  );
}

export function DelegationSection({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const format = useFormat();
  const { api, onChanges, renderUncountedModels } = useAgentsScreen();
  const [isEditing, setEditing] = useState(false);
  // The worker's id is part of the key, so two workers do not share an entry. The leading AGENTS
  // is the key that agentsWrite lists for invalidation, which ties this query to the writes of
  // these screens.
  const capability = useQuery({
    key: [AGENTS, "delegation", worker.id],
    load: () => api.loadDelegationCapability(worker.id),
    invalidateOn: [onChanges(["agent_delegation"], worker.id)],
  });
  // A maxCost of 0 means no limit: it is worded as unlimited, and the note on uncounted models
  // appears only above 0. The duration formatter is given milliseconds, hence the factor 1000. The
  // dialog is mounted only while editing, so each opening starts from the capability loaded by
  // then.
  return (
    <Section
      title={t("digitalEmployees.delegationControl.title")}
      description={t("digitalEmployees.delegationControl.hint")}
      actions={
        may(worker, "UPDATE") && (
          <Button size="compact" disabled={!capability.data} onClick={() => setEditing(true)}>
            {t("common.edit")}
          </Button>
        )
      }
    >
      <AsyncView query={capability} errors={{ fallback: "digitalEmployees.delegationControl.loadFailed" }}>
        {(limits) => (
          <>
            <div className="mb-3 empty:hidden">{limits.maxCost > 0 && renderUncountedModels()}</div>
            <DescriptionList className="grid-cols-[auto_1fr_auto_1fr] rounded-lg border border-line px-4 py-3">
              <DescriptionItem label={t("digitalEmployees.delegationControl.dispatchMode")}>
                {t(`digitalEmployees.delegationControl.mode.${limits.dispatchMode}`)}
              </DescriptionItem>
              <DescriptionItem label={t("digitalEmployees.delegationControl.maxRiskLevel")}>
                {t(`agents.risk.${limits.maxRiskLevel}`)}
              </DescriptionItem>
              {COUNTED_LIMITS.map(([name]) => (
                <DescriptionItem key={name} label={t(`digitalEmployees.delegationControl.${name}`)}>
                  {format.number(limits[name])}
                </DescriptionItem>
              ))}
              <DescriptionItem label={t("digitalEmployees.delegationControl.maxCost")}>
                {limits.maxCost > 0
                  ? format.currency(limits.maxCost, limits.currency)
                  : t("agents.asset.unlimited")}
              </DescriptionItem>
              <DescriptionItem label={t("agents.asset.latency")}>
                {format.duration(secondsOf(limits.maxWallClock) * 1000)}
              </DescriptionItem>
            </DescriptionList>
          </>
        )}
      </AsyncView>
      {isEditing && capability.data && (
        <DelegationDialog capability={capability.data} onClose={() => setEditing(false)} />
      )}
    </Section>
  );
}
