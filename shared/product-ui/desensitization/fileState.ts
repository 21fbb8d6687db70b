import type { ResultFileSummary } from "@corvane/client-sdk/desensitization/results.ts";
import type { Translate } from "@corvane/localization";

export type FileRedaction = Pick<ResultFileSummary, "state" | "matchedCount">;

/** How a file was dealt with; nothing for one that redaction has not seen. */
export function redactionText(redaction: FileRedaction | undefined, t: Translate): string | undefined {
  if (redaction?.state === "original") return t("desensitization.file.original");
  if (redaction?.state !== "ready") return undefined;
  const { matchedCount: count } = redaction;
  return count === undefined
    ? t("desensitization.file.redacted")
    : t("desensitization.file.replaced", { count });
}
