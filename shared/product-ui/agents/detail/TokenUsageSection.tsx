/*
 * Shows how many tokens one worker has used over the last 7, 30 or 90 days, as a bar for a day and
 * a line for a model. The picked range goes into the query key, and the load turns it into
 * calendar days and a period that carries the user's UTC offset. The dates come back together with
 * the usage, so the chart can draw a bar of zero for a day the answer leaves out.
 */
import type { TokenUsage } from "@corvane/client-sdk/agents/activity.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { useState } from "react";
import { DailyBarChart } from "../../components/charts/DailyBarChart.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { LOAD_ERRORS } from "../errors.ts";

const DAY_MS = 86_400_000;

/** The last days where the user is. The offset tells the control plane when each begins. */
function lastDays(length: number) {
  const minutes = -new Date().getTimezoneOffset();
  // The sign is taken off before the split and put back in startIn, since the remainder and the
  // padding need positive numbers. An offset of 330 minutes gives "05" and "30", and -180 gives
  // "03" and "00".
  const [hour, minute] = [Math.abs(minutes) / 60, Math.abs(minutes) % 60].map((part) =>
    String(Math.floor(part)).padStart(2, "0"),
  );
  // Shifting the clock by the offset first makes the UTC date read as the user's date. At 22:00
  // UTC with an offset of 180 minutes, this yields the next day.
  const dateIn = (days: number) =>
    new Date(Date.now() + minutes * 60_000 + days * DAY_MS).toISOString().slice(0, 10);
  // For a length of 7 the dates run from dateIn(-6) to dateIn(0). The period ends at startIn(1),
  // the start of tomorrow, so that it takes in the whole of today.
  const startIn = (days: number) => `${dateIn(days)}T00:00:00${minutes < 0 ? "-" : "+"}${hour}:${minute}`;
  return {
    dates: Array.from({ length }, (_, index) => dateIn(index + 1 - length)),
    period: { from: startIn(1 - length), to: startIn(1) },
  };
}

const tokensOf = (usage: TokenUsage | undefined) => (usage ? usage.inputTokens + usage.outputTokens : 0);

export function TokenUsageSection({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const format = useFormat();
  const { api } = useAgentsScreen();
  const [range, setRange] = useState("30");
  // The last activity is part of the key, so usage is read anew once the worker has been active
  // again.
  const usage = useQuery({
    key: [AGENTS, "usage", worker.id, range, worker.lastActivityAt],
    async load() {
      // Worked out in the load and returned with its answer, so that the bars match the period
      // that was asked for even if another range has been picked since.
      const { dates, period } = lastDays(Number(range));
      return { dates, ...(await api.digitalEmployeeTokenUsage(worker.id, period)) };
    },
    keepPrevious: true,
  });
  const title = t("digitalEmployees.usage.title");
  return (
    <Section
      title={title}
      actions={
        <SegmentedControl
          aria-label={title}
          value={range}
          onValueChange={setRange}
          choices={[7, 30, 90].map((count) => ({
            value: String(count),
            label: t("runtime.usage.days", { count }),
          }))}
        />
      }
    >
      <AsyncView
        query={usage}
        errors={LOAD_ERRORS}
        skeleton={<Skeleton className="h-10" />}
        isEmpty={({ days }) => days.length === 0}
        empty={<p className="text-sm text-muted">{t("runtime.usage.empty")}</p>}
      >
        {({ dates, days, models }) => (
          <>
            <DailyBarChart
              name={t("runtime.usage.tokens")}
              days={dates.map((date) => ({ date, value: tokensOf(days.find((day) => day.date === date)) }))}
            />
            <DescriptionList className="mt-3">
              {models.map((each) => (
                <DescriptionItem
                  key={each.model}
                  label={plainModelName(each.model) || t("agents.model.default")}
                >
                  {t("digitalEmployees.usage.model", {
                    count: each.runs,
                    input: format.compactNumber(each.inputTokens),
                    output: format.compactNumber(each.outputTokens),
                  })}
                </DescriptionItem>
              ))}
            </DescriptionList>
          </>
        )}
      </AsyncView>
    </Section>
  );
}
