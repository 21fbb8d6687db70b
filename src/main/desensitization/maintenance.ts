/*
 * Decides when the engine and the rules may change, and refuses conflicting work as busy by means
 * of a few flags. An installation may download while files are processed; only right before its
 * first change does it claim activity.maintenance and stop file work. Meanwhile a monitor watches
 * the workspace's configuration and cancels the installer when permission ends. Rule updates don't
 * go through the installer and run one per scope. Failures of the installer are recorded for the
 * status and, where a reporter is set, sent to the workspace.
 */
import {
  normalizeClientDiagnostic,
  type DesensitizationClientDiagnostic,
} from "@corvane/client-sdk/desensitization/diagnostics.ts";
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
} from "@corvane/client-sdk/desensitization/governance.ts";
import type { ComponentKind, InstallationOutcome } from "@corvane/client-sdk/desensitization/installation.ts";
import type {
  DesensitizationComponent,
  InstallationMode,
} from "@corvane/client-sdk/desensitization/status.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import type { RedactionCore } from "./core.ts";
import type { DiagnosticRecord } from "./installer.ts";
import { DesensitizationPermissionMonitor } from "./permissionMonitor.ts";
import { isUnreadableProfile } from "./profiles.ts";
import { processCancelled, sameScope, scopeText, type DesensitizationScope } from "./scope.ts";
import type { MaintenanceStatus } from "./statusReader.ts";

/**
 * The sending may hold up the installation's own error for this long.
 */
const REPORT_TIMEOUT_MS = 2000;

/** Sends an account of a failed installation to the workspace, and returns its trace id. */
export type InstallationErrorReporter = (
  scope: DesensitizationScope,
  diagnostic: DesensitizationClientDiagnostic,
  errorCode: string,
) => Promise<string | undefined>;

interface RuleUpdate {
  readonly abort: AbortController;
  isDownloading: boolean;
  /**
   * Never rejects, so cancel can wait for it without catching anything.
   */
  done?: Promise<unknown>;
}

interface Dependencies {
  readonly core: RedactionCore;
  readonly cancelPrewarm: () => void;
  readonly dropRetries: () => void;
  readonly forgetChecks: (scope?: DesensitizationScope) => void;
}

const busy = () => new Error("DESENSITIZATION_BUSY");

/**
 * Called without an epoch it compares the current one with itself, so only the switch counts, and
 * the result serves later checks. If that was 4 and the epoch is now 5, the call refuses even
 * though redaction is on.
 */
function requireEnabled({ tenant }: DesensitizationConfiguration, epoch = tenant.epoch): number {
  if (typeof tenant?.enabled !== "boolean") throw new Error("DESENSITIZATION_SERVICE_UNAVAILABLE");
  // Another epoch: it was switched off and on again.
  if (!tenant.enabled || tenant.epoch !== epoch) throw new Error("DESENSITIZATION_TENANT_DISABLED");
  return tenant.epoch;
}

/**
 * Installs, updates and removes the engine. None of it happens while files are processed, and an installation
 * stops as soon as the workspace switches redaction off.
 */
export class Maintenance implements MaintenanceStatus {
  readonly #core: RedactionCore;
  readonly #dependencies: Dependencies;
  readonly #monitor = new DesensitizationPermissionMonitor<DesensitizationConfiguration>();
  /**
   * A whole installation excludes component updates, while updates of different components may run
   * side by side.
   */
  #isInstalling = false;
  readonly #components = new Set<ComponentKind>();
  #isConfiguring = false;
  readonly #ruleUpdates = new Map<string, RuleUpdate>();
  /**
   * An error stays until the next update of the same scope starts.
   */
  readonly #ruleErrors = new Map<string, string>();
  #failure:
    | { readonly record: DiagnosticRecord; readonly scope: DesensitizationScope | undefined }
    | undefined;
  #report: InstallationErrorReporter | undefined;

  constructor(dependencies: Dependencies) {
    this.#core = dependencies.core;
    this.#dependencies = dependencies;
  }

  setErrorReporter(report: InstallationErrorReporter): void {
    this.#report = report;
  }

