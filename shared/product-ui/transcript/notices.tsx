/*
 * Draws what a transcript shows besides messages: errors, status lines and the line that ends a
 * running turn. An error's message is matched against known failures and also searched for a
 * readable sentence; what is found decides the order of the lines and which buttons are offered.
 * The other notices are chosen by the kind and state of the entries alone, apart from a status,
 * whose message has to be a known one.
 */
import { connectorStartErrorKey } from "@corvane/client-sdk/connectors/failures.ts";
import { isSettledBySettings, modelFailureCodeIn } from "@corvane/client-sdk/modelProviders/modelFailures.ts";
import { formatAnalysisDuration } from "@corvane/client-sdk/toolCalls/labels.ts";
import { isModelWait } from "@corvane/client-sdk/toolCalls/names.ts";
import { sanitizeToolOutput } from "@corvane/client-sdk/toolCalls/results.ts";
import type { ErrorEntry, StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { statusNoticeKey } from "@corvane/client-sdk/transcript/statusNotices.ts";
import Braces from "lucide-react/icons/braces";
import CircleStop from "lucide-react/icons/circle-stop";
import Info from "lucide-react/icons/info";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { Alert } from "../components/feedback/Alert.tsx";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ActivityRow, OutputBox } from "./activity/ActivityRow.tsx";
import { useElapsed } from "./activity/useElapsed.ts";
import type { TranscriptProps } from "./types.ts";

export type ErrorActions = Pick<TranscriptProps, "onRetry" | "onConfigureModels">;

/**
 * In UTF-16 units, without the ellipsis. A reason that was cut can still be read whole in the
 * technical details.
 */
const MAX_REASON_LENGTH = 300;

/**
 * The first line that says something in words. Codes such as "WORKBENCH_LAUNCH_FAILED" are for the details, and so is
 * what the engine says of the "CLI", which nobody has heard of.
 */
