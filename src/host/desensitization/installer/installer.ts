/*
 * Guards one home directory through installing, updating, checking for damage, taking over a
 * legacy home, clearing and removal. The class keeps almost nothing itself: runs, jobs, state and
 * cancellation live in one InstallerContext that it hands to the component check, the updates and
 * each InstallationRun, so each sees what the others have begun. The deletions here happen under
 * the home's lock, and the legacy home's lock is taken after it and given back before it.
 * activateBundled brings the home into order in a fixed sequence, and the other methods work on
 * what it left.
 */
import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import type {
  ComponentKind,
  ComponentStatus,
  InstallationOutcome,
  InstallerState,
} from "@corvane/client-sdk/desensitization/installation.ts";
import type {
  ComponentInstallation,
  DesensitizationInstallerPort,
  InstallationChecks,
} from "../../../main/desensitization/installer.ts";
import { sleep } from "../../../shared/async/sleep.ts";
import { ComponentCheck } from "./componentCheck.ts";
import { readComponentStatus } from "./componentStatus.ts";
import { ComponentUpdates, type UpdateChecks } from "./componentUpdates.ts";
import { InstallerContext, type InstallerOptions } from "./context.ts";
import { isDamaged } from "./damage.ts";
import { setDamagedRecordsAside } from "./damagedRecords.ts";
import type { DesensitizationDiagnostic } from "./diagnostic.ts";
import { withoutOrigin } from "./downloadPolicy.ts";
import { InstallationRun, type InstallationMode } from "./installationRun.ts";
import { releaseInstallLock } from "./installLock.ts";
import { preserveLegacyRollback } from "./legacyRollback.ts";
import { componentInstallation, writeReceipt } from "./receipts.ts";
import { ReleaseManifests } from "./releaseManifest.ts";
import { isRealDirectory, statusIfPresent } from "./storage.ts";

/**
 * Pause between two looks at isBusy in waitForTasks, so the end of the tasks or a cancellation is
 * noticed up to about this much late.
 */
const TASK_POLL_MS = 200;
/** What an operation leaves in the home when the program is killed. */
const LEFTOVER = /^\.[ia]-|\.tmp$/;

/** Keeps the redaction engine on this computer usable. One instance exists while the application runs. */
export class DesensitizationInstaller implements DesensitizationInstallerPort {
  readonly home: string;
  readonly stateHome: string;
  readonly #context: InstallerContext;
  readonly #manifests: ReleaseManifests;
  readonly #check: ComponentCheck;
  readonly #updates: ComponentUpdates;

  constructor(options: InstallerOptions) {
    const context = new InstallerContext(options);
    this.#context = context;
    this.home = context.home;
    this.stateHome = context.stateHome;
    // The function puts the question off until the manifests ask it, instead of fixing the answer
    // at construction.
    this.#manifests = new ReleaseManifests(options.policy, () => context.hasBundledDirectory());
    this.#check = new ComponentCheck(context, this.#manifests);
    this.#updates = new ComponentUpdates(context, this.#check);
  }

  get state(): InstallerState {
    return this.#context.state;
  }

  get lastDiagnostic(): DesensitizationDiagnostic | undefined {
    return this.#context.lastDiagnostic;
  }

  get isInstalling(): boolean {
    return this.#context.isInstalling;
  }

  get permitsExistingBatch(): boolean {
    return this.#updates.isIndependent;
  }

  get componentCheckRetryDue(): boolean {
    return this.#check.isRetryDue;
  }

  current(): Promise<ComponentInstallation | undefined> {
    return this.#context.current();
  }

