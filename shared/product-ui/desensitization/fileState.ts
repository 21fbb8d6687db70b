import type { ResultFileSummary } from "@corvane/client-sdk/desensitization/results.ts";
import type { Translate } from "@corvane/localization";

export type FileRedaction = Pick<ResultFileSummary, "state" | "matchedCount"> &
  Partial<Pick<ResultFileSummary, "checkCount" | "notices">>;

const isPartlyUnread = ({ notices }: FileRedaction) => notices?.includes("coverage") === true;

/** What wasn't read whole isn't marked as redacted. */
export const isRedacted = (redaction: FileRedaction | undefined): boolean =>
  redaction?.state === "ready" && !isPartlyUnread(redaction);

/** How a file was dealt with, and whether to look at it before it leaves; nothing for one that redaction has not seen. */
export function redactionText(redaction: FileRedaction | undefined, t: Translate): string | undefined {
  if (redaction?.state === "original") return t("desensitization.file.original");
  if (redaction?.state !== "ready") return undefined;
  const { matchedCount: count, checkCount = 0 } = redaction;
  const outcome =
    count === undefined ? t("desensitization.file.redacted") : t("desensitization.file.replaced", { count });
  // First, since the end is cut off where there is little room.
  if (isPartlyUnread(redaction)) return `${t("desensitization.file.unread")} · ${outcome}`;
  return checkCount > 0 ? `${outcome} · ${t("desensitization.file.toCheck")}` : outcome;
}
