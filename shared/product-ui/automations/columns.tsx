/*
 * Defines the columns of the automations table and the small components that fill their cells.
 * `useAutomationColumns` binds translation, format and locale once, and its cell functions receive
 * an automation per row. Cells that need hooks of their own, such as `Actions` and `NextRun`, are
 * components and not plain functions, since a cell function may not call hooks by itself. Wording
 * shared with other screens comes from `texts.ts`.
 */
import type { Automation, AutomationRunTick } from "@corvane/client-sdk/automations/records.ts";
import Play from "lucide-react/icons/play";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { RunTicks, type TickTone } from "../components/charts/RunTicks.tsx";
import { cn } from "../components/cn.ts";
import { IdentityAvatar } from "../components/identity/IdentityAvatar.tsx";
import type { Column } from "../components/lists/DataTable.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { AutomationMenu, EnabledSwitch, useRunNow } from "./AutomationMenu.tsx";
import { may } from "./context.ts";
import { executorName, runStatusText, startsText } from "./texts.ts";

/**
 * The record is keyed by the status type, so a status added there fails to compile until it has a
 * tone here. A cancelled run looks like a failed one, and a skipped one stays neutral.
 */
const TICK_TONES: Readonly<Record<AutomationRunTick["status"], TickTone>> = {
  QUEUED: "active",
  RUNNING: "active",
  COMPLETED: "success",
  FAILED: "danger",
  CANCELLED: "danger",
  SKIPPED: "neutral",
};

function NextRun({ automation: { enabled, pause, nextRunAt } }: { readonly automation: Automation }) {
  const t = useTranslate();
  // A pause is checked before `enabled`, so an automation that is both paused and switched off
  // reads as paused. The next time appears when neither holds, and a dash stands for none.
  if (pause) return <span className="text-danger-ink">{t("automation.state.paused")}</span>;
  if (!enabled) return t("automation.status.disabled");
  return nextRunAt ? <RelativeTime value={nextRunAt} /> : "—";
}

function RecentRuns({ runs }: { readonly runs: readonly AutomationRunTick[] }) {
  const t = useTranslate();
  // The first entry is taken as the latest run, so `runs` has to come newest first. The ticks are
  // reversed below to run from oldest to newest.
  const [last] = runs;
  if (!last) return <span className="text-muted">{t("automation.noRuns")}</span>;
  const { status, createdAt } = last;
  // This outranks the status in the ticks: a COMPLETED run that is incomplete gets "warning" and
  // not "success". It still counts as completed in the label for screen readers.
  const isLacking = (run: AutomationRunTick) => run.isIncomplete || run.isRejected;
  const isActive = status === "RUNNING" || status === "QUEUED";
  // With runs COMPLETED, FAILED and COMPLETED the label gets 2 completed of 3. The age of the
  // latest run is left out while it is queued or running, when the status text stands alone.
  return (
    <span className="flex items-center gap-2.5">
      <RunTicks
        aria-label={t("automation.recentRuns", {
          completed: runs.filter((run) => run.status === "COMPLETED").length,
          total: runs.length,
        })}
        ticks={runs
          .map((run) => ({ id: run.id, tone: isLacking(run) ? "warning" : TICK_TONES[run.status] }) as const)
          .toReversed()}
      />
      <span
        className={cn(
          "truncate text-muted",
          isActive && "text-accent-ink",
          isLacking(last) && "text-warning-ink",
          status === "FAILED" && "text-danger-ink",
        )}
      >
        {runStatusText(last, t)}
        {!isActive && (
          <>
            {" · "}
            <RelativeTime narrow value={createdAt} />
          </>
        )}
      </span>
    </span>
  );
}

function Actions({ automation }: { readonly automation: Automation }) {
  const t = useTranslate();
  // The hook runs before the permission check, because hooks must be called on every render,
  // whether or not the button is shown.
  const { busy, run } = useRunNow(automation);
  return (
    <span className="flex items-center justify-end">
      {may(automation, "RUN") && (
        <IconButton size="compact" icon={Play} label={t("automation.runNow")} busy={busy} onClick={run} />
      )}
      <AutomationMenu automation={automation} />
    </span>
  );
}

/**
 * The array is built anew on each render of the caller, so its identity can't serve as a sign that
 * something changed. Columns without a `width` leave theirs to the table.
 */
export function useAutomationColumns(): Column<Automation>[] {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  return [
    {
      id: "enabled",
      header: t("automation.enabled"),
      width: 60,
      cell: (automation) => <EnabledSwitch automation={automation} />,
    },
    {
      id: "title",
      header: t("common.name"),
      className: "font-medium",
      // The `title` attribute keeps the full name within reach when the column cuts it off.
      cell: ({ title, enabled }) => (
        <span title={title} className={cn(!enabled && "text-muted")}>
          {title}
        </span>
      ),
    },
    {
      id: "executor",
      header: t("automation.executor"),
      width: 120,
      secondary: true,
      // The name falls back to the kind of executor when there is none to show, so the avatar's
      // label and the text beside it agree.
      cell: (automation) => (
        <span className="flex items-center gap-2">
          <IdentityAvatar
            size="tiny"
            identityType={automation.executor.source}
            stableId={automation.executorId}
            label={executorName(automation, t)}
          />
          <span className="truncate">{executorName(automation, t)}</span>
        </span>
      ),
    },
    {
      id: "when",
      header: t("automation.when"),
      width: 162,
      secondary: true,
      // The text is made once and used twice, so the tooltip matches what the cell shows.
      cell: (automation) => {
        const text = startsText(automation, t, format, locale);
        return <span title={text}>{text}</span>;
      },
    },
    {
      id: "next",
      header: t("automation.next"),
      width: 108,
      className: "text-muted",
      cell: (automation) => <NextRun automation={automation} />,
    },
    {
      id: "recent",
      header: t("automation.recent"),
      width: 220,
      cell: ({ recentRuns }) => <RecentRuns runs={recentRuns} />,
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: 72,
      className: "px-1",
      cell: (automation) => <Actions automation={automation} />,
    },
  ];
}
