/*
 * Shows a worker's cost this month against its limits and lets those who may update the worker
 * edit them. `BudgetSection` mounts `BudgetDialog` while editing, so the draft starts from the
 * worker's budget at each opening. Saving passes the draft through `useSharedEdit` to
 * `updateBudget`. A cost limit of 0 means unlimited in both parts.
 */
import type { Agent, AgentBudget } from "@corvane/client-sdk/agents/workers.ts";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { ProgressBar } from "../../components/feedback/ProgressBar.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { may, useAgentsScreen } from "../context.ts";
import { NumberField } from "../form/NumberField.tsx";
import { agentsWrite } from "../writes.ts";

/** Model prices are in this currency, and there are no exchange rates. */
const CURRENCY = "USD";
/**
 * Latency is stored in milliseconds and edited in minutes: 24 hours are 86,400,000 ms, which the
 * dialog shows as 1440, the highest value its field takes.
 */
const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
/**
 * Also the dialog's starting point for a worker without a budget, so saving just a cost limit
 * stores the 24 hours along with it.
 */
const NO_BUDGET: AgentBudget = {
  monthlyCostBudget: 0,
  perRunCostBudget: 0,
  currency: CURRENCY,
  /** The longest. Whoever limits costs doesn't mean to end long tasks. */
  latencyBudgetMillis: 24 * HOUR_MS,
};

/**
 * The currency comes last so that it wins over the stored one. The amounts keep their numbers, as
 * nothing is converted.
 */
const budgetOf = ({ budget }: Agent): AgentBudget => ({ ...(budget ?? NO_BUDGET), currency: CURRENCY });

function BudgetDialog({ worker, onClose }: { readonly worker: Agent; readonly onClose: () => void }) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const format = useFormat();
  // Read once on mount, so a newer `worker` doesn't wipe out the draft, while `useSharedEdit`
  // below gets the current one.
  const [budget, setBudget] = useState(() => budgetOf(worker));
  const cost = (amount: number) => format.currency(amount, CURRENCY);
  const write = useSharedEdit(worker, budget, {
    fieldsOf: budgetOf,
    reloads: agentsWrite.invalidates,
    labels: {
      monthlyCostBudget: [t("agents.asset.monthlyCostBudget"), cost],
      perRunCostBudget: [t("agents.asset.perRunCostBudget"), cost],
      latencyBudgetMillis: [t("agents.asset.latency"), format.duration],
      currency: t("agents.asset.budget"),
    },
  });
  // Take the version from the record that `write` hands over with the limits, not from `worker`,
  // so that the two belong together.
  const form = useWriteForm(
    () => write((limits, { version }) => api.updateBudget(worker.id, version, limits)),
    {
      ...agentsWrite,
      successMessage: t("agents.asset.budgetSucceeded"),
      onClose,
    },
  );
  // A function that is called, not a component: a component defined in here would be a new type at
  // each render, and its input would remount and lose focus while typing.
  const costField = (name: "monthlyCostBudget" | "perRunCostBudget") => (
    <NumberField
      label={t(`agents.asset.${name}`)}
      description={t("agents.asset.costHint")}
      min={0}
      max={1e9}
      value={budget[name]}
      onValueChange={(value) => setBudget({ ...budget, [name]: value })}
    />
  );
  // Fractions of a minute are allowed and rounded to whole milliseconds: 0.1 becomes 6,000 and 1.5
  // becomes 90,000.
  return (
    <FormDialog {...form} size="small" title={t("agents.asset.budget")}>
      {costField("monthlyCostBudget")}
      {costField("perRunCostBudget")}
      <NumberField
        label={t("agents.asset.latencyMinutes")}
        min={0.1}
        max={1440}
        step="any"
        value={budget.latencyBudgetMillis / MINUTE_MS}
        onValueChange={(minutes) =>
          setBudget({ ...budget, latencyBudgetMillis: Math.round(minutes * MINUTE_MS) })
        }
      />
    </FormDialog>
  );
}

interface BudgetSectionProps {
  readonly worker: Agent;
  readonly monthCost: number;
  readonly monthUnpricedTokens: number;
}

export function BudgetSection({ worker, monthCost, monthUnpricedTokens }: BudgetSectionProps) {
  const t = useTranslate();
  const { renderUncountedModels } = useAgentsScreen();
  const format = useFormat();
  const [isEditing, setEditing] = useState(false);
  // Amounts here are shown in the stored currency. Without a budget both cost limits are 0 and
  // read as unlimited.
  const { monthlyCostBudget, perRunCostBudget, currency } = worker.budget ?? NO_BUDGET;
  const limit = (amount: number) =>
    amount > 0 ? format.currency(amount, currency) : t("agents.asset.unlimited");
  // The progress bar needs a limit above 0, which also keeps the division from having a zero below
  // it. It turns to the danger tone on reaching the limit: 50 of 50 does, 49 of 50 doesn't. The
  // latency row asks `worker.budget` itself, because the fallback would show 24 hours for a worker
  // that has no budget. The wrapper at the top hides when empty, so its margin leaves no gap.
  return (
    <Section
      title={t("agents.asset.budget")}
      actions={
        may(worker, "UPDATE") && (
          <Button size="compact" onClick={() => setEditing(true)}>
            {t("agents.asset.editBudget")}
          </Button>
        )
      }
    >
      <div className="mb-3 empty:hidden">
        {(monthlyCostBudget > 0 || perRunCostBudget > 0) && renderUncountedModels(worker)}
      </div>
      <DescriptionList className="rounded-lg border border-line px-4 py-3">
        <DescriptionItem label={t("agents.asset.monthCost")}>
          <span className="flex items-center gap-4">
            <span className="shrink-0 tabular-nums">
              {format.currency(monthCost, currency)} / {limit(monthlyCostBudget)}
            </span>
            {monthlyCostBudget > 0 && (
              <ProgressBar
                aria-label={t("agents.asset.monthCost")}
                className="grow"
                tone={monthCost >= monthlyCostBudget ? "danger" : "accent"}
                value={monthCost / monthlyCostBudget}
              />
            )}
          </span>
          {monthUnpricedTokens > 0 && (
            <span className="block text-sm text-muted">
              {t("usage.metric.unpriced", { tokens: format.compactNumber(monthUnpricedTokens) })}
            </span>
          )}
        </DescriptionItem>
        <DescriptionItem label={t("agents.asset.perRunCostBudget")}>
          {limit(perRunCostBudget)}
        </DescriptionItem>
        <DescriptionItem label={t("agents.asset.latency")}>
          {worker.budget ? format.duration(worker.budget.latencyBudgetMillis) : t("agents.asset.unlimited")}
        </DescriptionItem>
      </DescriptionList>
      {isEditing && <BudgetDialog worker={worker} onClose={() => setEditing(false)} />}
    </Section>
  );
}
