/*
 * Combines the control plane's last answers, the local profile and the installer's state into one
 * status. A full read fetches preference and configuration, stores them for the scope and then
 * builds the status from local data, so the local read fails until a full one has succeeded. That
 * read also starts a check of components and rules when one is due, without waiting for it; the
 * outcome is kept per scope and announced through the core's `statusChanged`. Closing empties all
 * of this state, since it belongs to the scope being left.
 */
import type {
  DesensitizationConfiguration,
  DesensitizationPreference,
} from "@corvane/client-sdk/desensitization/governance.ts";
import type { DiagnosticStatus } from "@corvane/client-sdk/desensitization/installation.ts";
import { DesensitizationReadPool } from "@corvane/client-sdk/desensitization/readPool.ts";
import type { DesensitizationStatus, RulesStatus } from "@corvane/client-sdk/desensitization/status.ts";
import { isCount, present } from "@corvane/client-sdk/validation/values.ts";
import type { RedactionCore } from "./core.ts";
import type { ComponentInstallation } from "./installer.ts";
import type { DesensitizationProfile } from "./profiles.ts";
import { isExpired, ruleVersion, sameRuleVersions } from "./ruleSynchronization.ts";
import { scopeText, type DesensitizationScope } from "./scope.ts";

/**
 * Five minutes, or 300,000 ms, counted from the end of the last check.
 */
const CHECK_INTERVAL_MS = 5 * 60_000;
/**
 * Bounds the memory for claims. A claim that was pushed out can be made again.
 */
const MAX_NOTICES = 256;

/**
 * Both halves are stored together after both were fetched, so a status never mixes an old
 * preference with a new configuration.
 */
interface RemoteStatus {
  readonly preference: DesensitizationPreference;
  readonly configuration: DesensitizationConfiguration;
}

/**
 * Changed in place while the check runs. `running` is set for just that time, and `at` moves from
 * the start to the end of the check.
 */
interface ComponentCheck {
  at: number;
  rules: RulesStatus;
  running?: Promise<void> | undefined;
}

/** What the maintenance knows of its own work. */
export interface MaintenanceStatus {
  readonly diagnosticOf: (scope: DesensitizationScope) => DiagnosticStatus | undefined;
  readonly ruleUpdateOf: (scope: DesensitizationScope) => {
    readonly isDownloading: boolean;
    readonly errorCode?: string | undefined;
  };
}

interface StatusHooks extends MaintenanceStatus {
  readonly onRead: (
    scope: DesensitizationScope,
    preference: DesensitizationPreference,
    installation: ComponentInstallation | undefined,
  ) => void;
}

/** The one status that the settings pages show, and the check that decides how current the rules are. */
export class StatusReader {
  /**
   * Public because the service runs its governance reads through the same pool and cancels both
   * kinds there.
   */
  readonly reads = new DesensitizationReadPool();
  readonly #core: RedactionCore;
  readonly #hooks: StatusHooks;
  readonly #remote = new Map<string, RemoteStatus>();
  /**
   * Keyed by `scopeText`, whereas the remote answers use `scope.key`; a lookup has to use the form
   * that belongs to its map.
   */
  readonly #checks = new Map<string, ComponentCheck>();
  readonly #notices = new Set<string>();

  constructor(core: RedactionCore, hooks: StatusHooks) {
    this.#core = core;
    this.#hooks = hooks;
  }

  async status(workspaceId: string, requestId?: string): Promise<DesensitizationStatus> {
    const { scopes, policies, installer } = this.#core;
    const readId = requestId && `${workspaceId}:${requestId}`;
    return this.reads.request(readId || undefined, async (signal) => {
      // The id goes along so that, if resolving drops the previous scope, this very read can be
      // spared.
      const scope = await scopes.resolve(workspaceId, readId);
      signal.throwIfAborted();
      const read = async (shared: AbortSignal) => {
        const preference = await policies.preference(scope, shared);
        const configuration = await policies.configuration(scope, shared);
        // Both answers may have taken a while. A scope that is no longer served must fail here, or
        // its data would be put back into a map that was just cleared. Nothing is awaited between
        // the abort test and the store.
        await scopes.verify(scope);
        shared.throwIfAborted();
        this.#remote.set(scope.key, { preference, configuration });
        return configuration;
      };
      // The prefix keeps this key apart from the governance reads in the same pool, whose keys are
      // JSON arrays and start with a bracket.
      const { tenant } = await this.reads.run(`status:${scope.key}`, read, signal);
      const check = this.#checks.get(scopeText(scope));
      // A check that ended six minutes ago is due, one that ended two minutes ago is not, unless
      // the installer wants a retry. A running check is never due.
      const isDue =
        !check ||
        (!check.running && (Date.now() - check.at > CHECK_INTERVAL_MS || installer.componentCheckRetryDue));
      // Not awaited, so the first status may say `checking`; the listeners are told when the
      // result is in.
      if (tenant.enabled && isDue) this.checkComponents(workspaceId, false).catch(() => undefined);
      return this.localStatus(workspaceId);
    });
  }

