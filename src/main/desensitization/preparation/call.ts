import type { DesensitizationResolvedContext } from "@corvane/client-sdk/desensitization/governance.ts";
import type { DesensitizationEnginePolicy } from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { createTranslator, isSupportedLocale } from "@corvane/localization";
import type { FileJob } from "../jobs/fileJobs.ts";
import type { DesensitizationScope } from "../scope.ts";
import type { FileBatch } from "./fileBatches.ts";

/** What one call has settled by the time that it needs the engine. */
export interface PreparationCall {
  readonly scope: DesensitizationScope;
  readonly job: FileJob;
  readonly sources: readonly DesensitizationFile[];
  /** The job's files before this call's. */
  readonly offset: number;
  readonly completedBefore: number;
  readonly contextId: string | undefined;
  readonly batch: FileBatch | undefined;
  readonly resolved: DesensitizationResolvedContext;
  readonly policy: DesensitizationEnginePolicy;
  readonly startedAt: number;
}

export const elapsed = (since: number) => Math.round(performance.now() - since);

export const logPerformance = (figures: object) =>
  console.info("[desensitization] 性能", JSON.stringify(figures));

/** Records only help the user to look; without them a file can still be sent. */
export function record(write: () => unknown): void {
  try {
    Promise.resolve(write()).catch(() => undefined);
  } catch {
    // As above.
  }
}

export const translatorOf = ({ locale }: DesensitizationScope) =>
  createTranslator(isSupportedLocale(locale) ? locale : "zh-CN");
