import { areMessagesLoaded, loadMessages, type Locale } from "@corvane/localization";
import { systemTimeZone } from "@corvane/localization/timeZone.ts";
import { useEffect, useState, useSyncExternalStore, type ReactNode } from "react";
import { LocaleContext, TimeZoneContext } from "./useTranslate.ts";

interface LocaleProviderProps {
  readonly locale: Locale;
  /** Shown until the first locale's messages have loaded. */
  readonly fallback?: ReactNode;
  readonly children: ReactNode;
}

const TIME_ZONE_CHECK_MS = 60_000;

/** Browsers don't say when the time zone changes. */
function followTimeZone(renew: () => void): () => void {
  const timer = setInterval(renew, TIME_ZONE_CHECK_MS);
  window.addEventListener("focus", renew);
  return () => {
    clearInterval(timer);
    window.removeEventListener("focus", renew);
  };
}

/** Sets the language below it. After a change the previous language stays until the new one has loaded. */
export function LocaleProvider({ locale, fallback, children }: LocaleProviderProps) {
  const timeZone = useSyncExternalStore(followTimeZone, systemTimeZone);
  const [loaded, setLoaded] = useState<Locale>();
  const [failure, setFailure] = useState<{ readonly error: unknown }>();
  useEffect(() => {
    let active = true;
    loadMessages(locale).then(
      () => active && setLoaded(locale),
      (error: unknown) => active && setFailure({ error }),
    );
    return () => void (active = false);
  }, [locale]);

  const shown = areMessagesLoaded(locale) ? locale : loaded;
  if (shown)
    return (
      <LocaleContext value={shown}>
        <TimeZoneContext value={timeZone}>{children}</TimeZoneContext>
      </LocaleContext>
    );
  if (failure) throw failure.error;
  return fallback;
}