function reasonIn(text: string): string | undefined {
  // Codes are stripped before a line is judged, so one that holds nothing else becomes empty and
  // is passed over. From "WORKBENCH_LAUNCH_FAILED: CLI exited", a line of JSON and "Port is in
  // use", the last is taken: the first is left as "CLI exited", and the second starts with a
  // brace. Stack frames fall out by their "at ".
  const line = text
    .split("\n")
    .map((each) => each.replace(/^(?:\s*[A-Z][A-Z\d]*(?:_[A-Z\d]+)+\b[:：]?)+/, "").trim())
    .find((each) => /\p{L}{2}/u.test(each) && !/^[[{<]|^at |^CLI /.test(each));
  return (
    line && (line.length > MAX_REASON_LENGTH ? `${line.slice(0, MAX_REASON_LENGTH).toWellFormed()}…` : line)
  );
}

/** A model's provider says in the parentheses what it refused, after the code and the status. One word is a code, too. */
const providerWords = (text: string) =>
  /[(（]MODEL_[A-Z_]+[^:]*:\s*(?:HTTP \d+\s*)?(?![\w-]+[)）]?$)([^]*?)[)）]?$/.exec(text)?.[1] ?? "";

/** The reason comes first: in the user's language if the catalogue knows it, and in its own words. */
export function ErrorNotice({
  entry: { code = "runtime", message },
  onRetry,
  onConfigureModels,
}: ErrorActions & { readonly entry: ErrorEntry }) {
  const [t, locale] = [useTranslate(), useLocale()];
  const failure = modelFailureCodeIn(message);
  const noticeKey = statusNoticeKey(message);
  const [isRetrying, setRetrying] = useState(false);
  // Relies on `onRetry` never rejecting: a rejection would skip the last step and leave the button
  // busy.
  async function retry(): Promise<void> {
    setRetrying(true);
    await onRetry?.();
    setRetrying(false);
  }
  // Either source is enough: the code stored with the entry or a failure recognised in its
  // message.
  const needsSettings = code === "model_configuration" || (failure && isSettledBySettings(failure));
  const actions = (
    <div className="flex gap-2">
      {needsSettings && onConfigureModels && (
        <Button size="compact" onClick={onConfigureModels}>
          {t("desktop.workbench.transcript.error.configureModels")}
        </Button>
      )}
      {onRetry && (
        <Button size="compact" busy={isRetrying} onClick={() => void retry()}>
          {t("common.retry")}
        </Button>
      )}
    </div>
  );
  const details = sanitizeToolOutput(message).trim();
  // The first match wins, from the status notices to the model failures. Undefined means that no
  // catalogue text fits the message itself.
  const known =
    noticeKey ?? connectorStartErrorKey(message) ?? (failure && (`modelFailure.${failure}` as const));
  // For a model failure only the provider's part is searched: "(MODEL_FAILED: HTTP 429 Too many
  // requests)" yields "Too many requests". If there is no such part, the empty string leads to
  // undefined, and the explanation stands alone.
  const words = reasonIn(failure ? providerWords(details) : details);
  // The engine has some failures in Chinese only.
  const isReadable =
    !noticeKey && words !== undefined && (locale === "zh-CN" || !/\p{Script=Han}/u.test(words));
  const explanation = t(known ?? `desktop.workbench.transcript.error.${code}`);
  // A known explanation is the headline, with the original words below it. Otherwise the words
  // lead, and the general text for the entry's code follows. Words that can't be shown leave
  // `false`, which the filter drops; the explanation is always there, so `reason` is never
  // missing.
  const lines = known ? [explanation, isReadable && words] : [isReadable && words, explanation];
  const [reason, ...more] = lines.filter((line) => typeof line === "string");
  return (
    <Alert action={actions} className="my-2">
      <p className="font-medium wrap-anywhere">{reason}</p>
      {more.map((line) => (
        <p key={line} className="text-sm wrap-anywhere">
          {line}
        </p>
      ))}
      {!noticeKey && details !== words && (
        <ActivityRow icon={Braces} label={t("desktop.workbench.transcript.details.technical")}>
          <OutputBox>{details}</OutputBox>
        </ActivityRow>
      )}
    </Alert>
  );
}

export function StatusNotice({ entry }: { readonly entry: StructuredHistoryEntry }) {
  const [t, locale] = [useTranslate(), useLocale()];
  if (entry.kind === "user-stopped") {
    const duration = formatAnalysisDuration(locale, entry.elapsedMillis / 1000, t);
    return (
      <ActivityRow icon={CircleStop} label={t("desktop.workbench.transcript.userStopped", { duration })} />
    );
  }
  if (entry.kind === "legacy-log")
    return (
      <ActivityRow
        icon={Info}
        label={t("desktop.workbench.transcript.legacyLog", { count: entry.lineCount })}
      />
    );
  // A status whose message has no translation draws nothing, and neither does an entry of another
  // kind.
  const key = entry.kind === "status" ? statusNoticeKey(entry.message) : undefined;
  return key && <ActivityRow icon={Info} label={t(key)} />;
}

interface WorkingNoticeProps {
  readonly segment: readonly StructuredHistoryEntry[];
  readonly since: number;
  /** The steps aren't shown, so that this has to say that a model is waited for. */
  readonly folded?: boolean;
}

/** The last line of a running turn. */
export function WorkingNotice({ segment, since, folded = false }: WorkingNoticeProps) {
  const t = useTranslate();
  const elapsed = useElapsed(since);
  // Status entries are skipped, so that a notice arriving after a tool call doesn't hide that the
  // call is still open. An empty segment leaves this undefined and shows "working".
  const last = segment.findLast((entry) => entry.kind !== "status");
  const phase =
    last?.kind === "activity" && last.activity.status === "in_progress" ? last.activity.phase : "working";
  const isWaiting = last?.kind === "tool" && last.toolCall.status === "pending";
  // Wins over the phase, but only while the steps are folded. The same tool call in progress reads
  // "working" when they are shown; a pending one reads "waiting" either way.
  const hasNoModel =
    folded && last?.kind === "tool" && last.toolCall.status === "in_progress" && isModelWait(last.toolCall);
  return (
    <p data-slot="working" className="flex h-7 items-center gap-2 text-sm text-muted">
      <span aria-hidden="true" className="mx-0.75 size-2 animate-shimmer rounded-full bg-accent" />
      <span role="status">
        {hasNoModel
          ? t("work.execution.state.waitingForModel")
          : t(`desktop.workbench.transcript.phase.${isWaiting ? "waiting" : phase}`)}
      </span>
      <span className="text-xs tabular-nums">{elapsed}</span>
    </p>
  );
}
