/*
 * Builds the parts that redact files around one shared core object and routes requests to them.
 * Work on stored results, policies and rules starts by resolving a scope, which ties it to the
 * account and workspace being served. Files pass a check for a foreign workspace before their
 * preparation starts, while reads of policies and status go through one pool, where they can be
 * cancelled by id. When the scope service calls back, open reads, jobs, caches and results are
 * dropped together. Some parts need each other, so the constructor links them with functions that
 * look up their partner when called.
 */
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { fileSuffix } from "@corvane/client-sdk/desensitization/formats.ts";
import type { GovernanceRequest } from "@corvane/client-sdk/desensitization/governance.ts";
import type { DesensitizationResultPreview } from "@corvane/client-sdk/desensitization/results.ts";
import {
  validateDesensitizationRules,
  type DesensitizationRule,
  type DesensitizationRuleMutation,
} from "@corvane/client-sdk/desensitization/rules.ts";
import type {
  DesensitizationFile,
  FileBatchPurpose,
  FileOperationPurpose,
} from "@corvane/client-sdk/desensitization/types.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { desensitizationRequests } from "../../shared/desensitization/requests.ts";
import type { GroupService } from "../../shared/ipc/contract.ts";
import type { FileTransferControl } from "../files/transferDeadline.ts";
import { DesensitizationArtifactCache } from "./artifactCache.ts";
import { MAX_ARTIFACT_BYTES } from "./artifacts.ts";
import { PolicyReader } from "./contexts.ts";
import type { RedactionCore } from "./core.ts";
import type { DesensitizationEngine } from "./engine.ts";
import { currentDesensitizationContext } from "./gateway.ts";
import type { DesensitizationInstallerPort } from "./installer.ts";
import { DesensitizationFileJobs } from "./jobs/fileJobs.ts";
import { DesensitizationOriginalConfirmation } from "./jobs/originalConfirmation.ts";
import { Maintenance, type InstallationErrorReporter } from "./maintenance.ts";
import type { DesensitizationPreparationPort } from "./port.ts";
import type { RedactionFiles, SealedStorage } from "./ports.ts";
import { FileBatches } from "./preparation/fileBatches.ts";
import { FilePreparation } from "./preparation/filePreparation.ts";
import { EnginePrewarm } from "./prewarm.ts";
import { ProfileStore } from "./profiles.ts";
import { DesensitizationResults } from "./results/resultRecords.ts";
import { RuleSynchronization } from "./ruleSynchronization.ts";
import { ScopeService, type DesensitizationScope, type RedactionIdentity } from "./scope.ts";
import { StatusReader } from "./statusReader.ts";

export interface DesensitizationServiceOptions {
  readonly apiUrl: string;
  readonly client: ControlPlaneClient;
  readonly identity: RedactionIdentity;
  readonly installer: DesensitizationInstallerPort;
  readonly engine: DesensitizationEngine;
  readonly storage: SealedStorage;
  readonly files: RedactionFiles;
}

type Requests = Omit<GroupService<typeof desensitizationRequests>, "invokeFileBatch">;

/**
 * These operations go through the read pool, which makes them cancellable; an operation missing
 * here is sent directly.
 */
const READS = new Set<string>(["configuration", "context", "sessionStates"]);
/**
 * Listeners are told after these succeed. A `saveContext` that turns redaction on returns earlier,
 * through the maintenance, so its entry here covers the other saves.
 */
const CHANGES = new Set<string>(["tenant", "common", "saveContext"]);
/**
 * Suffixes carry their leading dot. A result that is neither PDF nor image and has none of these
 * suffixes needs the engine for its preview.
 */
const SHOWN_AS_TEXT = new Set([".txt", ".log", ".md", ".markdown", ".csv", ".json"]);

/**
 * Redacts the files that leave this computer. One a process: it is the gateway's port and answers the pages'
 * requests. Whatever depends on the signed-in user is dropped when another account or workspace is served.
 */
