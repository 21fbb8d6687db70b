import { migrateLegacyMemoryProfile } from "@corvane/client-sdk/digitalCompanion/legacyMemoryProfile.ts";
import type { CompanionMemoryRequest } from "@corvane/client-sdk/digitalCompanion/memory/requests.ts";
import { parseMemorySourceSyncState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { useEffect } from "react";
import { announceMemoryUpdate, type CompanionMemorySource } from "./memoryPort.ts";

/** The start of a workspace has enough to do. */
const FIRST_MS = 60_000;
const STEP_MS = 5000;
const REST_MS = 15 * 60_000;

interface CompanionMemoryBackground {
  readonly source: Pick<CompanionMemorySource, "key" | "request">;
  readonly locale: Locale;
  /** Under which older versions kept a profile of the member on the page. */
  readonly storageKey: string;
  /** Nothing is learned without a model. */
  readonly loadModels: () => Promise<readonly unknown[]>;
}

/** Has the companion learn from earlier conversations and documents while the member works, a step at a time. */
export function useCompanionMemoryBackground({
  source: { key, request },
  locale,
  storageKey,
  loadModels,
}: CompanionMemoryBackground): void {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;

    /** Returns how long to rest. */
    async function step(): Promise<number> {
      const controller = { key, request: (each: object) => request(each as CompanionMemoryRequest) };
      await migrateLegacyMemoryProfile(controller, localStorage, storageKey, locale);
      const state = parseMemorySourceSyncState(await request({ operation: "source-sync-state", locale }));
      const isWaiting = state.phase === "scanning" || state.phase === "learning";
      if (!state.learningEnabled || !isWaiting || (await loadModels()).length === 0 || isOver) return REST_MS;
      const next = parseMemorySourceSyncState(
        await request({ operation: "source-sync-advance", locale, version: state.version }),
      );
      if (next.learnedFactCount !== state.learnedFactCount) announceMemoryUpdate();
      // Without progress it waits for something that only time brings.
      return next.version === state.version ? REST_MS : STEP_MS;
    }

    async function run(): Promise<void> {
      const rest = await step().catch(() => REST_MS);
      if (!isOver) timer = setTimeout(() => void run(), rest);
    }

    timer = setTimeout(() => void run(), FIRST_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [key, request, locale, storageKey, loadModels]);
}