  async localStatus(workspaceId: string): Promise<DesensitizationStatus> {
    const { scopes, profiles, installer, activity, jobs } = this.#core;
    const scope = await scopes.resolve(workspaceId);
    const remote = this.#remote.get(scope.key);
    if (!remote) throw new Error("DESENSITIZATION_SERVICE_UNAVAILABLE");
    // A profile that can't be read becomes undefined, which `#rulesError` reports as a storage
    // problem. The rest of the status is still shown.
    const profile = await profiles.read(scope).catch(() => undefined);
    const installation = await installer.current();
    // In the service this schedules the engine's prewarm, so reading the status has an effect
    // beyond its answer.
    this.#hooks.onRead(scope, remote.preference, installation);
    const components = await installer.componentStatus().catch(() => undefined);
    // With 2 personal, 10 platform and 5 tenant rules the status shows 2 local and 17 active ones.
    const { counts } = remote.configuration;
    // The installer's own version is taken out so that the one shown comes from the current
    // installation. `stage` is set after the spread below for a similar reason: `ready` without an
    // installation has to read `missing`.
    const { engineVersion: _, ...state } = installer.state;
    return present({
      ...remote,
      components: components && { ...components, rules: this.#rulesStatus(scope, profile) },
      maintenanceBlocked: activity.preparing > 0 || jobs.hasActiveJobs(),
      ...state,
      stage: state.stage === "ready" && !installation ? "missing" : state.stage,
      rulesErrorCode: this.#rulesError(scope, profile),
      diagnostic: this.#hooks.diagnosticOf(scope),
      engineVersion: installation?.version,
      localRuleCount: counts.personal,
      activeRuleCount: counts.personal + counts.platform + counts.tenant,
      platformVersion: profile?.snapshot?.platformVersion,
      tenantVersion: profile?.snapshot?.tenantVersion,
    }) as DesensitizationStatus;
  }

  /**
   * Missing, expired or failed rules count as an error once the engine is ready; before that the
   * installer's stage says enough. An unreadable profile is reported at any stage.
   */
  #rulesError(scope: DesensitizationScope, profile: DesensitizationProfile | undefined): string | undefined {
    const { installer, rules } = this.#core;
    if (!profile) return "DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE";
    const { snapshot } = profile;
    const isUsable = snapshot && !isExpired(snapshot) && !rules.hasFailed(scope);
    return installer.state.stage === "ready" && !isUsable ? "DESENSITIZATION_RULES_UNAVAILABLE" : undefined;
  }