  /**
   * With force, and only while nothing is being installed, damaged records are set aside and the
   * files examined by content before the check. The result of findDamage isn't needed here,
   * because it notes a finding in the context.
   */
  async checkComponents(force = false): Promise<void> {
    if (force && !this.isInstalling) {
      await setDamagedRecordsAside(this.#context);
      await this.findDamage();
    }
    return this.#check.check(force);
  }

  /**
   * Repairs once and reads again: when the first read fails and damaged records could be set
   * aside, a forced check follows and then a second read. If that one fails too, its failure
   * reaches the caller.
   */
  async componentStatus(): Promise<ComponentStatus> {
    const read = () => readComponentStatus(this.#context, this.#check, this.#updates.errors);
    try {
      return await read();
    } catch (failure) {
      // isInstalling comes first, so that records are left alone while a run may be writing them.
      if (this.isInstalling || !(await setDamagedRecordsAside(this.#context))) throw failure;
      // The last one may have failed because of them.
      await this.#check.check(true);
      return read();
    }
  }

  updateComponent(component: ComponentKind, checks?: UpdateChecks): Promise<InstallationOutcome> {
    return this.#updates.update(component, checks);
  }

  /** A caller who comes during a run joins it. */
  install(mode: InstallationMode = "update", checks: InstallationChecks = {}): Promise<InstallationOutcome> {
    const context = this.#context;
    // The joining caller's mode and checks have no effect; it gets the outcome of the run that was
    // begun first.
    if (context.run) return context.run;
    // The method isn't async, so the refusal is returned as a rejected promise and callers meet
    // failures in one form only.
    if (context.jobs.size > 0) return Promise.reject(new Error("DESENSITIZATION_BUSY"));
    const run = new InstallationRun(context, this.#manifests, mode, checks);
    // No await lies between the test of context.run and this assignment, so two calls can't both
    // start a run. The callback of finally runs in a later microtask and can't clear the field
    // before it is set. It clears it after failure too, or the next caller would join a run that
    // has ended.
    context.run = run.start().finally(() => {
      context.run = undefined;
    });
    return context.run;
  }

  /**
   * The order matters: #migrate does nothing while the home has a current.json, so damaged records
   * are set aside before it, and damage is looked for only after it, in whatever is then
   * installed. A failed migration rejects the whole call and skips the steps behind it.
   */
  async activateBundled(): Promise<void> {
    await this.#removeLeftovers();
    if (await isRealDirectory(this.home)) await setDamagedRecordsAside(this.#context);
    await this.#migrate();
    await this.findDamage(false);
    await this.current();
  }

  /**
   * True only when damage was found and no installation was going on before or after the
   * examination. A search that finds nothing leaves an earlier integrityFailure as it was.
   */
  async findDamage(byContent = true): Promise<boolean> {
    const context = this.#context;
    // What can't be examined is left to the engine itself.
    const isFound = !this.isInstalling && (await isDamaged(context, byContent).catch(() => false));
    // Asked a second time because isDamaged takes a while: an installation that began meanwhile
    // changes the files, and its half-done state must not count as damage.
    if (!isFound || this.isInstalling) return false;
    context.integrityFailure = "DESENSITIZATION_NOT_READY";
    return true;
  }

  async #removeLeftovers(): Promise<void> {
    if (!(await isRealDirectory(this.home))) return;
    // Under the lock, because the temporary entries of a running installation match the same
    // pattern.
    const lock = await this.#context.lockHome().catch(() => undefined);
    // Somebody else is installing.
    if (!lock) return;
    try {
      // Only entries directly in the home are looked at. For example .i-7f and current.json.tmp
      // match, while current.json and components don't.
      const names = (await readdir(this.home)).filter((name) => LEFTOVER.test(name));
      for (const name of names) {
        // A helper that outlived its program may still be writing there.
        await rm(path.join(this.home, name), { recursive: true, force: true, maxRetries: 5 });
      }
    } catch {
      // They are in nobody's way.
    } finally {
      await releaseInstallLock(lock);
    }
  }

  /** Takes over the installation that an earlier version made elsewhere. */
  async #migrate(): Promise<void> {
    const context = this.#context;
    const { home, options } = context;
    const { legacyHome } = options;
    // An installation recorded in the home itself has precedence, so the legacy one is taken over
    // only as long as there is none.
    if (legacyHome === undefined || (await statusIfPresent(path.join(home, "current.json")))) return;
    if (!(await statusIfPresent(path.join(legacyHome, "current.json")))) return;
    const lock = await context.lockHome();
    try {
      const legacyLock = await context.lockLegacy();
      const temporary = await context.makeTemporary("i");
      try {
        const policy = withoutOrigin(options.policy);
        const receipt = await preserveLegacyRollback({ home, legacyHome, temporary, policy });
        // No receipt means that the legacy combination can't be had whole without a download. That
        // is reported as an error, since the legacy record shows that there was an installation.
        if (!receipt) throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
        // The self-test comes before the receipt is written, so a combination that doesn't run
        // stays unrecorded although its files are already in the home.
        await context.selftest(componentInstallation(home, receipt.release, receipt.engine));
        await writeReceipt(home, receipt);
      } finally {
        await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
        await releaseInstallLock(legacyLock);
      }
    } finally {
      await releaseInstallLock(lock);
    }
  }

  /** Once a new installation is being committed, only waits for it. */
  async cancel(component?: ComponentKind): Promise<void> {
    const context = this.#context;
    const { jobs, run, cancellation, isCommitting } = context;
    // With a component given, only the job of that kind remains. Without one, each kind is
    // compared with itself and all jobs remain.
    const concerned = [...jobs].flatMap(([kind, job]) => ((component ?? kind) === kind ? [job] : []));
    if (!isCommitting) {
      for (const job of concerned) {
        // Set before the abort, whose listeners run synchronously and so already see the new
        // stage.
        job.state = { ...job.state, stage: "cancelling" };
        job.abort.abort();
      }
      if (component === undefined) {
        if (run || context.state.assembling) context.state = { ...context.state, stage: "cancelling" };
        cancellation?.abort();
      }
    }
    // Aborted work usually rejects, which is no failure of the cancellation. Waiting for its end
    // lets uninstall start deleting without a job still writing.
    await Promise.allSettled([
      ...concerned.map(({ promise }) => promise),
      ...(component === undefined && run ? [run] : []),
    ]);
  }

  async waitForTasks(isBusy: () => boolean): Promise<void> {
    const context = this.#context;
    const throwIfCancelled = () => {
      if (context.cancellation?.signal.aborted) throw new Error("DESENSITIZATION_PROCESS_CANCELLED");
    };
    while (isBusy()) {
      throwIfCancelled();
      // Spreading the state keeps its other fields; percent stands at 85 for as long as the tasks
      // last.
      context.state = { ...context.state, stage: "verifying", percent: 85, waitingForTasks: true };
      await sleep(TASK_POLL_MS);
    }
    // Catches a cancellation that came during the last pause, or before a call that found nothing
    // busy.
    throwIfCancelled();
  }

  /**
   * The outcome is "empty" when neither home has anything in its downloads; empty directories are
   * removed all the same.
   */
  async clearDownloads(): Promise<{ readonly outcome: "cleared" | "empty" }> {
    if (this.isInstalling) throw new Error("DESENSITIZATION_BUSY");
    return this.#inLockedHomes(async (homes) => {
      let outcome: "cleared" | "empty" = "empty";
      for (const home of homes) {
        const directory = path.join(home, "downloads");
        const status = await statusIfPresent(directory);
        if (!status) continue;
        // The test for a directory comes first, because readdir would fail on a plain file of that
        // name, which counts as content. One home with content is enough: an empty directory here
        // and two files in the legacy home give "cleared".
        if (!status.isDirectory() || (await readdir(directory)).length > 0) outcome = "cleared";
        await rm(directory, { recursive: true, force: true, maxRetries: 5 });
      }
      return { outcome };
    });
  }

  async uninstall(clearDownloads = false): Promise<void> {
    // This waits even for a run that is being committed, so its files are in place before the
    // deletion and go with the rest.
    await this.cancel();
    const names = [
      // Without it, nothing else counts as installed.
      "current.json",
      "selected-components.json",
      "previous.json",
      "components",
      "c",
      "releases",
      "inventories",
      "engine-packages",
      "t",
      ...(clearDownloads ? ["downloads"] : []),
    ];
    await this.#inLockedHomes(async (homes) => {
      // One removal after the other: side by side, current.json might not be the first to go.
      for (const home of homes) {
        for (const name of names)
          await rm(path.join(home, name), { recursive: true, force: true, maxRetries: 5 });
      }
      this.#context.state = { stage: "missing", percent: 0 };
    });
  }

  /**
   * The action gets the legacy home only when a lock on it was obtained, and otherwise the home
   * alone.
   */
  async #inLockedHomes<Result>(action: (homes: readonly string[]) => Promise<Result>): Promise<Result> {
    const { home, options } = this.#context;
    const lock = await this.#context.lockHome();
    try {
      const legacyLock = await this.#context.lockLegacy();
      try {
        const { legacyHome } = options;
        // Without this await the finally blocks would release the locks while the action is still
        // at work.
        return await action(legacyLock && legacyHome !== undefined ? [home, legacyHome] : [home]);
      } finally {
        await releaseInstallLock(legacyLock);
      }
    } finally {
      await releaseInstallLock(lock);
    }
  }
}
