import { areMessagesLoaded, loadMessages, type Locale } from "@corvane/localization";
import { useEffect, useState, type ReactNode } from "react";
import { LocaleContext } from "./useTranslate.ts";

interface LocaleProviderProps {
  readonly locale: Locale;
  /** Shown until the first locale's messages have loaded. */
  readonly fallback?: ReactNode;
  readonly children: ReactNode;
}

/** Sets the language below it. After a change the previous language stays until the new one has loaded. */
export function LocaleProvider({ locale, fallback, children }: LocaleProviderProps) {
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
  if (shown) return <LocaleContext value={shown}>{children}</LocaleContext>;
  if (failure) throw failure.error;
  return fallback;
}
