/*
 * Decides after the engine run whether the files of a call may leave. Receipts become outcomes,
 * which are added to the job at once, and a single failure ends the call with an error. Without
 * failures, size and policy are checked, the user is asked about files without findings, receipts
 * are saved and the results are listed. The batch's consistency state and the cache change only at
 * the end, so a call that stops earlier leaves both as they were.
 */
import type { FileJobFailure } from "@corvane/client-sdk/desensitization/jobs.ts";
import type { DesensitizationRuleSnapshot } from "@corvane/client-sdk/desensitization/synchronization.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { readConsistencyState, type ConsistencyEntry } from "../consistencyState.ts";
import type { RedactionCore } from "../core.ts";
import type { EngineResult } from "../engine.ts";
import type { WorkingFolder } from "../ports.ts";
import { record, translatorOf, type PreparationCall } from "./call.ts";
import type { EngineChoice } from "./engineChoice.ts";
import { addToJob, countOriginals, recordResults, type PlacedCopy } from "./jobProgress.ts";
import { assertPolicy } from "./policies.ts";
import { readOutcome, readReceipts, type FileOutcome, type PlannedFile } from "./receipts.ts";

/**
 * 104,857,600 bytes, summed over the redacted copies of one call; originals don't count towards
 * it.
 */
const MAX_TOTAL_BYTES = 100 * 1024 * 1024;

/** Lets the files of one call go, or none of them. */
export async function release(
  core: RedactionCore,
  call: PreparationCall,
  engine: EngineChoice,
  planned: readonly PlannedFile[],
  result: EngineResult,
  folder: WorkingFolder,
): Promise<readonly DesensitizationFile[]> {
  const { jobs, cache } = core;
  const { job, sources, offset, completedBefore } = call;
  const { continues, policyKey, snapshot } = engine;
  const receipts = readReceipts(result, planned.length);
  const nextState: readonly ConsistencyEntry[] | undefined =
    continues && readConsistencyState(result["consistencyState"]);
  const outcomes = await readOutcomes(core, call, engine, planned, receipts, folder);
  const copies = outcomes.flatMap((outcome, position): PlacedCopy[] =>
    outcome.kind === "redacted" ? [{ position, copy: outcome.copy }] : [],
  );
  const failures = outcomes.flatMap((outcome, position): FileJobFailure[] =>
    outcome.kind === "failed" ? [{ fileIndex: offset + position + 1, errorCode: outcome.code }] : [],
  );
  const issues = outcomes.flatMap((outcome, position) =>
    outcome.kind === "failed"
      ? outcome.issues.map((issue) => ({ ...issue, fileIndex: offset + position + 1 }))
      : [],
  );
  // Done before the failure check, so the job shows findings and failures even if the call then
  // throws.
  addToJob(jobs, job, copies, offset, { issues, failures });
  jobs.update(job, { completedFiles: completedBefore + copies.length });
  if (failures.length > 0) {
    // The copies that did succeed are still listed in the job, although the caller receives no
    // files.
    await recordResults(jobs, job, copies, sources, policyKey, "processed", offset);
    const shown = {
      jobId: job.snapshot.id,
      engineVersion: engine.installation.version,
      totalFiles: planned.length,
    };
    // Names at most 20 failures by number and code, while failedFiles gives the full count.
    const details = { failedFiles: failures.length, failures: failures.slice(0, 20) };
    console.warn("[desensitization] 文件处理失败", JSON.stringify({ ...shown, ...details }));
    // A call with one file reports that file's own code. With three files and one failure, the
    // general code is thrown.
    const own = planned.length === 1 ? failures[0]?.errorCode : undefined;
    throw new Error(own ?? "DESENSITIZATION_BATCH_INCOMPLETE");
  }
  const totalBytes = copies.reduce((sum, { copy }) => sum + copy.bytes.length, 0);
  if (totalBytes > MAX_TOTAL_BYTES) throw new Error("DESENSITIZATION_OUTPUT_TOO_LARGE");

  // Checked before the user is asked, so nobody has to confirm files that can't leave anyway.
  await assertPolicy(core, call, snapshot);
  const clean = outcomes.filter((outcome) => outcome.kind === "clean").length;
  if (clean > 0) await confirmOriginals(core, call, snapshot, clean);
  const files: DesensitizationFile[] = [];
  // Follows the order of the sources, so the file at position 2 belongs to the input at position
  // 2.
  for (const [position, outcome] of outcomes.entries()) {
    files.push(
      outcome.kind === "redacted" ? outcome.copy : await readOriginal(core, call, position, outcome),
    );
  }
  countOriginals(jobs, job, clean);
  await saveReceipts(core, call, copies);
  // Saving receipts takes time, so the scope is verified once more before anything is listed as a
  // result.
  await core.scopes.verify(call.scope);
  await recordResults(jobs, job, copies, sources, policyKey, "processed", offset);
  jobs.prepared(job, completedBefore + planned.length);
  // Later files of the batch build on this state, so it moves on only when this call has
  // succeeded.
  if (continues && nextState) continues.consistencyState = nextState;
  // Output of a continuing batch depends on its state, and originals need the user's consent each
  // time, so neither is cached.
  if (!continues && clean === 0) cache.set(engine.cacheKey, files);
  return files;
}

