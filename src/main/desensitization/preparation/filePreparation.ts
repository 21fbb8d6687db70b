/*
 * Takes the files of one call through redaction and returns those that may leave, in the order
 * given. The scope, batch and policy are settled first, and with the policy off the inputs go back
 * as they are. Otherwise the sources are checked, an engine is chosen and earlier results are
 * looked up; only without a hit are the sources written to a temporary folder, run through the
 * engine and checked for release. Returned files are remembered, so a copy handed in again leads
 * back to its source.
 */
import { validateDesensitizationFiles } from "@corvane/client-sdk/desensitization/files.ts";
import { mayHoldPictures } from "@corvane/client-sdk/desensitization/formats.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import type { RedactionCore } from "../core.ts";
import { isEngineDamaged } from "../engineDamage.ts";
import { currentDesensitizationContext } from "../gateway.ts";
import type { WorkingFolder } from "../ports.ts";
import { elapsed, logPerformance, record, type PreparationCall } from "./call.ts";
import { chooseEngine, type EngineChoice } from "./engineChoice.ts";
import { runEngine, writeSources } from "./engineRun.ts";
import { requireReady, type FileBatches } from "./fileBatches.ts";
import { addToJob, countOriginals, isRedacted, recordResults } from "./jobProgress.ts";
import { KnownCopies } from "./knownCopies.ts";
import { assertPolicy, findBatch, requirePolicy } from "./policies.ts";
import { release } from "./release.ts";

/**
 * Turns files into those that may leave: copies that the engine has redacted and the host has checked, or,
 * once the user agrees, originals in which nothing was found. If one file fails, none is returned.
 */
export class FilePreparation {
  readonly #core: RedactionCore;
  readonly #batches: FileBatches;
  readonly #known = new KnownCopies();

  constructor(core: RedactionCore, batches: FileBatches) {
    this.#core = core;
    this.#batches = batches;
  }

  async prepare(
    workspaceId: string | undefined,
    inputs: readonly DesensitizationFile[],
    enabled: boolean | undefined,
  ): Promise<readonly DesensitizationFile[]> {
    const { scopes, policies, jobs } = this.#core;
    const startedAt = performance.now();
    // A remembered copy is swapped for its source, so a new run starts from the original content
    // and not from text already redacted.
    const sources = inputs.map((input) => this.#known.sourceOf(input));
    const scope = await scopes.resolve(workspaceId);
    const batchId = jobs.currentBatchId();
    const boundContextId = currentDesensitizationContext();
    // This exit creates no job. It holds only while the policy is off too; if it is on, the
    // caller's choice no longer fits and the call fails.
    if (batchId === undefined && enabled === false && boundContextId?.startsWith("draft:knowledge-")) {
      const { preference } = await policies.resolve(scope, boundContextId);
      if (preference.enabled) throw new Error("DESENSITIZATION_SELECTION_CHANGED");
      await scopes.verify(scope);
      return inputs;
    }

    const job = jobs.begin(scope, inputs.length);
    const { signal } = job.abort;
    // In a batch, earlier requests may have finished files already. This count is the base to
    // which the call adds its own.
    const completedBefore = job.snapshot.completedFiles;
    const offset = jobs.fileOffset(job, inputs.length);
    const batch = findBatch(this.#batches, scope, batchId, boundContextId);
    // The batch's context comes first; findBatch has already refused a bound context that differs
    // from it.
    const contextId = batch?.contextId ?? boundContextId;
    const resolved = await policies.resolve(scope, contextId, signal);
    // Throws for a switched-off policy in a batch or with enabled set to true, so the skip below
    // is reached only by calls that are neither.
    const policy = requirePolicy(resolved, batch, enabled);
    if (!policy.enabled) {
      jobs.assertActive(job);
      jobs.update(job, { stage: "skipped", cancellable: false });
      // Not their sources: a copy that is handed in again stays redacted.
      return inputs;
    }
    jobs.admit(job);
    const usesOcr = policy.ocrEnabled && sources.some(({ fileName }) => mayHoldPictures(fileName));
    if (usesOcr) jobs.update(job, { usesOcr });
    jobs.assertActive(job);
    return this.#redact(inputs, {
      scope,
      job,
      sources,
      offset,
      completedBefore,
      contextId,
      batch,
      resolved,
      policy,
      startedAt,
    });
  }

