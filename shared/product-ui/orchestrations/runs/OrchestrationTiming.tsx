/*
 * Prints an elapsed time that is counted anew each second until the value is terminal, with the
 * number of attempts when there was more than one.
 */
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { useNow } from "../../components/text/useNow.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { formatRunElapsed, isTerminal } from "./texts.ts";

interface OrchestrationTimingProps {
  readonly value: {
    readonly status: string;
    readonly startedAt?: string | undefined;
    readonly endedAt?: string | undefined;
    readonly outputs?: unknown;
  };
  readonly attempts?: number;
}

/** How long a run or a node took, or takes by now. */
export function OrchestrationTiming({ value, attempts = 1 }: OrchestrationTimingProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  // An ended value whose outputs hold an error counts as FAILED, whatever its own status says. The
  // ticking and the text both use this copy, so they agree that it is over.
  const shown = valueAt(value.outputs, "error") && value.endedAt ? { ...value, status: "FAILED" } : value;
  const now = useNow(1000, !isTerminal(shown));
  const duration = formatRunElapsed(shown, locale, t, now);
  return (
    <span data-slot="orchestration-timing" className="tabular-nums">
      {attempts > 1
        ? t("orchestration.runHistory.attemptTotalAndDuration", { count: attempts, duration })
        : duration}
    </span>
  );
}
