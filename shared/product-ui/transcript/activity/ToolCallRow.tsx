/*
 * Draws tool calls as transcript rows, singly or as a group of one kind. ToolCallRow derives a
 * displayed status, a note, a short state and any permission answer from the call, then hands the
 * diff and the details to ToolCallDetails. ToolGroupRow sums up its calls in one line and renders
 * a ToolCallRow for each inside. Both go through displayStatus, so a call left unfinished when its
 * turn ended reads as stopped instead of busy.
 */
import { readAutomationToolCall, type AutomationToolCall } from "@corvane/client-sdk/automations/toolCall.ts";
import { toolCallDiff, type WritingProgress } from "@corvane/client-sdk/toolCalls/fileChanges.ts";
import { toolActionLabel, webActivitySummary } from "@corvane/client-sdk/toolCalls/labels.ts";
import { toolCallName, toolDisplayKind, type ToolDisplayKind } from "@corvane/client-sdk/toolCalls/names.ts";
import { isCount, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { DELEGATED_PREVIEW_OUTPUT_FIELD, readPreviewPaths } from "@corvane/client-sdk/toolCalls/paths.ts";
import { shellCommandRunningLabel } from "@corvane/client-sdk/toolCalls/shellCommands.ts";
import type { WorkbenchToolCall } from "@corvane/client-sdk/workbench/history.ts";
import { toolFailureMessageKey } from "@corvane/client-sdk/workbench/toolFailures.ts";
import Brain from "lucide-react/icons/brain";
import CalendarClock from "lucide-react/icons/calendar-clock";
import FileText from "lucide-react/icons/file-text";
import FolderInput from "lucide-react/icons/folder-input";
import Globe from "lucide-react/icons/globe";
import Pencil from "lucide-react/icons/pencil";
import Repeat from "lucide-react/icons/repeat";
import Search from "lucide-react/icons/search";
import Terminal from "lucide-react/icons/terminal";
import Trash from "lucide-react/icons/trash";
import Wrench from "lucide-react/icons/wrench";
import { memo, useMemo } from "react";
import { FileChip } from "../../attachments/FileChip.tsx";
import type { Icon } from "../../components/icon.tsx";
import { localTimeZone } from "@corvane/client-sdk/automations/schedule.ts";
import { scheduleText, upcomingTimesText } from "@corvane/client-sdk/schedules/scheduleText.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { ActivityRow, OutputBox } from "./ActivityRow.tsx";
import { DiffStat } from "./DiffView.tsx";
import { ToolCallDetails } from "./ToolCallDetails.tsx";

/**
 * The Record type requires an entry for each ToolDisplayKind, so a new kind fails type checking
 * until it has an icon here.
 */
const ICONS: Readonly<Record<ToolDisplayKind, Icon>> = {
  read: FileText,
  edit: Pencil,
  delete: Trash,
  move: FolderInput,
  search: Search,
  execute: Terminal,
  think: Brain,
  fetch: Globe,
  web: Globe,
  switch_mode: Repeat,
  other: Wrench,
};

/** A call that is unfinished after its turn has ended was stopped. */
export const displayStatus = ({ status }: WorkbenchToolCall, live: boolean) =>
  live || status === "completed" || status === "failed" ? status : "stopped";

/** When the automation runs, in words: the call's title has the schedule as it was written. */
function AutomationNote({ title, schedule, timezone, once }: AutomationToolCall) {
  const t = useTranslate();
  const format = useFormat();
  // A schedule without a time zone of its own is worded in the local one. The zone's name is added
  // to the note only when the call gave it.
  const zone = timezone ?? localTimeZone();
  // Absent parts are filtered out before joining, so a call without a time zone reads "title ·
  // schedule" with no trailing separator. A one-time automation shows just its next time.
  const parts = [
    title,
    schedule &&
      (once ? upcomingTimesText(schedule, zone, format, 1) : scheduleText(schedule, zone, t, format)),
    schedule && timezone,
  ];
  return <p className="text-muted">{parts.filter(Boolean).join(" · ")}</p>;
}

interface ToolCallRowProps {
  readonly call: WorkbenchToolCall;
  /** The call's turn is still running. */
  readonly live: boolean;
  /** The agent went on after this failure, so it is no cause for alarm. */
  readonly superseded?: boolean;
}

/** One tool call, with its command and output, diff or result behind a disclosure. */
export const ToolCallRow = memo(function ToolCallRow({ call, live, superseded }: ToolCallRowProps) {
  const [t, format] = [useTranslate(), useFormat()];
  const { decision } = call;
  // The satisfies check ties the field name to WritingProgress at compile time: renaming it there
  // breaks the build here instead of silently losing the count.
  const writtenLines = valueAt(call.output, "writtenLines" satisfies keyof WritingProgress);
  const status = displayStatus(call, live);
  // Both memos, like the memo around the row, compare the call by identity. An updated call must
  // arrive as a new object, or the row keeps showing the old diff.
  const diff = useMemo(() => toolCallDiff(call), [call]);
  const automation = useMemo(() => readAutomationToolCall(call), [call]);
  // Uses the displayed status, so a command whose turn has ended gets the ordinary label and does
  // not open by itself.
  const isRunningCommand = status === "in_progress" && call.kind === "execute";
  // Without a key the note falls back to the general failure message, and the details below show
  // the call's own output text, which they leave out when a key exists.
  const failureKey = toolFailureMessageKey(call.output);
  const isMirrored = valueAt(call.output, DELEGATED_PREVIEW_OUTPUT_FIELD) !== undefined;
  // Previews appear only on completed calls, either mirrored from a delegated run or made by a
  // tool whose name starts with "generate_". For mirrored calls touchedPaths returns nothing, so
  // the files are not listed twice.
  const generated =
    status === "completed" && (isMirrored || toolCallName(call)?.startsWith("generate_"))
      ? readPreviewPaths(call.output)
      : [];
  // The order sets the priority: a failure hides the schedule and previews, and a schedule hides
  // the previews. A superseded failure keeps its text but loses the danger colour.
  const note =
    status === "failed" ? (
      <p className={superseded ? "text-muted" : "text-danger-ink"}>
        {t(failureKey ?? "toolFailure.TOOL_FAILED")}
      </p>
    ) : automation?.schedule ? (
      <AutomationNote {...automation} />
    ) : (
      generated.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {generated.map((path) => (
            <FileChip key={path} file={{ path }} />
          ))}
        </ul>
      )
    );
  // A pending or stopped call shows a word, a completed one its diff figures if it has a diff, and
  // the remaining statuses the number of lines written so far, if that is a valid count. DiffStat
  // carries a key because it ends up in the meta array below.
  const state =
    status === "pending" || status === "stopped"
      ? t(`desktop.workbench.transcript.callStatus.${status}`)
      : status === "completed"
        ? diff && <DiffStat key="diff" lines={diff} />
        : isCount(writtenLines) && t("desktop.workbench.transcript.writtenLines", { count: writtenLines });
  const asked = decision?.asked;
  const time = decision ? format.time(decision.at) : "";
  // A chosen answer is quoted as given; otherwise a decision reads as allowed or denied. Without a
  // decision this stays undefined and adds nothing to the row.
  const answer =
    decision &&
    (asked?.answer
      ? t("toolPermission.chosen", { answer: asked.answer, time })
      : t(`toolPermission.${decision.allowed ? "allowed" : "denied"}`, { time }));
  // The meta array is passed only if the state or the answer has content, since an array of empty
  // values would still be truthy. The separator needs both. A running command opens by default
  // once it has content.
  return (
    <ActivityRow
      slot="tool-call"
      icon={automation ? CalendarClock : ICONS[toolDisplayKind(call)]}
      busy={status === "in_progress"}
      label={
        asked?.question ?? (isRunningCommand ? shellCommandRunningLabel(call, t) : toolActionLabel(call, t))
      }
      meta={[state, answer].some(Boolean) && [state, state && answer && " · ", answer]}
      note={note}
      defaultOpen={isRunningCommand && Boolean(call.content?.length)}
    >
      {asked && <OutputBox>{asked.text}</OutputBox>}
      <ToolCallDetails call={call} diff={diff} hasFailureText={failureKey !== undefined} />
    </ActivityRow>
  );
});

