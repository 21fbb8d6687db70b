/*
 * Lets a maintainer of a digital employee go through its memory: candidates to decide on, memories
 * already kept, and the snapshot with its policy. The chosen `view` drives the rest, from the rows
 * and button labels to the API call behind a dismissal and the panel that a row opens. Promoting
 * and dismissing share one batch, whether for a single row or a selection. A dismissal takes two
 * steps: the button stores the items in `dismissed`, which opens a dialog for the reason, and
 * saving there starts the batch.
 */
import type { EmployeeMemory, EmployeeMemoryOverview } from "@corvane/client-sdk/agents/memory.ts";
import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import Brain from "lucide-react/icons/brain";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { PageBody, Toolbar } from "../../components/layout/Page.tsx";
import { DataTable, type Column } from "../../components/lists/DataTable.tsx";
import { SelectedCount } from "../../components/lists/SelectedCount.tsx";
import { useBatch } from "../../data/useBatch.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { may, useAgentsScreen } from "../context.ts";
import { MEMORY_ERRORS } from "../errors.ts";
import { TextDialog } from "../TextDialog.tsx";
import { agentsWrite } from "../writes.ts";
import { CorrectionDialog, MemorySheet } from "./memoryDialogs.tsx";
import { MemorySettings } from "./MemorySettings.tsx";

/**
 * The first two names are also keys of `memory`, and the rows and counts are looked up by them.
 * The snapshot is not a list and is handled apart.
 */
const VIEWS = ["candidates", "memories", "snapshot"] as const;
/**
 * HIGH and CRITICAL share a tone, so only the text of the badge tells them apart.
 */
const RISK_TONES = { LOW: "neutral", MEDIUM: "warning", HIGH: "danger", CRITICAL: "danger" } as const;

interface MemoryTabProps {
  readonly worker: Agent;
  readonly memory: EmployeeMemoryOverview;
}

