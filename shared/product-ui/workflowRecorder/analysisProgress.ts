/*
 * Tracks the progress of running analyses in a store keyed by recording id, so that components can
 * follow an analysis they did not start. The wrapper writes each reported stage to the store, and
 * the hook and the plain check read it from there.
 */
import { createStore, useStore } from "../data/store.ts";

export type AnalysisStage =
  | "preparing"
  | "preparingEvidence"
  | "uploadingEvidence"
  | "startingModel"
  | "modelAnalyzing"
  | "parsingResult"
  | "savingResult"
  | "completed";

export interface AnalysisProgress {
  readonly stage: AnalysisStage;
  readonly percent: number;
}

export type ReportAnalysisProgress = (progress: AnalysisProgress) => void;

/** How long a finished bar stays. */
const COMPLETED_MS = 1200;

/** By recording, for the page's whole life: an analysis goes on when its tab is closed. */
const store = createStore<Readonly<Record<string, AnalysisProgress | undefined>>>({});

export const useAnalysisProgress = (recordingId: string): AnalysisProgress | undefined =>
  useStore(store, (state) => state[recordingId]);

/**
 * Reads the store once without subscribing, for use outside rendering.
 */
export const isBeingAnalyzed = (recordingId: string): boolean => store.get()[recordingId] !== undefined;

export async function showAnalysisProgress<Result>(
  recordingId: string,
  analyze: (report: ReportAnalysisProgress) => Promise<Result>,
): Promise<Result> {
  const show = (progress: AnalysisProgress | undefined) => store.set({ [recordingId]: progress });
  show({ stage: "preparing", percent: 3 });
  try {
    const result = await analyze(show);
    // Held in a constant because the timer compares by identity: an entry written since then is
    // another object and is left alone.
    const completed: AnalysisProgress = { stage: "completed", percent: 100 };
    show(completed);
    // Unless the next analysis has begun.
    setTimeout(() => store.get()[recordingId] === completed && show(undefined), COMPLETED_MS);
    return result;
  } catch (failure) {
    // A failed analysis loses its bar at once, and the caller still gets the failure.
    show(undefined);
    throw failure;
  }
}
