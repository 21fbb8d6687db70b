import type { DateInput } from "@corvane/localization";
import { useSyncExternalStore } from "react";
import { useFormat } from "../../i18n/useTranslate.ts";

const TICK_MS = 30_000;

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** One timer for all times on the page. */
function subscribeToClock(listener: () => void): () => void {
  if (listeners.size === 0) timer = setInterval(() => listeners.forEach((each) => each()), TICK_MS);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

/** "5 minutes ago", kept current, with the exact time on hover. */
export function RelativeTime({
  value,
  narrow = false,
  className,
}: {
  readonly value: DateInput;
  /** "5m ago", where a title beside it needs the room. */
  readonly narrow?: boolean;
  readonly className?: string;
}) {
  const format = useFormat();
  const text = useSyncExternalStore(subscribeToClock, () =>
    format.relativeTime(value, Date.now(), narrow ? "narrow" : "long"),
  );
  if (text === "") return undefined;
  return (
    <time dateTime={new Date(value).toISOString()} title={format.dateTime(value)} className={className}>
      {text}
    </time>
  );
}