export function MemoryTab({ worker, memory }: MemoryTabProps) {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  const { api } = useAgentsScreen();
  // Opens on the candidates when there are some. This is decided once on mounting, so the view
  // does not jump away when the last candidate has been dealt with.
  const [view, setView] = useState<(typeof VIEWS)[number]>(
    memory.candidates.length > 0 ? "candidates" : "memories",
  );
  const [opened, setOpened] = useState<EmployeeMemory>();
  // Holds the items themselves, so the reason dialog applies to what was chosen at the click even
  // if the selection changes afterwards.
  const [dismissed, setDismissed] = useState<readonly EmployeeMemory[]>();
  // Because promotion and dismissal share this batch, its pending state disables the action
  // buttons of all rows and of the toolbar together.
  const batch = useBatch<EmployeeMemory>({
    ...agentsWrite,
    errors: MEMORY_ERRORS,
    partialMessage: "agents.memory.notice.batchPartial",
  });
  const mayUpdate = may(worker, "UPDATE");
  const isReview = view === "candidates";
  const rows = view === "snapshot" ? [] : memory[view];
  // Keeps only selected rows that the current view contains. With keys a and b selected and only b
  // among the rows, the toolbar counts and acts on b alone.
  const selected = rows.filter(({ id }) => batch.selection.keys.has(id));
  const dismissLabel = t(isReview ? "agents.memory.reject" : "agents.memory.invalidate");

  // Takes just the length of the list. One promoted item uses the key ending in `promoted`, and
  // three use the one ending in `promotedMany` with count 3.
  const notice = (verb: "promoted" | "rejected" | "invalidated", { length: count }: readonly unknown[]) =>
    count === 1 ? t(`agents.memory.notice.${verb}`) : t(`agents.memory.notice.${verb}Many`, { count });
  const promote = (items: readonly EmployeeMemory[]) =>
    batch.mutate({
      items,
      // Each item goes out with its own version, so one call is made per memory even for a large
      // selection.
      apply: ({ id, version }) => api.promoteMemory(id, version),
      successMessage: notice("promoted", items),
    });
  // Returns what `batch.run` gives, because the reason dialog passes it on as the result of its
  // `onSave`. Promoting starts from a plain click and has nobody to hand a result to.
  const dismiss = (items: readonly EmployeeMemory[], reason: string) =>
    batch.run({
      items,
      // The method is picked first and then called on its own, without `api` in front, so both
      // methods have to work without `this`.
      apply: ({ id, version }) => (isReview ? api.rejectMemory : api.invalidateMemory)(id, version, reason),
      successMessage: notice(isReview ? "rejected" : "invalidated", items),
    });

  // With a size these are the buttons inside a row, and dismissing is toned down to "ghost". In
  // the toolbar the size is undefined, and so is the tone.
  const buttons = (items: readonly EmployeeMemory[], size?: "compact") => (
    <span className="inline-flex gap-1.5">
      <Button
        size={size}
        tone={size && "ghost"}
        disabled={batch.isPending}
        onClick={() => setDismissed(items)}
      >
        {dismissLabel}
      </Button>
      {isReview && (
        <Button size={size} disabled={batch.isPending} onClick={() => promote(items)}>
          {t("agents.memory.promote")}
        </Button>
      )}
    </span>
  );
  // Built on each render because the last column follows the view: reviewing needs room for two
  // buttons and gets a width of 190, while kept memories have one button and get 130.
  const columns: Column<EmployeeMemory>[] = [
    {
      id: "summary",
      header: t("agents.memory.summary"),
      // Empty parts are filtered out before joining, so that no separator is left without text
      // beside it.
      cell: ({ summary, memoryType, sourceActorId, occurredAt }) => (
        <div className="py-1">
          <p className="line-clamp-2 whitespace-normal">{summary}</p>
          <p className="truncate text-sm text-muted">
            {[
              t(`agents.memory.type.${memoryType}`),
              nameOf(sourceActorId, t("permissions.formerMember")),
              format.date(occurredAt),
            ]
              .filter(Boolean)
              .join(" · ")}
          </p>
        </div>
      ),
    },
    {
      id: "risk",
      header: t("agents.memory.risk"),
      width: 96,
      cell: ({ riskLevel }) => <Badge tone={RISK_TONES[riskLevel]}>{t(`agents.risk.${riskLevel}`)}</Badge>,
    },
    {
      id: "actions",
      header: t("common.actions"),
      hideHeader: true,
      width: isReview ? 190 : 130,
      align: "end",
      // Rows have no buttons without the UPDATE permission. The table then gets no selection
      // either, which keeps the toolbar actions out of reach.
      cell: (row) => mayUpdate && buttons([row], "compact"),
    },
  ];

  // A count of 0 becomes an empty string and trim removes the space before it, so a view with 4
  // entries ends in "4" and an empty one shows its name alone. Opening a candidate leads to the
  // correction dialog if the viewer may update the worker. In all other cases the memory opens in
  // the read-only sheet.
  return (
    <>
      <Toolbar
        end={
          selected.length > 0 && (
            <>
              <SelectedCount count={selected.length} />
              {buttons(selected)}
            </>
          )
        }
      >
        <SegmentedControl
          aria-label={t("agents.tab.memory")}
          value={view}
          onValueChange={setView}
          choices={VIEWS.map((value) => ({
            value,
            label:
              `${t(`agents.memory.view.${value}`)} ${value === "snapshot" ? "" : memory[value].length || ""}`.trim(),
          }))}
        />
      </Toolbar>
      {view === "snapshot" ? (
        <PageBody narrow>
          <MemorySettings worker={worker} memory={memory} />
        </PageBody>
      ) : (
        <PageBody>
          {rows.length === 0 ? (
            <EmptyState
              icon={Brain}
              title={t(`agents.memory.empty.${view}`)}
              description={t("agents.memory.hint")}
            />
          ) : (
            <DataTable
              aria-label={t(`agents.memory.view.${view}`)}
              columns={columns}
              rows={rows}
              rowKey={({ id }) => id}
              selection={mayUpdate ? batch.selection : undefined}
              onOpen={setOpened}
            />
          )}
        </PageBody>
      )}
      {opened &&
        (isReview && mayUpdate ? (
          <CorrectionDialog candidate={opened} onClose={() => setOpened(undefined)} />
        ) : (
          <MemorySheet memory={opened} onClose={() => setOpened(undefined)} />
        ))}
      {dismissed && (
        <TextDialog
          title={dismissLabel}
          description={
            dismissed.length === 1
              ? dismissed[0]?.summary
              : t("common.selectedCount", { count: dismissed.length })
          }
          label={t("agents.memory.reason")}
          maxLength={2000}
          submitLabel={dismissLabel}
          onSave={(reason) => dismiss(dismissed, reason)}
          onClose={() => setDismissed(undefined)}
        />
      )}
    </>
  );
}