async function readOutcomes(
  { results }: RedactionCore,
  { scope, job, offset, policy }: PreparationCall,
  { installation, snapshot }: EngineChoice,
  planned: readonly PlannedFile[],
  receipts: readonly unknown[],
  folder: WorkingFolder,
): Promise<FileOutcome[]> {
  // A snapshot without personal rules counts as personal version 0.
  const { platformVersion, tenantVersion, personalVersion = 0 } = snapshot;
  const versions = {
    engineVersion: installation.version,
    policyVersion: policy.version,
    platformVersion,
    tenantVersion,
    personalVersion,
  };
  const t = translatorOf(scope);
  const outcomes: FileOutcome[] = [];
  for (const [position, file] of planned.entries()) {
    const outcome = await readOutcome(receipts[position], file, folder, versions, t);
    const place = [scope.key, job.snapshot.id, String(offset + position + 1)] as const;
    if (outcome.kind === "failed") record(() => results.failed(...place, outcome.code));
    if (outcome.kind === "redacted") record(() => results.save(...place, outcome.copy, outcome.details));
    outcomes.push(outcome);
  }
  return outcomes;
}

async function confirmOriginals(
  core: RedactionCore,
  call: PreparationCall,
  snapshot: DesensitizationRuleSnapshot,
  count: number,
): Promise<void> {
  const { job } = call;
  // A refusal aborts the job with the reason for it, and assertActive is left to end the call.
  if (!(await core.confirmations.wait(job, count))) {
    job.abort.abort(new Error("DESENSITIZATION_PROCESS_CANCELLED"));
    core.jobs.assertActive(job);
  }
  // The user may take a long time to answer, so the policy is checked again after the wait.
  await assertPolicy(core, call, snapshot);
}

/** A copy of the very file that the engine has examined, or nothing. */
async function readOriginal(
  { results }: RedactionCore,
  { scope, job, sources, offset }: PreparationCall,
  position: number,
  examined: Exclude<FileOutcome, { kind: "redacted" }>,
): Promise<DesensitizationFile> {
  const source = sources[position];
  // Copied first and hashed afterwards, so the bytes that are checked are the bytes that leave,
  // even if the caller changes its array meanwhile.
  const bytes = source && new Uint8Array(source.bytes);
  const isSame =
    bytes &&
    examined.kind === "clean" &&
    source.fileName === examined.fileName &&
    source.mediaType === examined.mediaType &&
    (await digestParts(bytes)) === examined.sha256;
  if (!isSame) throw new Error("DESENSITIZATION_INPUT_INVALID");
  const { fileName, mediaType, lineageId } = source;
  const id = String(offset + position + 1);
  record(() => results.original(scope.key, job.snapshot.id, id));
  // Carries no summary, which is how later steps tell an original from a redacted copy.
  return { fileName, mediaType, bytes, ...(lineageId !== undefined && { lineageId }) };
}

async function saveReceipts(
  { files, jobs, profiles }: RedactionCore,
  { scope, job }: PreparationCall,
  copies: readonly PlacedCopy[],
): Promise<void> {
  for (const { copy } of copies) {
    // Checked before each save, so a cancelled job stops between two receipts.
    jobs.assertActive(job);
    const { desensitization: summary } = copy;
    // Stored under the digest of the copy, and holds the sealed summary without the file's bytes.
    await files.saveReceipt(scope.key, summary.sha256, profiles.seal(summary));
  }
}