  async #redact(
    inputs: readonly DesensitizationFile[],
    call: PreparationCall,
  ): Promise<readonly DesensitizationFile[]> {
    const { activity, results, jobs } = this.#core;
    const { scope, job, sources, offset, batch } = call;
    const names = sources.map(({ fileName }) => fileName);
    // Registered ahead of the checks, so files refused below already have their place. With an
    // offset of 2, the first name here is file 3.
    record(() => results.register(scope.key, job.snapshot.id, offset + 1, names));
    await activity.activation;
    // The type promises bytes, but the value is tested at run time because its length is read
    // next.
    if (!sources.every(({ bytes }) => bytes instanceof Uint8Array))
      throw new Error("DESENSITIZATION_FILE_INVALID");
    validateDesensitizationFiles(
      sources.map(({ fileName, bytes }) => ({ name: fileName, size: bytes.length })),
    );
    requireReady(this.#core, batch !== undefined);
    // Raised with no await since the readiness check, and lowered in the finally block on the
    // early return as well.
    activity.preparing += 1;
    let folder: WorkingFolder | undefined;
    try {
      const engine = await chooseEngine(this.#core, call);
      const reused = await this.#reuse(inputs, call, engine);
      if (reused) return reused;
      folder = await this.#core.files.createFolder("job-");
      const planned = await writeSources(this.#core, call, folder);
      const result = await runEngine(this.#core, call, engine, planned, folder);
      // The job may have been cancelled while the engine ran.
      jobs.assertActive(job);
      jobs.update(job, { stage: "verifying" });
      const files = await release(this.#core, call, engine, planned, result, folder);
      // Reached only once release has let every file go; failed output is never remembered.
      this.#known.remember(files, sources, engine);
      return files;
    } catch (failure) {
      // A count of 1 is this call itself. At 2 or more, another call may still need its temporary
      // files, so nothing is cleared.
      if (folder && activity.preparing === 1) await this.#core.files.clearTemporary();
      if (await isEngineDamaged(this.#core, failure))
        throw new Error("DESENSITIZATION_NOT_READY", { cause: failure });
      throw failure;
    } finally {
      await folder?.remove();
      activity.preparing -= 1;
    }
  }

  /** What was made just now from the same files under the same policy. */
  async #reuse(
    inputs: readonly DesensitizationFile[],
    call: PreparationCall,
    engine: EngineChoice,
  ): Promise<readonly DesensitizationFile[] | undefined> {
    const { installation, snapshot, continues, policyKey, cacheKey, syncMs } = engine;
    const { cache, jobs, results } = this.#core;
    const { scope, job, sources, offset, completedBefore, startedAt } = call;
    // Remembered copies are tried before the cache. In a batch that continues consistency the
    // cache is left out, since its replacements depend on the batch's state.
    const known = await this.#known.find(inputs, engine);
    const files = known ?? (continues ? undefined : cache.get(cacheKey));
    if (!files) return undefined;
    // Reused files pass the same final policy check as new ones.
    await assertPolicy(this.#core, call, snapshot);
    jobs.update(job, { stage: "verifying" });
    // Positions are kept because originals drop out: a copy, an original and a copy give positions
    // 0 and 2.
    const copies = files.flatMap((copy, position) => (isRedacted(copy) ? [{ position, copy }] : []));
    addToJob(jobs, job, copies, offset);
    for (const [position, file] of files.entries()) {
      const id = String(offset + position + 1);
      const place = [scope.key, job.snapshot.id, id] as const;
      record(() => (isRedacted(file) ? results.save(...place, file) : results.original(...place)));
    }
    await recordResults(jobs, job, copies, sources, policyKey, "reused", offset);
    countOriginals(jobs, job, files.length - copies.length);
    // Ties the files to this call's sources, which a cache hit or a rebuilt object may not be yet.
    this.#known.remember(files, sources, engine);
    jobs.prepared(job, completedBefore + inputs.length);
    const { version: engineVersion } = installation;
    logPerformance({
      engineVersion,
      files: files.length,
      cacheHit: 1,
      syncMs,
      prepareMs: elapsed(startedAt),
    });
    return files;
  }
}