export class DesktopDesensitizationService implements DesensitizationPreparationPort, Requests {
  /**
   * Holds the state that the parts share, including the mutable `activity`. The parts get this
   * same object, so it must be filled in place and not replaced.
   */
  readonly #core: RedactionCore;
  readonly #batches: FileBatches;
  readonly #preparation: FilePreparation;
  readonly #prewarm: EnginePrewarm;
  readonly #maintenance: Maintenance;
  readonly #status: StatusReader;
  readonly #statusListeners = new Set<() => void>();

  constructor({
    apiUrl,
    client,
    identity,
    installer,
    engine,
    storage,
    files,
  }: DesensitizationServiceOptions) {
    // The scope service gets this as its way to drop the old scope's work. It doesn't wait for the
    // engine to stop, and the id it passes on keeps that one read alive. Like the other functions
    // here, it reads the private fields when called, so it must not run before the constructor is
    // done.
    const leave = (spareReadId?: string) => void this.closeFileJobs(spareReadId);
    const scopes = new ScopeService(apiUrl, identity, client, leave);
    const verify = (scope: DesensitizationScope) => scopes.verify(scope);
    const profiles = new ProfileStore(files.profiles, storage, verify);
    // Calls the listeners one after another in the order they were added. A listener that throws
    // keeps the later ones from being told and fails the operation that reported the change.
    const statusChanged = () => {
      for (const listener of this.#statusListeners) listener();
    };
    // Batches need the core, the core holds the jobs, and the jobs report ended batches back here.
    // Passing a function instead of the core breaks that circle, as the core doesn't exist yet.
    this.#batches = new FileBatches(() => this.#core);
    const jobs = new DesensitizationFileJobs((id, isRetryable) => this.#batches.end(id, isRetryable));
    this.#core = {
      scopes,
      policies: new PolicyReader(scopes),
      profiles,
      rules: new RuleSynchronization(scopes, profiles, statusChanged),
      installer,
      engine,
      files,
      jobs,
      confirmations: new DesensitizationOriginalConfirmation(jobs),
      results: new DesensitizationResults((key, id) => jobs.isActive(key, id)),
      cache: new DesensitizationArtifactCache(),
      activity: { preparing: 0, maintenance: false, activation: undefined },
      statusChanged,
    };
    this.#preparation = new FilePreparation(this.#core, this.#batches);
    this.#prewarm = new EnginePrewarm(this.#core);
    // Maintenance and status reader also need each other. The maintenance comes first and reaches
    // `#status` through a function; without a scope, that function forgets the checks of all
    // scopes.
    this.#maintenance = new Maintenance({
      core: this.#core,
      cancelPrewarm: () => this.#prewarm.cancel(),
      dropRetries: () => this.#batches.dropRetries(),
      forgetChecks: (scope) => (scope ? this.#status.forgetCheck(scope) : this.#status.forgetChecks()),
    });
    // Both functions are taken off their object and called without it, as is the prewarm's
    // `schedule` below, so none of them may depend on the `this` of the call.
    const { diagnosticOf, ruleUpdateOf } = this.#maintenance;
    this.#status = new StatusReader(this.#core, {
      diagnosticOf,
      ruleUpdateOf,
      onRead: this.#prewarm.schedule,
    });
  }

  // What leaves this computer

  async prepareBatch(
    workspaceId: string | undefined,
    inputs: readonly DesensitizationFile[],
    enabled?: boolean,
  ): Promise<readonly DesensitizationFile[]> {
    // An empty batch returns before any scope or policy is looked up, so it succeeds even where
    // redaction isn't ready.
    if (inputs.length === 0) return inputs;
    // Here the caller gets its own array back, with the files untouched. A foreign workspace where
    // redaction is on has already thrown by then.
    if (await this.#leavesElsewhere(workspaceId, enabled)) return inputs;
    return this.#core.jobs.run("prepare", () => this.#preparation.prepare(workspaceId, inputs, enabled));
  }

  /** A request within a batch names no context: its files belong to the batch's. */
  get #contextId(): string | undefined {
    // Looked up on each access, because the current batch depends on the running job. Without a
    // batch, or when the batch carries no context, the gateway's current context counts.
    const batch = this.#batches.find(this.#core.jobs.currentBatchId());
    return batch?.contextId ?? currentDesensitizationContext();
  }

  /** Only the current workspace's files can be redacted. Where redaction is off, other work may go on. */
  async #leavesElsewhere(workspaceId: string | undefined, enabled?: boolean): Promise<boolean> {
    // An undefined policy means that the normal path through the current scope applies. Otherwise
    // either flag is enough to refuse: a policy that is off still throws when the caller passes
    // `enabled` as true, since that asks for a redaction that can't be done there.
    const policy = await this.#core.scopes.policyElsewhere(workspaceId, this.#contextId);
    if (policy && (policy.enabled || enabled)) throw new Error("DESENSITIZATION_SCOPE_DENIED");
    return policy !== undefined;
  }

  /**
   * Sends the one file through the batch path, so the workspace check and the job handling are the
   * same. A batch that comes back empty is an error; the input is never returned in its place.
   */
  async prepare(
    workspaceId: string | undefined,
    input: DesensitizationFile,
    enabled?: boolean,
  ): Promise<DesensitizationFile> {
    const [output] = await this.prepareBatch(workspaceId, [input], enabled);
    if (!output) throw new Error("DESENSITIZATION_OUTPUT_INVALID");
    return output;
  }

  runFileOperation<Result>(purpose: FileOperationPurpose, operation: () => Promise<Result>): Promise<Result> {
    return this.#core.jobs.run(purpose, operation);
  }

  runFileTransfer<Result>(
    operation: (control: FileTransferControl) => Promise<Result>,
    timeoutMs?: number,
  ): Promise<Result> {
    return this.#core.jobs.transfer(operation, timeoutMs);
  }

  /**
   * The scope is resolved before the operation starts, so a workspace that can't be served fails
   * without any of the work having run.
   */
  async runInFileBatch<Result>(
    workspaceId: string,
    batchId: string,
    purpose: FileBatchPurpose,
    operation: () => Promise<Result>,
  ): Promise<Result> {
    const scope = await this.#core.scopes.resolve(workspaceId);
    return this.#core.jobs.runBatch(scope, batchId, purpose, operation);
  }

  /**
   * True when redaction is on for the current context. For a foreign workspace the answer is false
   * if redaction is off there and an error if it is on, never true.
   */
  async requiresOriginals(workspaceId: string | undefined): Promise<boolean> {
    if (await this.#leavesElsewhere(workspaceId)) return false;
    const scope = await this.#core.scopes.resolve(workspaceId);
    const { preference } = await this.#core.policies.resolve(scope, this.#contextId);
    return preference.enabled;
  }

  /**
   * Without a workspace id the scope is the one being served now. Its key is the same one under
   * which results and remote status are filed.
   */
  async contextKey(): Promise<string> {
    return (await this.#core.scopes.resolve()).key;
  }

  // File batches and jobs

  beginFileBatch(...request: Parameters<FileBatches["begin"]>): Promise<string | undefined> {
    return this.#batches.begin(...request);
  }

  /**
   * `completed` goes to the jobs as the caller gives it; the scope that goes with it is resolved
   * afresh, not remembered from when the batch began.
   */
  async finishFileBatch(workspaceId: string, batchId: string, completed: boolean): Promise<void> {
    this.#core.jobs.finishBatch(await this.#core.scopes.resolve(workspaceId), batchId, completed);
  }

  /**
   * Jobs and their results are kept apart, so a job can be listed whose results are gone. The set
   * is fetched once and each job is looked up in it.
   */
  async fileJobs(workspaceId: string) {
    const scope = await this.#core.scopes.resolve(workspaceId);
    const available = this.#core.results.available(scope.key);
    return this.#core.jobs.list(scope).map((job) => ({ ...job, resultsAvailable: available.has(job.id) }));
  }

  async fileResults(...[workspaceId, jobId, query]: Parameters<Requests["fileResults"]>) {
    const { key } = await this.#core.scopes.resolve(workspaceId);
    return this.#core.results.query(key, jobId, query);
  }

  /**
   * Returns PDFs, images and plain text formats as they are and has the engine convert the rest to
   * PDF. The media type is tested before the suffix: a `.csv` of type `text/csv` comes back as
   * TEXT, while a `.docx` is written as `input.docx` and read back from `preview.pdf`.
   */
  async resultPreview(
    workspaceId: string,
    jobId: string,
    fileId: string,
  ): Promise<DesensitizationResultPreview> {
    const { scopes, results, installer, files, engine } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    const { bytes, mediaType, fileName } = results.output(scope.key, jobId, fileId);
    const suffix = fileSuffix(fileName);
    if (mediaType === "application/pdf") return { kind: "PDF", mediaType, bytes };
    if (mediaType.startsWith("image/")) return { kind: "IMAGE", mediaType, bytes };
    if (SHOWN_AS_TEXT.has(suffix)) return { kind: "TEXT", mediaType, bytes };

    // Asked for this late on purpose of order: the three direct kinds above work without an
    // installed engine.
    const installation = await installer.current();
    if (!installation) throw new Error("DESENSITIZATION_NOT_READY");
    // Created outside the `try`, so the `finally` has a folder to remove whenever it runs,
    // including after a failed write, conversion or check.
    const folder = await files.createFolder("preview-");
    try {
      await folder.writeForConversion(`input${suffix}`, bytes);
      const paths = { input: `${folder.path}/input${suffix}`, output: `${folder.path}/preview.pdf` };
      await engine.run(installation, "preview", paths);
      // Another account may have been served while the engine ran. The return value isn't used, so
      // a scope that no longer holds has to show as a throw, and then no preview is handed out.
      await scopes.verify(scope);
      const invalid = () => {
        throw new Error("DESENSITIZATION_OUTPUT_INVALID");
      };
      // Whatever goes wrong while reading, a missing file as much as one over the limit, reaches
      // the caller as the same error code.
      const pdf = await folder.read("preview.pdf", MAX_ARTIFACT_BYTES).catch(invalid);
      // Latin-1 turns each byte into one character, so the comparison is byte for byte. A file of
      // three bytes gives three characters and fails as well.
      if (Buffer.from(pdf.subarray(0, 5)).toString("latin1") !== "%PDF-") return invalid();
      return { kind: "PDF", mediaType: "application/pdf", bytes: pdf };
    } finally {
      await folder.remove();
    }
  }

  async acknowledgeFileJob(workspaceId: string, jobId: string): Promise<void> {
    this.#core.jobs.acknowledge(await this.#core.scopes.resolve(workspaceId), jobId);
  }

  async cancelFileJob(workspaceId: string, jobId: string): Promise<void> {
    this.#core.jobs.cancel(await this.#core.scopes.resolve(workspaceId), jobId);
  }

  /**
   * The token and `forAll` are passed on unread; the confirmations match them against the job
   * within the resolved scope.
   */
  async confirmOriginalFile(
    workspaceId: string,
    jobId: string,
    token: string,
    confirmed: boolean,
    forAll?: boolean,
  ): Promise<void> {
    const scope = await this.#core.scopes.resolve(workspaceId);
    this.#core.confirmations.confirm(scope, jobId, token, confirmed, forAll);
  }

  // Policies and rules

  async governance(workspaceId: string, request: GovernanceRequest, requestId?: string): Promise<unknown> {
    // There are three routes: pooled reads, a save that turns redaction on and therefore needs a
    // working engine and rules, and all other operations, which are sent at once.
    const { scopes, policies, installer, rules, statusChanged } = this.#core;
    const { operation } = request;
    if (READS.has(operation)) {
      // Has the same form as the id that `cancelRead` builds: workspace `w1` and request `r7` give
      // `w1:r7`. An empty request id becomes undefined below, so such a read has no id to be
      // cancelled by.
      const readId = requestId && `${workspaceId}:${requestId}`;
      return this.#status.reads.request(readId || undefined, async (signal) => {
        const scope = await scopes.resolve(workspaceId, readId);
        const read = (shared: AbortSignal) => policies.governance(scope, request, shared);
        // The key contains the whole scope and the whole request, so reads that differ in either
        // have different keys.
        return this.#status.reads.run(JSON.stringify([scope, request]), read, signal);
      });
    }
    const scope = await scopes.resolve(workspaceId);
    const send = () => policies.governance(scope, request);
    // Tests for exactly `true`, so a save that leaves the flag out or sets it to false needs
    // neither engine nor rules.
    if (operation === "saveContext" && valueAt(request, "context", "enabled") === true) {
      return this.#maintenance.configuring(async () => {
        // An installation alone isn't enough: one may be present while a new one is being
        // installed or while the stage is something else.
        const isReady =
          !installer.isInstalling && (await installer.current()) && installer.state.stage === "ready";
        if (!isReady) throw new Error("DESENSITIZATION_NOT_READY");
        // Comes before the send, so that redaction isn't switched on at the server when the rules
        // can't be had.
        await rules.requireRules(scope);
        const result = await send();
        // Not awaited: the save is already done, and its answer shouldn't wait for the engine to
        // warm up.
        void this.#warmFor(scope, valueAt(request, "context", "contextId"));
        return result;
      });
    }
    const result = await send();
    // Reached after the send succeeded. A failed one throws above, and the listeners hear nothing.
    if (CHANGES.has(operation)) statusChanged();
    return result;
  }

  /** The first file is about to be chosen. */
  async #warmFor(scope: DesensitizationScope, contextId: unknown): Promise<void> {
    const { policies, installer } = this.#core;
    try {
      // Resolves the preference again after the save instead of trusting the request, so the
      // prewarm sees what now applies.
      const { preference } = await policies.resolve(scope, String(contextId));
      this.#prewarm.schedule(scope, preference, await installer.current());
    } catch {
      // The file finds out for itself.
    }
  }

  async listRules(...[workspaceId, query]: Parameters<Requests["listRules"]>) {
    const { scopes, rules } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    // Has to finish before the listing below, which would otherwise show the state from before the
    // migration.
    if (query?.scope === "personal") await rules.migratePersonalRules(scope);
    return scopes.request(scope, (client, id, bearer, options) =>
      client.listDesensitizationRulesV1(id, query ?? {}, bearer, options),
    );
  }

  /**
   * `scope` is split off because the client takes it apart from the mutation; without one the
   * change concerns the tenant's rules.
   */
  async mutateRule(
    workspaceId: string,
    { scope: rulesOf = "tenant", ...mutation }: DesensitizationRuleMutation,
  ) {
    const { scopes, rules, profiles, statusChanged } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    const result = await scopes.request(scope, (client, id, bearer, options) =>
      client.mutateDesensitizationRulesV1(id, { scope: rulesOf }, mutation, bearer, options),
    );
    // These three actions leave the rules as they are. A job that isn't completed has no final
    // version yet, so nothing is fetched for it here.
    const isChange = !["preview", "export", "jobCancel"].includes(mutation.action);
    const isDone = !result.job || result.job.state === "completed";
    if (rulesOf === "personal" && isChange && isDone) {
      // An unreadable profile counts as having no snapshot. That skips the fetch but doesn't fail
      // the mutation, which the server has already accepted.
      const { snapshot } = await profiles.read(scope).catch(() => ({ snapshot: undefined }));
      // With a snapshot at personal version 4 and a result at version 5 the rules are fetched now;
      // with 5 on both sides nothing is done.
      if (snapshot?.rulesVersion !== undefined && snapshot.personalVersion !== result.version) {
        // The change is saved; whatever is redacted next fetches it too.
        await rules.synchronizeScope(scope, undefined, true).catch(() => undefined);
      }
    }
    // Runs for previews and exports too, and after the fetch above, so that listeners reading the
    // status find the new snapshot.
    statusChanged();
    return result;
  }

  /**
   * Both checks come before the update, so a rejected rule leaves the stored profile as it was.
   * The version rises with each save, from none to 1 and from 3 to 4.
   */
  async saveLocalRules(workspaceId: string, rules: readonly DesensitizationRule[]): Promise<void> {
    const { scopes, profiles } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    const checked = validateDesensitizationRules(rules);
    await this.#validateRegex(checked);
    await profiles.update(scope, (profile) => ({
      ...profile,
      rules: checked,
      version: (profile.version ?? 0) + 1,
    }));
  }

  /** Only the engine knows which expressions it can run. */
  async #validateRegex(rules: readonly DesensitizationRule[]): Promise<void> {
    const { activity, installer, engine } = this.#core;
    const expressions = rules.filter(({ kind }) => kind === "regex");
    // Rules without expressions can be saved with no engine installed.
    if (expressions.length === 0) return;
    // An activation under way may still change which installation is current, so it is awaited
    // first. When there is none, the value is undefined and the wait ends at once.
    await activity.activation;
    const installation = await installer.current();
    if (!installation) throw new Error("DESENSITIZATION_NOT_READY");
    await engine.run(installation, "validate-rules", { rules: expressions });
  }

  async synchronize(workspaceId: string): Promise<void> {
    await this.#maintenance.synchronize(workspaceId);
  }

  configure(...request: Parameters<Maintenance["configure"]>): Promise<void> {
    return this.#maintenance.configure(...request);
  }

  // Status and maintenance

  status(workspaceId: string, requestId?: string) {
    return this.#status.status(workspaceId, requestId);
  }

  localStatus(workspaceId: string) {
    return this.#status.localStatus(workspaceId);
  }

  /**
   * Reaches status and governance reads alike, since both use this pool and build their ids this
   * way. No scope is resolved, so cancelling also works after the account has changed.
   */
  async cancelRead(workspaceId: string, requestId: string): Promise<void> {
    this.#status.reads.cancel(`${workspaceId}:${requestId}`);
  }

  /**
   * Leaves `force` at its default of true, unlike the check that a status read starts by itself.
   */
  checkComponents(workspaceId: string): Promise<void> {
    return this.#status.checkComponents(workspaceId);
  }

  claimComponentNotice(workspaceId: string, fingerprint: string): Promise<boolean> {
    return this.#status.claimNotice(workspaceId, fingerprint);
  }

  install(...request: Parameters<Maintenance["install"]>) {
    return this.#maintenance.install(...request);
  }

  updateComponent(...request: Parameters<Maintenance["updateComponent"]>) {
    return this.#maintenance.updateComponent(...request);
  }

  cancel(...request: Parameters<Maintenance["cancel"]>): Promise<void> {
    return this.#maintenance.cancel(...request);
  }

  clearDownloads(workspaceId: string) {
    return this.#maintenance.clearDownloads(workspaceId);
  }

  uninstall(...request: Parameters<Maintenance["uninstall"]>): Promise<void> {
    return this.#maintenance.uninstall(...request);
  }

  // For start-up and quit

  initializeBundledEngine(): Promise<void> {
    return this.#maintenance.activate();
  }

  setInstallationErrorReporter(report: InstallationErrorReporter): void {
    this.#maintenance.setErrorReporter(report);
  }

  /**
   * The listeners form a set, so adding the same function twice still means one call, and the
   * first removal ends it.
   */
  onStatusChanged(listener: () => void): () => void {
    this.#statusListeners.add(listener);
    return () => void this.#statusListeners.delete(listener);
  }

  onFileJobsChanged(listener: () => void): () => void {
    return this.#core.jobs.subscribe(listener);
  }

  /** Notices at once when another account or workspace is served, instead of with the next request. */
  async followIdentity(): Promise<void> {
    // The resolving is done for its side effect, the call back to drop the old scope. A failure is
    // ignored, as the next request resolves again and reports it.
    await this.#core.scopes.resolve().catch(() => undefined);
  }

  /** Drops what belongs to the scope; resolves when the engine has stopped. */
  async closeFileJobs(spareReadId?: string): Promise<void> {
    // Every step up to the engine's close runs without a pause, so the old data is gone by the
    // time the caller gets the promise. The retries go after the jobs are closed, because jobs
    // report ended batches along with whether they can be retried.
    const { jobs, cache, results, rules, engine } = this.#core;
    this.#status.close(spareReadId);
    this.#prewarm.cancel();
    jobs.close();
    this.#batches.dropRetries();
    cache.clear();
    results.clear();
    rules.abortAll();
    await engine.close();
  }
}
