import { parseMemorySourceSyncState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { useEffect } from "react";
import { announceMemoryUpdate, type CompanionMemorySource } from "./memoryPort.ts";

const FIRST_MS = 60_000;
const STEP_MS = 5000;
const REST_MS = 15 * 60_000;

interface CompanionMemoryBackground {
  readonly source: Pick<CompanionMemorySource, "key" | "request">;
  readonly locale: Locale;
  /** Shared by all windows that serve the member: one of them works at a time. */
  readonly storageKey: string;
  /** Nothing is learned without a model. */
  readonly loadModels: () => Promise<readonly unknown[]>;
}

/** Has the companion learn from earlier conversations and documents, a step at a time, while the member works. */
export function useCompanionMemoryBackground({
  source,
  locale,
  storageKey,
  loadModels,
}: CompanionMemoryBackground): void {
  useEffect(() => {
    const ended = new AbortController();
    let timer: ReturnType<typeof setTimeout>;
    const { request } = source;

    /** Returns how long to rest. */
    async function step(): Promise<number> {
      const state = parseMemorySourceSyncState(await request({ operation: "source-sync-state", locale }));
      const { learningEnabled, phase, version, learnedFactCount } = state;
      const isWaiting = phase === "scanning" || phase === "learning";
      if (!learningEnabled || !isWaiting || (await loadModels()).length === 0) return REST_MS;
      if (ended.signal.aborted) return REST_MS;
      const next = parseMemorySourceSyncState(
        await request({ operation: "source-sync-advance", locale, version }),
      );
      if (next.learnedFactCount !== learnedFactCount) announceMemoryUpdate();
      // Without progress it waits for something that only time brings.
      return next.version === version ? REST_MS : STEP_MS;
    }

    async function run(): Promise<void> {
      const rest = await navigator.locks
        .request(`${storageKey}:memory`, { ifAvailable: true }, (lock) => (lock ? step() : REST_MS))
        .catch(() => REST_MS);
      if (!ended.signal.aborted) timer = setTimeout(() => void run(), rest);
    }

    timer = setTimeout(() => void run(), FIRST_MS);
    return () => {
      ended.abort();
      clearTimeout(timer);
    };
  }, [source, locale, storageKey, loadModels]);
}
