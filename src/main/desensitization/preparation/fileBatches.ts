/*
 * Keeps the in-memory record of uploads whose files arrive in separate requests, so that later
 * files run under what the first one settled. A batch is registered by begin, looked up by id
 * while its files are prepared, and removed by end when its job is over. An upload that ended in a
 * retryable way with its policy already frozen moves to a second map, from which begin can resume
 * it under a new id. That map is bounded in size and time, and one timer empties it.
 */
import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import {
  desensitizationEnginePolicy,
  type DesensitizationEnginePolicy,
} from "@corvane/client-sdk/desensitization/policy.ts";
import type { FileBatchPurpose } from "@corvane/client-sdk/desensitization/types.ts";
import type { ConsistencyEntry } from "../consistencyState.ts";
import type { RedactionCore } from "../core.ts";
import type { ComponentInstallation } from "../installer.ts";
import type { DesensitizationProfile } from "../profiles.ts";
import { sameRuleVersions } from "../ruleSynchronization.ts";
import { sameScope, type DesensitizationScope } from "../scope.ts";

/**
 * Counted from the moment the batch ends: 30 * 60,000 gives 1,800,000 ms, or half an hour.
 */
const RETRY_MS = 30 * 60_000;
const MAX_RETRIES = 8;

/** What the first file of a batch settles for all of them. */
export interface FrozenPolicy {
  readonly policy: DesensitizationEnginePolicy;
  readonly profile: DesensitizationProfile;
  readonly installation: ComponentInstallation;
}

export interface FileBatch {
  readonly scope: DesensitizationScope;
  readonly purpose: FileBatchPurpose;
  readonly contextId: string | undefined;
  readonly personalRules: boolean;
  /**
   * A later request or a resume that resolves to another epoch is refused.
   */
  readonly tenantEpoch: number;
  /** Whether a value gets the same replacement in all of its files. */
  readonly continueConsistency: boolean;
  /**
   * Made once for each batch, and carried over with the state when an upload is resumed.
   */
  readonly consistencyKey: string;
  /**
   * Replaced after a call's files have been let go, so a failed call leaves the state of the last
   * good one.
   */
  consistencyState: readonly ConsistencyEntry[];
  frozen?: FrozenPolicy;
}

interface Retry {
  readonly batch: FileBatch & { readonly frozen: FrozenPolicy };
  readonly expiresAt: number;
  /**
   * Set while a resume awaits its checks, so that a second request for the same batch can't pass
   * them too.
   */
  isResuming: boolean;
}

const isFrozen = (batch: FileBatch): batch is Retry["batch"] => batch.frozen !== undefined;

/**
 * Maintenance stops everything. An installation stops new work, but a file of a batch already
 * under way may go on if the installer permits it.
 */
export function requireReady({ activity, installer }: RedactionCore, isInBatch = false): void {
  const isInstalling = installer.isInstalling && !(isInBatch && installer.permitsExistingBatch);
  if (activity.maintenance || isInstalling) throw new Error("DESENSITIZATION_NOT_READY");
}

/** Files that a page sends one request at a time under one policy. A failed upload can be continued. */
export class FileBatches {
  readonly #core: () => RedactionCore;
  readonly #batches = new Map<string, FileBatch>();
  readonly #retries = new Map<string, Retry>();
  #expiry: NodeJS.Timeout | undefined;

  constructor(core: () => RedactionCore) {
    this.#core = core;
  }

  find(id: string | undefined): FileBatch | undefined {
    return id === undefined ? undefined : this.#batches.get(id);
  }

