/*
 * Runs one job for each kind of component, and turns what they prepared into an installation. A
 * job checks what is on offer, takes the shared lock, prepares its part in a temporary directory
 * and records it in the stored selection. The steps that record run one after another, and the one
 * that finds no job still preparing goes on to assemble. State, jobs and the cancellation
 * controller live in the installer's context, where a running assembly keeps new jobs out. The
 * last job to leave gives up the lock and sets the state to rest.
 */
import { rm } from "node:fs/promises";
import type {
  ComponentKind,
  InstallationOutcome,
  InstallerState,
} from "@corvane/client-sdk/desensitization/installation.ts";
import type { DesensitizationInstallerPort } from "../../../main/desensitization/installer.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import { downloadCatalogEngine, enginePackagePath, type ComponentCatalog } from "./catalog.ts";
import type { ComponentCheck } from "./componentCheck.ts";
import { stateOf, type ComponentDownloadJob, type InstallerContext } from "./context.ts";
import type { DesensitizationDiagnostic } from "./diagnostic.ts";
import { installationErrorCode } from "./errorCodes.ts";
import { releaseInstallLock, type InstallLock } from "./installLock.ts";
import { readBundledEngine, readInstallationReceipt } from "./receipts.ts";
import type { ComponentRelease, EnginePackage } from "./records.ts";
import { readSelection, writeSelection, type ComponentSelection } from "./selection.ts";
import { installComponents } from "./transaction.ts";

/** Of the progress of an engine's download; the rest is its assembly. */
const DOWNLOAD_PERCENT = 85;

/**
 * Taken from the second parameter of the port's method, so the two can't drift apart.
 */
export type UpdateChecks = NonNullable<Parameters<DesensitizationInstallerPort["updateComponent"]>[1]>;

interface Preparation {
  readonly job: ComponentDownloadJob;
  readonly temporary: string;
  readonly diagnostic: DesensitizationDiagnostic;
  readonly catalog: ComponentCatalog | undefined;
  readonly latestDependencies: ComponentRelease | undefined;
}

const notConfigured = () => new Error("DESENSITIZATION_RELEASE_NOT_CONFIGURED");

/**
 * Prepares each kind of component on its own, while the installed engine goes on working. Whichever is
 * ready last has both assembled into a new installation.
 */
export class ComponentUpdates {
  /** Only downloads are running. */
  isIndependent = false;
  /**
   * An entry lasts until the same kind is started again. A cancelled job leaves none.
   */
  readonly errors = new Map<ComponentKind, string>();
  /**
   * A promise and not the lock itself, so that a second job can wait for the same acquisition
   * while it is still under way.
   */
  #lock: Promise<InstallLock> | undefined;
  readonly #select = createSerialQueue();
  readonly #context: InstallerContext;
  readonly #check: ComponentCheck;

  constructor(context: InstallerContext, check: ComponentCheck) {
    this.#context = context;
    this.#check = check;
  }

  async update(kind: ComponentKind, checks: UpdateChecks = {}): Promise<InstallationOutcome> {
    const { jobs, run, state } = this.#context;
    // Two kinds may run side by side, but not the same kind twice, nor a job next to a full run or
    // an assembly.
    if (run || jobs.has(kind) || state.assembling) throw new Error("DESENSITIZATION_BUSY");
    // The job has to hold its promise before the work that settles it has begun. Registering it
    // first also means that #run finds itself among the jobs from its first line.
    const started = Promise.withResolvers<InstallationOutcome>();
    const job: ComponentDownloadJob = {
      abort: new AbortController(),
      state: { stage: "checking", percent: 0 },
      isPrepared: false,
      promise: started.promise,
    };
    jobs.set(kind, job);
    this.errors.delete(kind);
    this.isIndependent = true;
    this.#report(job, job.state);
    started.resolve(this.#run(kind, job, checks));
    return job.promise;
  }

  #report(job: ComponentDownloadJob, state: InstallerState): void {
    job.state = state;
    const { operation, assembling } = this.#context.state;
    // During an assembly the shared state belongs to that assembly. The job still keeps its own
    // progress, and the outcome of the last operation is carried over.
    if (!assembling) this.#context.state = { ...state, ...(operation && { operation }) };
  }

