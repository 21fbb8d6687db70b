import { isDeepStrictEqual } from "node:util";
import { engineFileRequest } from "@corvane/client-sdk/desensitization/engineRequest.ts";
import {
  desensitizationArtifactMediaTypes,
  desensitizationOutputFormat,
  fileSuffix,
  mayHoldPictures,
} from "@corvane/client-sdk/desensitization/formats.ts";
import { validateDesensitizationFiles } from "@corvane/client-sdk/desensitization/files.ts";
import type { DesensitizationResolvedContext } from "@corvane/client-sdk/desensitization/governance.ts";
import type { FileJobFailure } from "@corvane/client-sdk/desensitization/jobs.ts";
import {
  desensitizationEnginePolicy,
  type DesensitizationEnginePolicy,
} from "@corvane/client-sdk/desensitization/policy.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import type { DesensitizationRuleSnapshot } from "@corvane/client-sdk/desensitization/synchronization.ts";
import type {
  DesensitizationFile,
  DesensitizationSummary,
} from "@corvane/client-sdk/desensitization/types.ts";
import { createTranslator, isSupportedLocale } from "@corvane/localization";
import { digestParts } from "@corvane/node/digest.ts";
import { artifactBatchKey } from "../artifactCache.ts";
import { readConsistencyState, type ConsistencyEntry } from "../consistencyState.ts";
import type { RedactionCore } from "../core.ts";
import { supportsOcrSelection, supportsWarmEngine, type EngineResult } from "../engine.ts";
import { currentDesensitizationContext } from "../gateway.ts";
import type { ComponentInstallation } from "../installer.ts";
import type { FileJob } from "../jobs/fileJobs.ts";
import type { WorkingFolder } from "../ports.ts";
import { isExpired } from "../ruleSynchronization.ts";
import { sameScope, scopeText, type DesensitizationScope } from "../scope.ts";
import { readEnginePerformance } from "./engineRequest.ts";
import { requireReady, type FileBatch, type FileBatches } from "./fileBatches.ts";
import { addToJob, isRedacted, progressReporter, recordResults, type PlacedCopy } from "./jobProgress.ts";
import { readOutcome, readReceipts, type FileOutcome, type PlannedFile } from "./receipts.ts";

const MAX_TOTAL_BYTES = 100 * 1024 * 1024;
const MAX_KNOWN_COPIES = 4096;
/** Their replacements depend on what was found before. */
const NUMBERED_STRATEGIES = new Set<string>(["consistent", "hash", "fake", "shuffle"]);

/** Where a copy came from, in case it is handed in again. */
interface Memo {
  readonly source: DesensitizationFile;
  readonly policyKey: string;
}

/** What one call has settled by the time that it needs the engine. */
interface Call {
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

interface Engine {
  readonly installation: ComponentInstallation;
  readonly snapshot: DesensitizationRuleSnapshot;
  readonly rules: readonly DesensitizationRule[];
  /** Numbering goes on from the batch's last call. */
  readonly continues: FileBatch | undefined;
  readonly policyKey: string;
  readonly policyDigest: string;
  readonly cacheKey: string;
  readonly syncMs: number;
}

const copyKey = (policyDigest: string, fileName: string, sha256: string) =>
  JSON.stringify([policyDigest, fileName, sha256]);

const elapsed = (since: number) => Math.round(performance.now() - since);

const logPerformance = (figures: object) => console.info("[desensitization] 性能", JSON.stringify(figures));

/**
 * Turns files into those that may leave: copies that the engine has redacted and the host has checked, or,
 * once the user agrees, originals in which nothing was found. If one file fails, none is returned.
 */
export class FilePreparation {
  readonly #core: RedactionCore;
  readonly #batches: FileBatches;
  readonly #prepared = new WeakMap<DesensitizationFile, Memo>();
  /** By policy, name and content: a copy that was written to disk comes back as another object. */
  readonly #copies = new Map<string, DesensitizationSummary>();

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
    const sources = inputs.map((input) => this.#prepared.get(input)?.source ?? input);
    const scope = await scopes.resolve(workspaceId);
    const batchId = jobs.currentBatchId();
    const boundContextId = currentDesensitizationContext();
    if (batchId === undefined && enabled === false && boundContextId?.startsWith("draft:knowledge-")) {
      const { preference } = await policies.resolve(scope, boundContextId);
      if (preference.enabled) throw new Error("DESENSITIZATION_SELECTION_CHANGED");
      await scopes.verify(scope);
      return inputs;
    }

    const job = jobs.begin(scope, inputs.length);
    const { signal } = job.abort;
    const completedBefore = job.snapshot.completedFiles;
    const offset = jobs.fileOffset(job, inputs.length);
    const batch = this.#findBatch(scope, batchId, boundContextId);
    const contextId = batch?.contextId ?? boundContextId;
    const resolved = await policies.resolve(scope, contextId, signal);
    const policy = this.#requirePolicy(resolved, batch, enabled);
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

  #findBatch(
    scope: DesensitizationScope,
    id: string | undefined,
    boundContextId: string | undefined,
  ): FileBatch | undefined {
    if (id === undefined) return undefined;
    const batch = this.#batches.find(id);
    const isSame =
      batch &&
      sameScope(batch.scope, scope) &&
      batch.scope.locale === scope.locale &&
      (boundContextId === undefined || boundContextId === batch.contextId);
    if (!isSame) throw new Error("DESENSITIZATION_SCOPE_CHANGED");
    return batch;
  }