  /** Nothing when redaction is off; the files then leave without a batch. */
  async begin(
    workspaceId: string,
    purpose: FileBatchPurpose,
    totalFiles: number,
    retryBatchId?: string,
    enabled?: boolean,
    contextId?: string,
  ): Promise<string | undefined> {
    const core = this.#core();
    const scope = await core.scopes.resolve(workspaceId);
    if (retryBatchId !== undefined) return this.#resume(scope, purpose, totalFiles, retryBatchId, contextId);
    const { preference, personalRules, tenantEpoch } = await core.policies.resolve(scope, contextId);
    if (!preference.enabled) {
      // A caller that insists on redaction gets an error here, not files that go out unredacted.
      if (enabled) throw new Error("DESENSITIZATION_TENANT_DISABLED");
      return undefined;
    }
    await core.scopes.verify(scope);
    requireReady(core);
    const id = core.jobs.createBatch(scope, purpose, totalFiles);
    // Consistency is continued from two files on; a batch of one has no later file to share
    // replacements with.
    this.#batches.set(id, {
      scope,
      purpose,
      contextId,
      personalRules,
      tenantEpoch,
      continueConsistency: totalFiles > 1,
      consistencyKey: randomBytes(32).toString("hex"),
      consistencyState: [],
    });
    return id;
  }

  async #resume(
    scope: DesensitizationScope,
    purpose: FileBatchPurpose,
    totalFiles: number,
    id: string,
    contextId: string | undefined,
  ): Promise<string> {
    const core = this.#core();
    const retry = this.#retries.get(id);
    // The time is checked here as well, because an entry can outlive its deadline until the timer
    // fires. Locale and context must match exactly, a missing context included.
    const isSame =
      retry &&
      retry.expiresAt > Date.now() &&
      purpose === "upload" &&
      sameScope(retry.batch.scope, scope) &&
      retry.batch.scope.locale === scope.locale &&
      retry.batch.contextId === contextId;
    if (!isSame) return expired();
    if (retry.isResuming) throw new Error("DESENSITIZATION_BUSY");
    retry.isResuming = true;
    try {
      const { batch } = retry;
      const { frozen } = batch;
      const resolved = await core.policies.resolve(scope, contextId);
      const policy = desensitizationEnginePolicy(resolved.preference);
      const isUnchanged =
        resolved.tenantEpoch === batch.tenantEpoch &&
        resolved.personalRules === batch.personalRules &&
        policy.enabled &&
        isDeepStrictEqual(policy, frozen.policy);
      if (!isUnchanged) return expired();

      await core.rules.requireRules(scope);
      const profile = await core.profiles.read(scope);
      const installation = await core.installer.current();
      await core.scopes.verify(scope);
      const { snapshot } = profile;
      const before = frozen.profile.snapshot;
      // The awaits above leave time for the entry to be dropped or replaced, so it must still be
      // the same object in the map. A missing profile version counts as 0 on both sides.
      const isStillValid =
        this.#retries.get(id) === retry &&
        snapshot &&
        before &&
        sameRuleVersions(snapshot, before) &&
        (profile.version ?? 0) === (frozen.profile.version ?? 0) &&
        (["version", "identity", "directory"] as const).every(
          (key) => installation?.[key] === frozen.installation[key],
        );
      if (!isStillValid) return expired();
      requireReady(core);
      const next = core.jobs.createBatch(scope, purpose, totalFiles);
      // The frozen rules stay; only their expiry is taken from the snapshot just read.
      const renewed = { ...before, expiresAt: snapshot.expiresAt };
      this.#batches.set(next, {
        ...batch,
        scope,
        frozen: { ...frozen, profile: { ...frozen.profile, snapshot: renewed } },
      });
      this.#retries.delete(id);
      this.#scheduleExpiry();
      return next;
    } finally {
      // Also runs after a failure, so an entry still held can be tried again.
      retry.isResuming = false;
    }
  }

  /** Called for every job that ends; most are no batch. */
  end(id: string, isRetryable: boolean): void {
    // Read before the delete, since the retry entry below needs the batch.
    const batch = this.#batches.get(id);
    this.#batches.delete(id);
    if (!isRetryable) {
      this.#retries.delete(id);
      return;
    }
    if (batch?.purpose !== "upload" || !isFrozen(batch)) return;
    this.#dropExpired();
    // A Map yields keys in insertion order, so the oldest goes first. With eight entries held, one
    // is deleted and the loop stops at seven, leaving room for the new one.
    for (const oldest of this.#retries.keys()) {
      if (this.#retries.size < MAX_RETRIES) break;
      this.#retries.delete(oldest);
    }
    this.#retries.set(id, { batch, expiresAt: Date.now() + RETRY_MS, isResuming: false });
    this.#scheduleExpiry();
  }

  /**
   * Batches in use are untouched. A resume that is waiting at this moment fails its identity check
   * afterwards.
   */
  dropRetries(): void {
    this.#retries.clear();
    clearTimeout(this.#expiry);
  }

  #dropExpired(): void {
    const now = Date.now();
    for (const [id, { expiresAt }] of this.#retries) if (expiresAt <= now) this.#retries.delete(id);
  }

  /** They hold rules in clear, so they go without being asked for. */
  #scheduleExpiry(): void {
    clearTimeout(this.#expiry);
    this.#dropExpired();
    if (this.#retries.size === 0) return;
    const next = Math.min(...this.#retries.values().map(({ expiresAt }) => expiresAt));
    // Wakes at the earliest deadline and then plans the next one, waiting at least 1 ms. The timer
    // is unreferenced, so it doesn't keep the process alive.
    this.#expiry = setTimeout(() => this.#scheduleExpiry(), Math.max(1, next - Date.now())).unref();
  }
}

function expired(): never {
  throw new Error("DESENSITIZATION_RETRY_EXPIRED");
}
