import { notifyManager, QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { useEffect, useRef, useState, type ReactNode } from "react";
import { useLocale } from "../i18n/useTranslate.ts";
import { keepEqual } from "./keepEqual.ts";

// The default timer would put every response a frame late.
notifyManager.setScheduler(queueMicrotask);

const createClient = () =>
  new QueryClient({
    defaultOptions: {
      // Requests go to the host, which retries by itself and serves local data while offline.
      queries: {
        networkMode: "always",
        retry: false,
        refetchOnWindowFocus: false,
        structuralSharing: keepEqual,
      },
    },
  });

function Cache({ children }: { readonly children: ReactNode }) {
  const [client] = useState(createClient);
  useEffect(() => () => client.clear(), [client]);
  const locale = useLocale();
  const readIn = useRef(locale);
  useEffect(() => {
    if (readIn.current === locale) return;
    readIn.current = locale;
    // Many answers hold texts in the reader's language.
    void client.invalidateQueries();
  }, [client, locale]);
  return <QueryClientProvider client={client}>{children}</QueryClientProvider>;
}

interface QueryScopeProps {
  /** Names the account and workspace. A change discards the cache and remounts the children. */
  readonly scope: string;
  readonly children: ReactNode;
}

/** One cache for each scope: no key has to name its owner, and a late response never reaches the next one. */
export const QueryScope = ({ scope, children }: QueryScopeProps) => <Cache key={scope}>{children}</Cache>;