  #requirePolicy(
    { preference, personalRules, tenantEpoch }: DesensitizationResolvedContext,
    batch: FileBatch | undefined,
    enabled: boolean | undefined,
  ): DesensitizationEnginePolicy {
    const policy = desensitizationEnginePolicy(preference);
    const isOff = !policy.enabled && (enabled === true || batch !== undefined);
    if (isOff || (batch && tenantEpoch !== batch.tenantEpoch))
      throw new Error("DESENSITIZATION_TENANT_DISABLED");
    const frozen = batch?.frozen;
    if (frozen && (!isDeepStrictEqual(policy, frozen.policy) || personalRules !== batch.personalRules)) {
      throw new Error("DESENSITIZATION_RULES_CHANGED");
    }
    return frozen?.policy ?? policy;
  }

  async #redact(inputs: readonly DesensitizationFile[], call: Call): Promise<readonly DesensitizationFile[]> {
    const { activity, results, jobs } = this.#core;
    const { scope, job, sources, offset, batch } = call;
    const names = sources.map(({ fileName }) => fileName);
    this.#record(() => results.register(scope.key, job.snapshot.id, offset + 1, names));
    await activity.activation;
    if (!sources.every(({ bytes }) => bytes instanceof Uint8Array))
      throw new Error("DESENSITIZATION_FILE_INVALID");
    validateDesensitizationFiles(
      sources.map(({ fileName, bytes }) => ({ name: fileName, size: bytes.length })),
    );
    requireReady(this.#core, batch !== undefined);
    activity.preparing += 1;
    let folder: WorkingFolder | undefined;
    try {
      const engine = await this.#chooseEngine(call);
      const reused = await this.#reuse(inputs, call, engine);
      if (reused) return reused;
      folder = await this.#core.files.createFolder("job-");
      const planned = await this.#writeSources(call, folder);
      const result = await this.#runEngine(call, engine, planned, folder);
      jobs.assertActive(job);
      jobs.update(job, { stage: "verifying" });
      return await this.#release(call, engine, planned, result, folder);
    } catch (failure) {
      if (folder && activity.preparing === 1) await this.#core.files.clearTemporary();
      throw failure;
    } finally {
      await folder?.remove();
      activity.preparing -= 1;
    }
  }