  async #run(
    kind: ComponentKind,
    job: ComponentDownloadJob,
    checks: UpdateChecks,
  ): Promise<InstallationOutcome> {
    const context = this.#context;
    const { signal } = job.abort;
    let temporary: string | undefined;
    let diagnostic: DesensitizationDiagnostic | undefined;
    const finish = (operation: InstallationOutcome) => {
      context.state = { ...context.state, operation };
      return operation;
    };
    try {
      // This doesn't throw when the check fails, so its error is read below and thrown from here.
      await this.#check.check();
      await checks.assertAllowed?.();
      signal.throwIfAborted();
      const { error, catalog, latestDependencies } = this.#check;
      if (error !== undefined) throw new Error(error);
      // An earlier last job may still be releasing its lock in this cleanup. Taking the lock
      // before that is done would collide with it.
      await context.cleanup;
      this.#lock ??= context.lockHome();
      await this.#lock;
      signal.throwIfAborted();
      temporary = await context.makeTemporary("i");
      diagnostic = await context.startDiagnostic();
      const preparation = { job, temporary, diagnostic, catalog, latestDependencies };
      const chosen =
        kind === "engine"
          ? { engineId: (await this.#prepareEngine(preparation)).manifest.id }
          : { dependencies: await this.#prepareDependencies(preparation) };
      // Asked again, since permission may have been withdrawn during a long download.
      await checks.assertAllowed?.();
      signal.throwIfAborted();
      const outcome = await this.#choose(chosen, job, checks, diagnostic);
      await diagnostic.finish();
      return finish(outcome);
    } catch (failure) {
      const errorCode = installationErrorCode(failure, signal);
      // Cancelling is an outcome and not an error: it is returned, while other failures are
      // remembered for the status and thrown with their code.
      const isCancelled = errorCode === "DESENSITIZATION_PROCESS_CANCELLED";
      if (!isCancelled) this.errors.set(kind, errorCode);
      await diagnostic?.finish(failure, errorCode, isCancelled);
      if (diagnostic) context.lastDiagnostic = diagnostic;
      if (isCancelled) return finish({ outcome: "cancelled" });
      finish({ outcome: "failed", errorCode });
      throw new Error(errorCode, { cause: failure });
    } finally {
      if (temporary !== undefined)
        await rm(temporary, { recursive: true, force: true }).catch(() => undefined);
      // The job must be gone before #leave counts the rest, or the lock would never be released.
      // The temporary directory goes first, while the lock is still held.
      context.jobs.delete(kind);
      await this.#leave();
    }
  }

  async #prepareEngine({ job, temporary, diagnostic, catalog }: Preparation): Promise<EnginePackage> {
    const { home, options } = this.#context;
    const { signal } = job.abort;
    if (catalog) {
      const totalBytes = catalog.engine.archive.bytes;
      const progress = { stage: "downloading", percent: 0, component: "engine" } as const;
      this.#report(job, progress);
      // Scaled to the download's share: 50 of 200 bytes give a quarter of 85, that is 21.25
      // percent. The cap holds if more bytes arrive than were announced.
      const report = (downloadedBytes: number) =>
        this.#report(job, {
          ...progress,
          percent: Math.min(DOWNLOAD_PERCENT, (downloadedBytes / totalBytes) * DOWNLOAD_PERCENT),
          downloadedBytes,
          totalBytes,
        });
      const task = { signal, diagnostic };
      return downloadCatalogEngine(home, catalog, temporary, task, report, options.policy);
    }
    // Without a catalog the bundled engine serves for a first installation alone. Once there is a
    // receipt, this ends as not configured.
    const bundled = (await readInstallationReceipt(home)) ? undefined : await this.#context.bundled();
    if (!bundled) throw notConfigured();
    return this.#context.keepEnginePackage(bundled);
  }

  async #prepareDependencies({
    job,
    temporary,
    diagnostic,
    catalog,
    latestDependencies: release,
  }: Preparation): Promise<ComponentSelection["dependencies"]> {
    const { home, options } = this.#context;
    if (!release) throw notConfigured();
    await installComponents({
      home,
      release,
      temporary,
      signal: job.abort.signal,
      update: (progress) => this.#report(job, progress),
      // Dependencies alone can't be tried out. The test comes in #assemble, together with the
      // engine.
      selftest: () => Promise.resolve(),
      policy: options.policy,
      diagnostic,
      dependenciesOnly: true,
      // Recorded in the context as well as thrown, so that #leave shows a failed installation and
      // not just a failed download.
      onCurrentInvalid: () => {
        this.#context.integrityFailure = "DESENSITIZATION_NOT_READY";
        throw new Error("DESENSITIZATION_NOT_READY");
      },
    });
    return { release, ...(catalog && { version: catalog.dependencies.version }) };
  }

  /** Records what was prepared, and assembles it unless another kind is still on its way. */
  #choose(
    chosen: ComponentSelection,
    job: ComponentDownloadJob,
    checks: UpdateChecks,
    diagnostic: DesensitizationDiagnostic,
  ): Promise<InstallationOutcome> {
    const { home, options, jobs } = this.#context;
    // Reading, merging and writing the selection has to happen in one piece, or two jobs that
    // finish together could each drop the other's choice. If the engine is ready first, it sees
    // the dependencies still unprepared and returns "downloaded"; the dependencies then find
    // nobody waiting and assemble both.
    return this.#select(async () => {
      job.abort.signal.throwIfAborted();
      // The new choice comes last in the merge, so it replaces an earlier one of its kind and
      // keeps the other kind's.
      const selection = { ...(await readSelection(home, options.policy)), ...chosen };
      await writeSelection(home, selection);
      job.isPrepared = true;
      const isWaiting = [...jobs.values()].some(({ isPrepared }) => !isPrepared);
      return isWaiting ? { outcome: "downloaded" } : this.#assemble(selection, job, checks, diagnostic);
    });
  }

  async #assemble(
    { engineId, dependencies }: ComponentSelection,
    { abort }: ComponentDownloadJob,
    { beforeApply, assertAllowed, canActivate }: UpdateChecks,
    diagnostic: DesensitizationDiagnostic,
  ): Promise<InstallationOutcome> {
    const context = this.#context;
    const { home, options } = context;
    const { signal } = abort;
    const receipt = await readInstallationReceipt(home);
    // A part that wasn't chosen is taken from the present installation, so updating one kind keeps
    // the other.
    const release = dependencies?.release ?? receipt?.release;
    const engine =
      engineId !== undefined
        ? await readBundledEngine(enginePackagePath(home, engineId))
        : receipt?.engine && (await context.installedEngine(receipt.engine));
    // Nothing is lost here. The selection is already written, and a later assembly can pick it up.
    if (!release || !engine || (await canActivate?.()) === false) return { outcome: "downloaded" };

    const temporary = await context.makeTemporary("a");
    // From now on the shared cancellation stops this job's controller, whose signal the
    // installation below listens to.
    context.cancellation = abort;
    context.isCommitting = false;
    context.state = { stage: "assembling", percent: 0, assembling: true };
    try {
      await beforeApply?.();
      // Asked after beforeApply, which may take its time, and once more right before the commit.
      await assertAllowed?.();
      signal.throwIfAborted();
      this.isIndependent = false;
      await installComponents({
        home,
        release,
        temporary,
        signal,
        update: (progress) => {
          context.state = { ...progress, assembling: true };
        },
        selftest: (installation) => context.verify(installation, engine, signal, diagnostic),
        policy: options.policy,
        diagnostic,
        offline: true,
        engine,
        dependenciesVersion: dependencies?.version ?? receipt?.dependenciesVersion,
        // The last chance to stop. A refusal or a cancelled signal throws before isCommitting is
        // set.
        onCommit: async () => {
          await assertAllowed?.();
          signal.throwIfAborted();
          context.isCommitting = true;
        },
      });
      context.integrityFailure = undefined;
      return { outcome: receipt ? "updated" : "installed" };
    } finally {
      await rm(temporary, { recursive: true, force: true }).catch(() => undefined);
      context.isCommitting = false;
      context.cancellation = undefined;
      context.state = { ...context.state, assembling: false };
    }
  }

  /** The last job releases the lock that all share. */
  async #leave(): Promise<void> {
    const context = this.#context;
    const { jobs } = context;
    if (jobs.size > 0) {
      if (context.state.assembling) return;
      // Shows the progress of a job that is still preparing, in place of that of the one that just
      // left.
      const next = [...jobs.values()].find(({ isPrepared }) => !isPrepared);
      const { operation } = context.state;
      context.state = { ...(next?.state ?? stateOf(undefined, undefined)), ...(operation && { operation }) };
      return;
    }
    const lock = this.#lock;
    // Cleared before the release starts, so that a job which begins meanwhile doesn't reuse a lock
    // that is being given up. It waits for the cleanup and then takes a new one.
    this.#lock = undefined;
    context.cleanup = (async () => {
      // A lock that couldn't be acquired comes out as undefined, and a failed release is ignored,
      // so the state below is still set.
      await releaseInstallLock(await lock?.catch(() => undefined)).catch(() => undefined);
      // A new job may have started during the release, and again while the installation is looked
      // up. The state is then that job's and must not be overwritten.
      if (jobs.size > 0) return;
      this.isIndependent = false;
      const installation = await context.current();
      if (jobs.size > 0) return;
      const { integrityFailure: errorCode } = context;
      const { operation } = context.state;
      context.state =
        errorCode === undefined
          ? stateOf(installation, operation)
          : { stage: "failed", percent: 0, errorCode, ...(operation && { operation }) };
    })();
    await context.cleanup;
  }
}