  /**
   * Corrects the last check by what has happened since. A running download comes first, then a
   * failed update, then a snapshot that arrived after the check, and expiry last.
   */
  #rulesStatus(scope: DesensitizationScope, profile: DesensitizationProfile | undefined): RulesStatus {
    const snapshot = profile?.snapshot;
    const checked = this.#checks.get(scopeText(scope))?.rules ?? { state: "checking" };
    const status = { ...checked, ...(snapshot && { currentVersion: ruleVersion(snapshot) }) };
    const { isDownloading, errorCode } = this.#hooks.ruleUpdateOf(scope);
    if (isDownloading) return { ...status, activity: { stage: "downloading", percent: 0 } };
    if (errorCode !== undefined) {
      return { ...status, state: "failed", errorCode, activity: { stage: "failed", percent: 0 } };
    }
    if (snapshot && status.state === "missing") {
      // Fetched since the last check.
      const isLatest = status.currentVersion === status.latestVersion;
      return { ...status, state: isLatest ? "current" : "update" };
    }
    // An expired snapshot for which an update is known stays `update`.
    return snapshot && isExpired(snapshot) && status.state !== "update"
      ? { ...status, state: "expired" }
      : status;
  }

  /** Also renews the rules' lease. Its outcome shows in the status. */
  async checkComponents(workspaceId: string, force = true): Promise<void> {
    const scope = await this.#core.scopes.resolve(workspaceId);
    const key = scopeText(scope);
    // A second caller joins the running check, even if it asked for `force` and the running one
    // didn't. Nothing is awaited from here to the assignment of `running`, so two checks can't
    // start side by side.
    const running = this.#checks.get(key)?.running;
    if (running) return running;
    const check: ComponentCheck = { at: Date.now(), rules: { state: "checking" } };
    this.#checks.set(key, check);
    // A failed rules check ends as the state `failed` instead of a rejection. The fields are final
    // before the listeners are told, as they may read the status at once.
    const run = async () => {
      try {
        check.rules = await this.#checkRules(scope, force);
      } catch {
        check.rules = { state: "failed" };
      }
      check.running = undefined;
      check.at = Date.now();
      this.#core.statusChanged();
    };
    check.running = run();
    return check.running;
  }

  async #checkRules(scope: DesensitizationScope, force: boolean): Promise<RulesStatus> {
    const { policies, installer, rules, scopes, profiles } = this.#core;
    const { tenant } = await policies.configuration(scope);
    // With redaction off for the tenant, neither the installer nor the rule versions are asked.
    if (!tenant.enabled) return { state: "checking" };
    // Runs alongside the version request. The `finally` waits for it even when that request fails,
    // so the check doesn't end while the installer is still busy; its own failure is ignored.
    const installed = installer.checkComponents(force).catch(() => undefined);
    const latest = await rules.versions(scope).finally(() => installed);
    await scopes.verify(scope);
    // The answer must name this very actor and tenant and carry three proper counts. Otherwise the
    // throw makes the whole check `failed`.
    const isValid =
      latest?.actorId === scope.actorId &&
      latest.tenantId === scope.tenantId &&
      [latest.platformVersion, latest.tenantVersion, latest.personalVersion].every(isCount);
    if (!isValid) throw new Error("DESENSITIZATION_SYNC_INVALID");

    let { snapshot } = await profiles.read(scope);
    if (snapshot && latest.rulesVersion !== undefined) {
      // Renewal may change the stored snapshot, hence the second read. If it fails, the old
      // snapshot stays and its expiry decides.
      await rules.renew(scope, snapshot).catch(() => undefined);
      ({ snapshot } = await profiles.read(scope));
      // Personal changes are fetched right away, for example when the snapshot is at 3 and the
      // server at 4. A failure here isn't caught and fails the check.
      if (snapshot?.rulesVersion !== undefined && snapshot.personalVersion !== latest.personalVersion) {
        await rules.synchronizeScope(scope, undefined, true);
        ({ snapshot } = await profiles.read(scope));
      }
    }
    const state = ((): RulesStatus["state"] => {
      if (latest.rulesVersion === undefined) return "unconfigured";
      if (!snapshot) return "missing";
      // Takes the personal version from the snapshot, so a difference there can't be what leads to
      // `update`.
      const published = { ...latest, personalVersion: snapshot.personalVersion ?? 0 };
      if (!sameRuleVersions(snapshot, published)) return "update";
      return isExpired(snapshot) ? "expired" : "current";
    })();
    return {
      state,
      latestVersion: ruleVersion(latest),
      ...(snapshot && { currentVersion: ruleVersion(snapshot) }),
    };
  }

  /**
   * Answers true to the first claim of a fingerprint in this scope and workspace and false to
   * repeats, so that one claimant shows the notice.
   */
  async claimNotice(workspaceId: string, fingerprint: string): Promise<boolean> {
    const scope = await this.#core.scopes.resolve(workspaceId);
    const claim = JSON.stringify([scope.key, scope.workspaceId, fingerprint]);
    if (this.#notices.has(claim)) return false;
    this.#notices.add(claim);
    // A set iterates in the order of insertion, so its first entry is the oldest. The 257th claim
    // pushes out one and leaves 256.
    const [oldest] = this.#notices;
    if (this.#notices.size > MAX_NOTICES && oldest !== undefined) this.#notices.delete(oldest);
    return true;
  }

  /**
   * Without an entry the next status read finds a check due, whatever the interval says.
   */
  forgetCheck(scope: DesensitizationScope): void {
    this.#checks.delete(scopeText(scope));
  }

  forgetChecks(): void {
    this.#checks.clear();
  }

  /**
   * The spared read goes on and can fill the map again for the new scope.
   */
  close(spareReadId?: string): void {
    this.reads.clear(spareReadId);
    this.#remote.clear();
    this.#checks.clear();
    this.#notices.clear();
  }
}
