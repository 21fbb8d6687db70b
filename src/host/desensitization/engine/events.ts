import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import {
  progressStages,
  type EngineProgress,
  type EngineResult,
} from "../../../main/desensitization/engine.ts";

/** What the engine prints: one JSON object a line. */

const COUNTERS = [
  ["completedFiles", "totalFiles", 1_000],
  ["completedPages", "totalPages", 500],
  ["completedImages", "totalImages", 10_000],
] as const;

/** Nothing for anything but a progress event. A pair of counters that can't be true is left out. */
export function readEngineProgress(value: unknown): EngineProgress | undefined {
  if (!isRecord(value) || value["event"] !== "progress") return undefined;
  const stage = progressStages.find((each) => each === value["stage"]);
  if (stage === undefined) return undefined;
  const counters: Record<string, number> = {};
  for (const [completedKey, totalKey, limit] of COUNTERS) {
    const completed = value[completedKey];
    const total = value[totalKey];
    if (!Number.isSafeInteger(completed) || !Number.isSafeInteger(total)) continue;
    const [done, all] = [Number(completed), Number(total)];
    if (done < 0 || all < 1 || all > limit || done > all) continue;
    counters[completedKey] = done;
    counters[totalKey] = all;
  }
  return { stage, ...counters };
}

export const isEngineResult = (value: unknown): value is EngineResult =>
  isRecord(value) && value["event"] === "result" && value["ok"] === true && value["protocolVersion"] === 2;