interface ToolGroupRowProps {
  readonly calls: readonly WorkbenchToolCall[];
  readonly visualKind: ToolDisplayKind;
  readonly live: boolean;
  /** The ids of failed calls after which the agent went on. */
  readonly supersededIds: ReadonlySet<string>;
}

/** Adjacent calls of one kind as one line. */
export function ToolGroupRow({ calls, visualKind, live, supersededIds }: ToolGroupRowProps) {
  const t = useTranslate();
  const statuses = calls.map((call) => displayStatus(call, live));
  // The raw status is enough here, because displayStatus passes "failed" through whether or not
  // the turn is live.
  const failed = calls.filter(({ status }) => status === "failed");
  // These kinds have group wording of their own. Others, such as "execute" or "think", are worded
  // as "other" but keep their own icon, which is looked up by visualKind.
  const kind =
    (["read", "edit", "delete", "move", "search", "web"] as const).find((each) => each === visualKind) ??
    "other";
  const failures =
    failed.length > 0 && t("desktop.workbench.webActivity.incomplete", { count: failed.length });
  // The group starts open if at least one failure is not superseded: with two failed calls and one
  // of them superseded, it opens. Web groups sum up their statuses in place of the failure count.
  return (
    <ActivityRow
      slot="tool-group"
      icon={ICONS[visualKind]}
      busy={statuses.includes("in_progress")}
      label={
        kind === "web"
          ? t("desktop.workbench.transcript.group.web")
          : t(`desktop.workbench.transcript.group.${kind}`, { count: calls.length })
      }
      meta={kind === "web" ? webActivitySummary(statuses, t) : failures}
      defaultOpen={failed.some(({ id }) => !supersededIds.has(id))}
    >
      <div>
        {calls.map((call) => (
          <ToolCallRow key={call.id} call={call} live={live} superseded={supersededIds.has(call.id)} />
        ))}
      </div>
    </ActivityRow>
  );
}