  /** Records only help the user to look; without them a file can still be sent. */
  #record(write: () => unknown): void {
    try {
      Promise.resolve(write()).catch(() => undefined);
    } catch {
      // As above.
    }
  }

  async #chooseEngine(call: Call): Promise<Engine> {
    const { installer, jobs, profiles, rules: synchronization } = this.#core;
    const { scope, job, sources, batch, policy, resolved, contextId } = call;
    const { signal } = job.abort;
    const frozen = batch?.frozen;
    const installation = frozen?.installation ?? (await installer.current());
    if (!installation) {
      const isOutdated = installer.state.errorCode === "DESENSITIZATION_ENGINE_UPDATE_REQUIRED";
      throw new Error(isOutdated ? "DESENSITIZATION_ENGINE_UPDATE_REQUIRED" : "DESENSITIZATION_NOT_READY");
    }
    if (!supportsOcrSelection(installation) && sources.some(({ fileName }) => mayHoldPictures(fileName))) {
      throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
    }

    jobs.update(job, { stage: "syncing" });
    const syncStart = performance.now();
    const frozenSnapshot = frozen?.profile.snapshot;
    if (frozenSnapshot) await synchronization.assertCurrent(scope, frozenSnapshot, signal);
    else await synchronization.requireRules(scope, signal);
    const syncMs = elapsed(syncStart);
    jobs.assertActive(job);
    const profile = frozen?.profile ?? (await profiles.read(scope));
    const { snapshot } = profile;
    if (!snapshot || isExpired(snapshot)) throw new Error("DESENSITIZATION_RULES_UNAVAILABLE");

    const { platformRules, tenantRules, personalRules = [] } = snapshot;
    const rules = [...platformRules, ...tenantRules, ...(resolved.personalRules ? personalRules : [])];
    const enabledRules = rules.filter((rule) => rule.enabled);
    const typeStrategies = Object.values(policy.types);
    if (enabledRules.length === 0 && typeStrategies.every((strategy) => strategy === "off")) {
      throw new Error("DESENSITIZATION_RULES_NOT_CONFIGURED");
    }
    const strategies = [policy.strategy, ...typeStrategies, ...enabledRules.map(({ strategy }) => strategy)];
    const isNumbered = strategies.some((strategy) => NUMBERED_STRATEGIES.has(strategy));
    const continues = batch?.continueConsistency && isNumbered ? batch : undefined;
    if (continues && !supportsWarmEngine(installation))
      throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
    if (batch && !batch.frozen) batch.frozen = structuredClone({ policy, profile, installation });

    const { version: _, ...effectivePolicy } = policy;
    const { version, directory, identity } = installation;
    const { platformVersion, tenantVersion, personalVersion = 0 } = snapshot;
    const place = [scope.key, scope.workspaceId];
    const content = [platformVersion, tenantVersion, personalVersion, rules];
    const engine = [version, directory, identity];
    // A draft that becomes a task changes its context and the policy's version, but no replacement.
    const policyKey = JSON.stringify([
      ...place,
      scope.locale,
      ...engine,
      effectivePolicy,
      resolved.tenantEpoch,
      ...content,
    ]);
    const cacheContext = [...place, contextId ?? null, scope.locale, ...engine, policy, ...content];
    const cacheKey = await artifactBatchKey(cacheContext, sources);
    const policyDigest = await digestParts(policyKey);
    return { installation, snapshot, rules, continues, policyKey, policyDigest, cacheKey, syncMs };
  }

  /** What was made just now from the same files under the same policy. */
  async #reuse(
    inputs: readonly DesensitizationFile[],
    call: Call,
    { installation, snapshot, continues, policyKey, policyDigest, cacheKey, syncMs }: Engine,
  ): Promise<readonly DesensitizationFile[] | undefined> {
    const { cache, jobs, results } = this.#core;
    const { scope, job, sources, offset, completedBefore, startedAt } = call;
    const known = await this.#findKnown(inputs, policyKey, policyDigest);
    const files = known ?? (continues ? undefined : cache.get(cacheKey));
    if (!files) return undefined;
    await this.#assertPolicy(call, snapshot);
    jobs.update(job, { stage: "verifying" });
    const copies = files.flatMap((copy, position) => (isRedacted(copy) ? [{ position, copy }] : []));
    addToJob(jobs, job, copies, offset);
    for (const [position, file] of files.entries()) {
      const id = String(offset + position + 1);
      const record = [scope.key, job.snapshot.id, id] as const;
      this.#record(() => (isRedacted(file) ? results.save(...record, file) : results.original(...record)));
    }
    await recordResults(jobs, job, copies, sources, policyKey, "reused", offset);
    this.#countOriginals(job, files.length - copies.length);
    this.#remember(files, sources, policyKey, policyDigest);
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

  #countOriginals(job: FileJob, count: number): void {
    if (count > 0) {
      this.#core.jobs.update(job, { originalFiles: (job.snapshot.originalFiles ?? 0) + count });
    }
  }

  #remember(
    files: readonly DesensitizationFile[],
    sources: readonly DesensitizationFile[],
    policyKey: string,
    policyDigest: string,
  ): void {
    for (const [position, file] of files.entries()) {
      this.#prepared.set(file, { source: sources[position] ?? file, policyKey });
      if (!isRedacted(file)) continue;
      const { desensitization: summary } = file;
      this.#copies.set(copyKey(policyDigest, file.fileName, summary.sha256), summary);
      const [oldest] = this.#copies.keys();
      if (this.#copies.size > MAX_KNOWN_COPIES && oldest !== undefined) this.#copies.delete(oldest);
    }
  }

  /** The files as given, if all of them have left this policy's preparation before. */
  async #findKnown(
    inputs: readonly DesensitizationFile[],
    policyKey: string,
    policyDigest: string,
  ): Promise<readonly DesensitizationFile[] | undefined> {
    const known: DesensitizationFile[] = [];
    for (const input of inputs) {
      if (this.#prepared.get(input)?.policyKey === policyKey) {
        known.push(input);
        continue;
      }
      if (this.#copies.size === 0) return undefined;
      const key = copyKey(policyDigest, input.fileName, await digestParts(input.bytes));
      const summary = this.#copies.get(key);
      if (!summary) return undefined;
      known.push({ ...input, desensitization: summary });
    }
    return known;
  }

  /** Whatever was settled at the start must still hold when the files are let go. */
  async #assertPolicy(call: Call, snapshot: DesensitizationRuleSnapshot): Promise<void> {
    const { policies, rules, scopes, jobs } = this.#core;
    const { scope, job, contextId, resolved, policy } = call;
    const { signal } = job.abort;
    const { preference, tenantEpoch, personalRules } = await policies.resolve(scope, contextId, signal);
    if (!preference.enabled || tenantEpoch !== resolved.tenantEpoch) {
      throw new Error("DESENSITIZATION_TENANT_DISABLED");
    }
    const isSame = isDeepStrictEqual(desensitizationEnginePolicy(preference), policy);
    if (!isSame || personalRules !== resolved.personalRules) throw new Error("DESENSITIZATION_RULES_CHANGED");
    await rules.assertCurrent(scope, snapshot, signal);
    await scopes.verify(scope);
    jobs.assertActive(job);
  }

  async #writeSources({ job, sources }: Call, folder: WorkingFolder): Promise<PlannedFile[]> {
    const planned: PlannedFile[] = [];
    for (const [position, source] of sources.entries()) {
      this.#core.jobs.assertActive(job);
      const suffix = fileSuffix(source.fileName);
      const outputSuffix = desensitizationOutputFormat(suffix);
      if (!desensitizationArtifactMediaTypes.has(outputSuffix))
        throw new Error("DESENSITIZATION_FORMAT_UNSUPPORTED");
      await folder.write(`input-${position}${suffix}`, source.bytes);
      planned.push({ source, output: `sanitized-${position}${outputSuffix}` });
    }
    return planned;
  }

  async #runEngine(
    { scope, job, policy, completedBefore, startedAt }: Call,
    { installation, rules, continues, syncMs }: Engine,
    planned: readonly PlannedFile[],
    folder: WorkingFolder,
  ): Promise<EngineResult> {
    const { engine, jobs, scopes } = this.#core;
    const files = planned.map(({ source: { fileName }, output }, position) => ({
      input: `${folder.path}/input-${position}${fileSuffix(fileName)}`,
      output: `${folder.path}/${output}`,
      fileName,
    }));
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

  async #release(
    call: Call,
    engine: Engine,
    planned: readonly PlannedFile[],
    result: EngineResult,
    folder: WorkingFolder,
  ): Promise<readonly DesensitizationFile[]> {
    const { jobs, cache } = this.#core;
    const { job, sources, offset, completedBefore } = call;
    const { continues, policyKey, policyDigest, snapshot } = engine;
    const receipts = readReceipts(result, planned.length);
    const nextState: readonly ConsistencyEntry[] | undefined =
      continues && readConsistencyState(result["consistencyState"]);
    const outcomes = await this.#readOutcomes(call, engine, planned, receipts, folder);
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
    addToJob(jobs, job, copies, offset, { issues, failures });
    jobs.update(job, { completedFiles: completedBefore + copies.length });
    if (failures.length > 0) {
      await recordResults(jobs, job, copies, sources, policyKey, "processed", offset);
      const shown = {
        jobId: job.snapshot.id,
        engineVersion: engine.installation.version,
        totalFiles: planned.length,
      };
      const details = { failedFiles: failures.length, failures: failures.slice(0, 20) };
      console.warn("[desensitization] 文件处理失败", JSON.stringify({ ...shown, ...details }));
      const own = planned.length === 1 ? failures[0]?.errorCode : undefined;
      throw new Error(own ?? "DESENSITIZATION_BATCH_INCOMPLETE");
    }
    const totalBytes = copies.reduce((sum, { copy }) => sum + copy.bytes.length, 0);
    if (totalBytes > MAX_TOTAL_BYTES) throw new Error("DESENSITIZATION_OUTPUT_TOO_LARGE");

    await this.#assertPolicy(call, snapshot);
    const clean = outcomes.filter((outcome) => outcome.kind === "clean").length;
    if (clean > 0) await this.#confirmOriginals(call, snapshot, clean);
    const files: DesensitizationFile[] = [];
    for (const [position, outcome] of outcomes.entries()) {
      files.push(outcome.kind === "redacted" ? outcome.copy : await this.#original(call, position, outcome));
    }
    this.#countOriginals(job, clean);
    await this.#saveReceipts(call, copies);
    await this.#core.scopes.verify(call.scope);
    await recordResults(jobs, job, copies, sources, policyKey, "processed", offset);
    jobs.prepared(job, completedBefore + planned.length);
    if (continues && nextState) continues.consistencyState = nextState;
    if (!continues && clean === 0) cache.set(engine.cacheKey, files);
    this.#remember(files, sources, policyKey, policyDigest);
    return files;
  }

  async #readOutcomes(
    { scope, job, offset, policy }: Call,
    { installation, snapshot }: Engine,
    planned: readonly PlannedFile[],
    receipts: readonly unknown[],
    folder: WorkingFolder,
  ): Promise<FileOutcome[]> {
    const { results } = this.#core;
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
      const record = [scope.key, job.snapshot.id, String(offset + position + 1)] as const;
      if (outcome.kind === "failed") this.#record(() => results.failed(...record, outcome.code));
      if (outcome.kind === "redacted")
        this.#record(() => results.save(...record, outcome.copy, outcome.details));
      outcomes.push(outcome);
    }
    return outcomes;
  }

  async #confirmOriginals(call: Call, snapshot: DesensitizationRuleSnapshot, count: number): Promise<void> {
    const { job } = call;
    if (!(await this.#core.confirmations.wait(job, count))) {
      job.abort.abort(new Error("DESENSITIZATION_PROCESS_CANCELLED"));
      this.#core.jobs.assertActive(job);
    }
    await this.#assertPolicy(call, snapshot);
  }

  /** A copy of the very file that the engine has examined, or nothing. */
  async #original(
    { scope, job, sources, offset }: Call,
    position: number,
    examined: Exclude<FileOutcome, { kind: "redacted" }>,
  ): Promise<DesensitizationFile> {
    const source = sources[position];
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
    this.#record(() => this.#core.results.original(scope.key, job.snapshot.id, id));
    return { fileName, mediaType, bytes, ...(lineageId !== undefined && { lineageId }) };
  }

  async #saveReceipts({ scope, job }: Call, copies: readonly PlacedCopy[]): Promise<void> {
    const { files, jobs, profiles } = this.#core;
    for (const { copy } of copies) {
      jobs.assertActive(job);
      const { desensitization: summary } = copy;
      await files.saveReceipt(scope.key, summary.sha256, profiles.seal(summary));
    }
  }
}

const translatorOf = ({ locale }: DesensitizationScope) =>
  createTranslator(isSupportedLocale(locale) ? locale : "zh-CN");
