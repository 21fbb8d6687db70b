/*
 * Puts a call's sources into the working folder and has the engine redact them there.
 * `writeSources` comes first and returns the plan that `runEngine` turns into the engine's
 * request. Both derive the input names from a file's position and suffix, so the plan's order must
 * not change in between.
 */
import { engineFileRequest } from "@corvane/client-sdk/desensitization/engineRequest.ts";
import {
  desensitizationArtifactMediaTypes,
  desensitizationOutputFormat,
  fileSuffix,
} from "@corvane/client-sdk/desensitization/formats.ts";
import type { RedactionCore } from "../core.ts";
import type { EngineResult } from "../engine.ts";
import type { WorkingFolder } from "../ports.ts";
import { scopeText } from "../scope.ts";
import { elapsed, logPerformance, translatorOf, type PreparationCall } from "./call.ts";
import type { EngineChoice } from "./engineChoice.ts";
import { readEnginePerformance } from "./engineRequest.ts";
import { progressReporter } from "./jobProgress.ts";
import type { PlannedFile } from "./receipts.ts";

export async function writeSources(
  { jobs }: RedactionCore,
  { job, sources }: PreparationCall,
  folder: WorkingFolder,
): Promise<PlannedFile[]> {
  const planned: PlannedFile[] = [];
  for (const [position, source] of sources.entries()) {
    // Asked before each file, so that a job that has ended stops between two writes.
    jobs.assertActive(job);
    const suffix = fileSuffix(source.fileName);
    const outputSuffix = desensitizationOutputFormat(suffix);
    if (!desensitizationArtifactMediaTypes.has(outputSuffix))
      throw new Error("DESENSITIZATION_FORMAT_UNSUPPORTED");
    // `runEngine` builds the same name again; change both together. The user's own file name gives
    // only the suffix.
    const name = `input-${position}${suffix}`;
    let given = source.bytes;
    // A suffix that differs from the output's means a conversion; `given` then holds the bytes
    // that the converter will read, not the source's.
    if (outputSuffix === suffix) await folder.write(name, given);
    else given = await folder.writeForConversion(name, given);
    planned.push({ source, given, output: `sanitized-${position}${outputSuffix}` });
  }
  return planned;
}

export async function runEngine(
  { engine, jobs, scopes }: RedactionCore,
  { scope, job, policy, completedBefore, startedAt }: PreparationCall,
  { installation, rules, continues, syncMs }: EngineChoice,
  planned: readonly PlannedFile[],
  folder: WorkingFolder,
): Promise<EngineResult> {
  const files = planned.map(({ source: { fileName }, output }, position) => ({
    input: `${folder.path}/input-${position}${fileSuffix(fileName)}`,
    output: `${folder.path}/${output}`,
    fileName,
  }));
  // Stays undefined unless the call continues a batch; the key and state then come from that
  // batch, so that numbering goes on.
  const consistency = continues && {
    consistencyKey: continues.consistencyKey,
    consistencyState: continues.consistencyState,
  };
  const request = engineFileRequest(files, policy, rules, consistency, translatorOf(scope));
  jobs.update(job, { stage: "queued" });
  const result = await engine.runWarm(installation, request, {
    scope: scopeText(scope),
    signal: job.abort.signal,
    onProgress: progressReporter(jobs, job, planned.length, completedBefore),
    // Time may pass between queueing and the start, so the scope and the job are checked once
    // more. The stage leaves `queued` only after both checks pass.
    beforeStart: async () => {
      await scopes.verify(scope);
      jobs.assertActive(job);
      jobs.update(job, { stage: "extract" });
    },
  });
  logPerformance({
    engineVersion: installation.version,
    files: planned.length,
    cacheHit: 0,
    syncMs,
    elapsedToResultMs: elapsed(startedAt),
    ...readEnginePerformance(result["performance"]),
  });
  return result;
}