  get #hasFileWork(): boolean {
    return this.#core.activity.preparing > 0 || this.#core.jobs.hasActiveJobs();
  }

  /** Holds off everything that would change the policy under an operation that switches redaction on. */
  async configuring<Result>(operation: () => Promise<Result>): Promise<Result> {
    // Downloads don't hinder this; instead, beforeApply refuses while #isConfiguring is set.
    if (this.#isConfiguring || this.#core.activity.maintenance) throw busy();
    this.#isConfiguring = true;
    try {
      return await operation();
    } finally {
      this.#isConfiguring = false;
      this.#core.statusChanged();
    }
  }

  async #exclusively<Result>(operation: () => Promise<Result>): Promise<Result> {
    const { activity, statusChanged } = this.#core;
    const isBusy =
      activity.maintenance ||
      this.#isInstalling ||
      this.#components.size > 0 ||
      this.#ruleUpdates.size > 0 ||
      this.#hasFileWork;
    // No await lies between this test and the flag, so two calls can't both get through.
    if (isBusy) throw busy();
    activity.maintenance = true;
    try {
      return await operation();
    } finally {
      activity.maintenance = false;
      statusChanged();
    }
  }

  /** Before anything of the engine changes. */
  async #stopFileWork(): Promise<void> {
    const { jobs, cache, engine } = this.#core;
    // Work that could still call the engine is called off first. Then the engine is closed, and
    // its closing awaited, before the caller touches its files.
    this.#dependencies.cancelPrewarm();
    jobs.close();
    this.#dependencies.dropRetries();
    cache.clear();
    await engine.close();
  }

  async #activationSettled(): Promise<void> {
    // Start-up holds activity.maintenance, so it has to be over first. Whether it failed doesn't
    // matter here, since an installation may be the way out of that failure.
    await this.#core.activity.activation?.catch(() => undefined);
  }

  /** Only switches off; redaction is switched on for one conversation or task at a time. */
  async configure(workspaceId: string, preference: DesensitizationPreference): Promise<void> {
    const { scopes, cache, engine } = this.#core;
    if (preference.enabled) throw new Error("DESENSITIZATION_CONTEXT_REQUIRED");
    await this.#activationSettled();
    await this.configuring(async () => {
      const scope = await scopes.resolve(workspaceId);
      await scopes.request(scope, (client, id, bearer, options) =>
        client.updateDesensitizationPreferenceV1(id, preference, bearer, options),
      );
      // Reached only if the service took the change, so a failed request leaves the local state as
      // it was.
      this.#dependencies.cancelPrewarm();
      cache.clear();
      this.#dependencies.dropRetries();
      // File work that is still going on keeps its engine.
      if (!this.#hasFileWork) await engine.close();
    });
  }

  install(workspaceId: string, mode: InstallationMode = "update"): Promise<InstallationOutcome> {
    return this.#perform(workspaceId, mode);
  }

  async #perform(
    workspaceId: string,
    mode: InstallationMode,
    component?: ComponentKind,
  ): Promise<InstallationOutcome> {
    const { activity, scopes, policies, installer, profiles, rules, statusChanged } = this.#core;
    await this.#activationSettled();
    const isTaken = component ? this.#components.has(component) : this.#components.size > 0;
    if (this.#isInstalling || activity.maintenance || this.#isConfiguring || isTaken) throw busy();
    // Set right after the test with no await between, so a second call finds it taken.
    if (component) this.#components.add(component);
    else this.#isInstalling = true;

    let stopped: { readonly failure: unknown } | undefined;
    let isFinished = false;
    // Tells whether this call set activity.maintenance. Only then may it clear the flag, which
    // could otherwise belong to another operation.
    let hasEntered = false;
    let cancellation: Promise<void> | undefined;
    let stopMonitor: (() => Promise<void>) | undefined;
    try {
      const scope = await scopes.resolve(workspaceId);
      const epoch = requireEnabled(await policies.configuration(scope));
      if (mode === "repair") await this.#repairProfile(scope);

      const assertAllowed = async () => {
        // The monitor's refusal comes first and saves the requests below.
        if (stopped) throw stopped.failure;
        await scopes.verify(scope);
        requireEnabled(await policies.configuration(scope), epoch);
      };
      const beforeApply = async () => {
        await assertAllowed();
        // A component downloads beside running batches and waits for them here. A whole
        // installation doesn't wait and fails as busy.
        if (component) await installer.waitForTasks(() => this.#hasFileWork);
        // The wait may have been long, so permission is checked again.
        await assertAllowed();
        // This test follows the last await and the flag is set at once, so nothing can start in
        // between.
        if (this.#hasFileWork || activity.maintenance || this.#isConfiguring) throw busy();
        activity.maintenance = true;
        hasEntered = true;
        await this.#stopFileWork();
      };
      const stop = (failure: unknown) => {
        // Only the first refusal counts, and none after the installer has finished.
        if (isFinished || stopped) return;
        stopped = { failure };
        void stopMonitor?.();
        cancellation = installer.cancel(component).catch(() => undefined);
      };
      stopMonitor = this.#monitor.subscribe(
        JSON.stringify([scope.key, scope.locale]),
        async (signal) => {
          await scopes.verify(scope);
          return policies.configuration(scope, signal);
        },
        (configuration, failure) => {
          try {
            // A check that brought no configuration counts as a refusal too, so the installation
            // stops when permission can't be confirmed.
            if (!configuration) throw failure;
            requireEnabled(configuration, epoch);
          } catch (refusal) {
            stop(refusal);
          }
        },
      );
      try {
        const checks = { assertAllowed, beforeApply };
        // Never gives false: lost permission rejects, which carries the reason along.
        const isAllowed = () => assertAllowed().then(() => true);
        const result = component
          ? installer.updateComponent(component, { ...checks, canActivate: isAllowed })
          : installer.install(mode, checks);
        // Announced before the wait, so that the status can show the installation while it runs.
        statusChanged();
        const outcome = await result;
        // From here on new refusals are ignored, but one that came earlier still wins over a
        // successful outcome.
        isFinished = true;
        await stopMonitor();
        await cancellation;
        // Assigned by the monitor meanwhile.
        const refusal = stopped as { readonly failure: unknown } | undefined;
        if (refusal) throw refusal.failure;
        // Replaces a start-up that failed, which would otherwise go on blocking files.
        if (!["unchanged", "cancelled"].includes(outcome.outcome)) activity.activation = Promise.resolve();
        if (outcome.outcome === "cancelled") return outcome;
        // So that redaction can be switched on at once; if it fails, the status says so.
        const profile = await profiles.read(scope).catch(() => undefined);
        // Calls the rules directly, because this class's own synchronize refuses while
        // #isInstalling or activity.maintenance is set.
        if (!profile?.snapshot) await rules.synchronizeScope(scope).catch(() => undefined);
        return outcome;
      } catch (failure) {
        // When the monitor has stopped the installer, the installer's own failure would hide the
        // reason.
        const cause = (stopped as { readonly failure: unknown } | undefined)?.failure ?? failure;
        await this.#recordFailure(scope);
        throw cause;
      }
    } finally {
      // Also reached when the scope or the permission check failed, before there was a monitor.
      // After a success the monitor is stopped a second time.
      isFinished = true;
      await stopMonitor?.();
      if (hasEntered) activity.maintenance = false;
      if (component) this.#components.delete(component);
      else this.#isInstalling = false;
      statusChanged();
    }
  }

  /** A damaged profile blocks every redaction, and a synchronization rebuilds it. */
  async #repairProfile(scope: DesensitizationScope): Promise<void> {
    const { profiles, rules } = this.#core;
    try {
      await profiles.read(scope);
    } catch (failure) {
      // Only an unreadable profile is rebuilt; another failure ends the repair before anything is
      // installed.
      if (!isUnreadableProfile(failure)) throw failure;
      await rules.synchronizeScope(scope);
    }
  }

  async updateComponent(
    workspaceId: string,
    component: DesensitizationComponent,
  ): Promise<InstallationOutcome> {
    if (component !== "rules") return this.#perform(workspaceId, "update", component);
    const { scopes, profiles, statusChanged } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    const key = scopeText(scope);
    if (this.#ruleUpdates.has(key)) throw busy();
    const update: RuleUpdate = { abort: new AbortController(), isDownloading: true };
    // Registered before the work starts, so that cancel can find it and a second update is
    // refused.
    this.#ruleUpdates.set(key, update);
    this.#ruleErrors.delete(key);
    statusChanged();
    const run = async (): Promise<InstallationOutcome> => {
      try {
        // An unreadable profile counts as none, so rebuilding it is reported as installed and not
        // as updated.
        const before = await profiles.read(scope).catch((failure: unknown) => {
          if (!isUnreadableProfile(failure)) throw failure;
        });
        await this.synchronize(workspaceId, update.abort.signal);
        update.isDownloading = false;
        this.#dependencies.forgetChecks(scope);
        statusChanged();
        // A cancellation that comes too late to stop the work still gives the outcome cancelled,
        // through the catch below.
        if (update.abort.signal.aborted) throw processCancelled();
        return { outcome: before?.snapshot ? "updated" : "installed" };
      } catch (failure) {
        if (update.abort.signal.aborted) return { outcome: "cancelled" };
        // The status shows this one code whatever went wrong, while the caller gets the real
        // failure.
        this.#ruleErrors.set(key, "DESENSITIZATION_SYNC_INVALID");
        throw failure;
      } finally {
        this.#ruleUpdates.delete(key);
        statusChanged();
      }
    };
    const done = run();
    update.done = done.catch(() => undefined);
    return done;
  }

  async synchronize(workspaceId: string, signal?: AbortSignal): Promise<void> {
    if (this.#hasFileWork || this.#core.activity.maintenance || this.#isInstalling) throw busy();
    const scope = await this.#core.scopes.resolve(workspaceId);
    await this.#core.rules.synchronize(scope, signal);
  }

  async cancel(workspaceId: string, component?: DesensitizationComponent): Promise<void> {
    const { scopes, installer, statusChanged } = this.#core;
    const update = this.#ruleUpdates.get(scopeText(await scopes.resolve(workspaceId)));
    if (component === undefined || component === "rules") update?.abort.abort(processCancelled());
    const ended = component === "rules" ? update?.done : installer.cancel(component);
    statusChanged();
    try {
      await ended;
    } finally {
      statusChanged();
    }
  }

  async clearDownloads(workspaceId: string) {
    // Called only so that a workspace which can't be resolved fails first; the scope itself isn't
    // used.
    await this.#core.scopes.resolve(workspaceId);
    return this.#exclusively(() => this.#core.installer.clearDownloads());
  }

  async uninstall(workspaceId: string, clearDownloads = false): Promise<void> {
    const { scopes, installer, profiles, rules, jobs, activity } = this.#core;
    await this.#activationSettled();
    const scope = await scopes.resolve(workspaceId);
    // Tested here because #exclusively doesn't look at this flag.
    if (this.#isConfiguring) throw busy();
    await this.#exclusively(async () => {
      await this.#stopFileWork();
      // A synchronization that wasn't started through updateComponent is neither a job nor a rule
      // update, so #exclusively can't see it.
      if (rules.isRunning) throw busy();
      await installer.uninstall(clearDownloads);
      await profiles.forgetRules(scope);
      this.#dependencies.forgetChecks();
      jobs.clearFinished();
      // Nothing is left to restore, so a later activate returns at once.
      activity.activation = Promise.resolve();
    });
  }

  /** At start-up: restores what was active before. Files wait for it, and fail while it has failed. */
  activate(): Promise<void> {
    const { activity, installer, scopes } = this.#core;
    // The promise stays even after a failure, so later callers get the same result until an
    // installation or removal replaces it.
    if (activity.activation) return activity.activation;
    // This refusal isn't stored, so a later call may try again.
    if (activity.preparing > 0 || activity.maintenance) return Promise.reject(busy());
    activity.maintenance = true;
    // Resolved alongside the restoring. Without a scope a failure is recorded but not sent.
    const scope = scopes.resolve().catch(() => undefined);
    const run = async () => {
      try {
        await installer.activateBundled();
      } catch (failure) {
        await this.#recordFailure(await scope);
        throw failure;
      } finally {
        activity.maintenance = false;
      }
    };
    activity.activation = run();
    // Keeps Node from treating a failure as unhandled when nobody waits; callers still get it from
    // the returned promise.
    activity.activation.catch(() => undefined);
    return activity.activation;
  }

  async #recordFailure(scope: DesensitizationScope | undefined): Promise<void> {
    const { installer, scopes } = this.#core;
    const record = installer.lastDiagnostic;
    if (!record) return;
    this.#failure = { record, scope };
    const { operation, errorCode } = installer.state;
    const code = operation?.errorCode ?? errorCode ?? "DESENSITIZATION_INSTALL_FAILED";
    const report = this.#report;
    if (!scope || !report || code === "DESENSITIZATION_PROCESS_CANCELLED") return;
    try {
      await scopes.verify(scope);
      const diagnostic = normalizeClientDiagnostic(record.summary);
      await record.reporting("sending");
      const sent = report(scope, diagnostic, code);
      // After a timeout the record says failed, though the sending itself isn't stopped.
      const traceId = await withTimeout(sent, REPORT_TIMEOUT_MS, "CLIENT_DIAGNOSTIC_REPORT_TIMEOUT");
      await record.reporting("reported", traceId);
    } catch {
      // Nothing is thrown on, so the caller's original failure stays the one that is seen.
      await record.reporting("failed");
    }
  }

  diagnosticOf = (scope: DesensitizationScope) => {
    const { state, lastDiagnostic } = this.#core.installer;
    const { record, scope: failedIn } = this.#failure ?? {};
    const outcome = state.operation?.outcome;
    const hasFailed = outcome === "failed" || (state.stage === "failed" && outcome !== "cancelled");
    // Compared by identity: once the installer holds a newer diagnostic, the recorded one is no
    // longer shown.
    const isShown = record !== undefined && record === lastDiagnostic && hasFailed;
    // A failure recorded without a scope is shown to whichever scope asks.
    return isShown && (!failedIn || sameScope(failedIn, scope)) ? record.status : undefined;
  };

  ruleUpdateOf = (scope: DesensitizationScope) => ({
    isDownloading: this.#ruleUpdates.get(scopeText(scope))?.isDownloading ?? false,
    errorCode: this.#ruleErrors.get(scopeText(scope)),
  });
}
