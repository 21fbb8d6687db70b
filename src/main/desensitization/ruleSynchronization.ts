/*
 * Fetches the redaction rules of one scope from the control plane as an encrypted envelope, checks
 * them and stores them as the snapshot in the scope's profile. `synchronizeScope` does the work:
 * it reads the profile, compares versions, and returns early if the stored snapshot is current and
 * unexpired; otherwise it sends a new public key and opens what comes back. `synchronize` lets
 * concurrent callers share one such run, while `requireRules` and `assertCurrent` start their own.
 * A snapshot counts only until its `expiresAt`, which `renew` can move without fetching the rules
 * again. Requests go through `ScopeService.request`, and the scope is verified again before a
 * fetched snapshot is stored.
 */
import { createDecipheriv, constants, generateKeyPair, privateDecrypt, type KeyObject } from "node:crypto";
import { promisify } from "node:util";
import {
  MAX_RULE_LEASE_MS,
  RULES_VERSION_PATTERN,
  SYNC_ALGORITHM,
  syncAdditionalData,
  type DesensitizationRuleSnapshot,
  type DesensitizationRuleVersions,
} from "@corvane/client-sdk/desensitization/synchronization.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isCount, isRecord, isString, parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { isUnreadableProfile, type ProfileStore } from "./profiles.ts";
import {
  parseBounded,
  processCancelled,
  scopeText,
  type DesensitizationScope,
  type ScopeService,
} from "./scope.ts";

/**
 * The sealed bytes are laid out as nonce, encrypted text, tag. Of 100 bytes, the first 12 are the
 * nonce, the last 16 the tag, and the 72 between them the text.
 */
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;

interface SharedSynchronization {
  readonly done: Promise<void>;
  readonly abort: AbortController;
  /**
   * Callers now waiting for `done`. It is raised and lowered in `synchronize`, and decides whether
   * a cancelled caller may end the run.
   */
  waiting: number;
}

type Versions = Pick<DesensitizationRuleSnapshot, "personalVersion" | "platformVersion" | "tenantVersion">;

const syncInvalid = () => new Error("DESENSITIZATION_SYNC_INVALID");

/**
 * Anything but a readable date gives NaN, which fails both comparisons. The upper bound also
 * refuses a lease that would outlast the longest one allowed, measured by this computer's clock.
 */
const isLeaseEnd = (value: unknown): boolean => {
  const left = isString(value) ? Date.parse(value) - Date.now() : Number.NaN;
  return left > 0 && left <= MAX_RULE_LEASE_MS;
};

/**
 * Negated on purpose: an unreadable date gives NaN, for which `>` is false, so it counts as
 * expired. Turned around to `<=`, the same date would count as valid.
 */
export const isExpired = ({ expiresAt }: Pick<DesensitizationRuleSnapshot, "expiresAt">): boolean =>
  !(Date.parse(expiresAt) > Date.now());

/**
 * A missing personal version equals 0, so a source without personal rules matches one that says 0.
 * With nothing on the left there is no match, which makes a first snapshot count as a change.
 */
export const sameRuleVersions = (left: Versions | undefined, right: Versions): boolean =>
  left !== undefined &&
  left.platformVersion === right.platformVersion &&
  left.tenantVersion === right.tenantVersion &&
  (left.personalVersion ?? 0) === (right.personalVersion ?? 0);

/** As the settings page shows it. */
export const ruleVersion = (source: unknown): string => {
  const version = valueAt(source, "rulesVersion");
  return isString(version) && RULES_VERSION_PATTERN.test(version) ? version : "—";
};

const belongsTo = (value: unknown, { tenantId, actorId }: DesensitizationScope): boolean =>
  isRecord(value) && value["tenantId"] === tenantId && value["actorId"] === actorId;

/**
 * The narrowing rests on the owner, the two lists and the lease. Versions are compared by the
 * caller, and only if it had asked for particular ones.
 */
const isSnapshot = (value: unknown, scope: DesensitizationScope): value is DesensitizationRuleSnapshot =>
  isRecord(value) &&
  belongsTo(value, scope) &&
  Array.isArray(value["platformRules"]) &&
  Array.isArray(value["tenantRules"]) &&
  isLeaseEnd(value["expiresAt"]);

/**
 * The RSA key opens the wrapped AES key, and that one opens the text. Failures surface as
 * exceptions, which `synchronizeScope` turns into its own error.
 */
function openEnvelope(envelope: unknown, aad: string, privateKey: KeyObject): unknown {
  const decode = (key: string) => Buffer.from(String(valueAt(envelope, key)), "base64");
  const padding = { padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: "sha256" };
  const key = privateDecrypt({ key: privateKey, ...padding }, decode("wrappedKey"));
  if (key.length !== KEY_BYTES) throw syncInvalid();
  const sealed = decode("ciphertext");
  const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(0, NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  })
    .setAAD(Buffer.from(aad))
    .setAuthTag(sealed.subarray(-TAG_BYTES));
  // `final` throws if the tag doesn't fit the text, the key or the additional data, so nothing is
  // parsed before it has been authenticated.
  const text = [decipher.update(sealed.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()];
  return parseJson(Buffer.concat(text).toString("utf8"));
}

/** Keeps this computer's copy of the redaction rules current. Pages never see their content. */
export class RuleSynchronization {
  readonly #scopes: ScopeService;
  readonly #profiles: ProfileStore;
  readonly #changed: () => void;
  /**
   * Runs started by `synchronize`, by scope key, workspace and locale. An entry goes when its run
   * settles or is aborted.
   */
  readonly #shared = new Map<string, SharedSynchronization>();
  /**
   * By scope key, so that two callers can't import the same personal rules at once.
   */
  readonly #migrations = new Map<string, Promise<void>>();
  readonly #renewals = new Map<string, Promise<void>>();
  /** Scopes whose last synchronization failed while they had no valid rules. */
  readonly #failed = new Set<string>();

  constructor(scopes: ScopeService, profiles: ProfileStore, changed: () => void) {
    this.#scopes = scopes;
    this.#profiles = profiles;
    this.#changed = changed;
  }

  hasFailed = (scope: DesensitizationScope): boolean => this.#failed.has(scopeText(scope));

  /**
   * Counts only shared runs; those that `requireRules` or `assertCurrent` start are not in the
   * map.
   */
  get isRunning(): boolean {
    return this.#shared.size > 0;
  }

  /**
   * The map is emptied at once, so the next `synchronize` starts a new run instead of joining one
   * that is ending.
   */
  abortAll(): void {
    for (const { abort } of this.#shared.values()) abort.abort(processCancelled());
    this.#shared.clear();
  }

  /** Moves rules from before the control plane had them there, once. */
  async migratePersonalRules(scope: DesensitizationScope): Promise<void> {
    const { personalMigrated, rules } = await this.#profiles.read(scope);
    if (personalMigrated || rules.length === 0) return;
    const migrate = async () => {
      // Only the version is used, so one short page is enough. The import names it as the version
      // it expects to change.
      const { version } = await this.#scopes.request(scope, (client, id, bearer, options) =>
        client.listDesensitizationRulesV1(id, { scope: "personal", page: 1, pageSize: 10 }, bearer, options),
      );
      // The fixed type and strategy come after the spread and so replace whatever the local rule
      // had.
      const imported = rules.map((rule) => ({ ...rule, type: "custom", strategy: "inherit" }));
      const mutation = { action: "import" as const, expectedVersion: version, rules: imported };
      await this.#scopes.request(scope, (client, id, bearer, options) =>
        client.mutateDesensitizationRulesV1(id, { scope: "personal" }, mutation, bearer, options),
      );
      // Marked only after the import has succeeded. If a request fails, the mark stays unset and
      // the next synchronization tries again.
      await this.#profiles.update(scope, (profile) => ({ ...profile, personalMigrated: true }));
    };
    // The entry is deleted in a later microtask at the earliest, so it can't be removed before the
    // line below has set it.
    const running =
      this.#migrations.get(scope.key) ?? migrate().finally(() => this.#migrations.delete(scope.key));
    this.#migrations.set(scope.key, running);
    await running;
  }

  /** Nothing from a control plane that can't tell. */
  async versions(
    scope: DesensitizationScope,
    signal?: AbortSignal,
  ): Promise<DesensitizationRuleVersions | undefined> {
    try {
      return await this.#scopes.request(
        scope,
        (client, id, bearer, options) => client.getDesensitizationRuleVersionsV1(id, bearer, options),
        signal,
      );
    } catch (failure) {
      // `request` throws an error of its own, so the status is looked up on that error's cause.
      const status = failureField(failureField(failure, "cause"), "status");
      if (status === 404 || status === 405) return undefined;
      throw failure;
    }
  }

  /**
   * Fetches the rules if they have changed or expired. `keepsComponents` asks for the platform's and the
   * workspace's versions that are here already, so that a change of one's own rules brings nothing else.
   */
  async synchronizeScope(
    scope: DesensitizationScope,
    signal?: AbortSignal,
    keepsComponents = false,
  ): Promise<void> {
    const { snapshot: cached, damaged } = await this.#readProfile(scope);
    const latest = await this.versions(scope, signal);
    const isKnown = (version: unknown) => isCount(version);
    // No versions at all is allowed and leads to a fetch. Versions that are given must name this
    // user and tenant and be counts.
    if (
      latest &&
      !(belongsTo(latest, scope) && isKnown(latest.platformVersion) && isKnown(latest.tenantVersion))
    ) {
      throw syncInvalid();
    }
    if (cached && latest && belongsTo(cached, scope) && !isExpired(cached)) {
      await this.#scopes.verify(scope);
      if (signal?.aborted) throw processCancelled();
      // Expiry is checked a second time because the lease may have run out while `verify` was
      // waiting.
      if (sameRuleVersions(cached, latest) && !isExpired(cached)) return;
    }

    // With versions 4 and 7 stored and 5 and 7 current, a plain run asks for 5 and 7, but one that
    // keeps components asks for 4 and 7.
    const source = keepsComponents && cached ? cached : latest;
    // A new pair for each fetch. The private key stays in this call and is never stored, so an
    // envelope can be opened only by the run that asked for it.
    const { publicKey, privateKey } = await promisify(generateKeyPair)("rsa", { modulusLength: 2048 }).catch(
      () => {
        throw syncInvalid();
      },
    );
    // Key generation doesn't take the signal, so a cancellation during it is noticed here.
    if (signal?.aborted) throw processCancelled();
    // Without a `rulesVersion` to hold the answer to, no versions are asked for and none are
    // compared afterwards.
    const selection = source?.rulesVersion === undefined ? undefined : source;
    const request = {
      publicKey: publicKey.export({ type: "spki", format: "der" }).toString("base64"),
      ...(selection && {
        selection: {
          platformVersion: selection.platformVersion,
          tenantVersion: selection.tenantVersion,
        },
      }),
    };
    const envelope: unknown = await this.#scopes.request(
      scope,
      (client, id, bearer, options) =>
        client.synchronizeDesensitizationRulesV1(id, request, bearer, {
          ...options,
          parseJson: parseBounded,
        }),
      signal,
    );
    const aad = syncAdditionalData(scope.tenantId, scope.actorId);
    // The expected data is built from this scope, so an envelope made for another tenant or user
    // is refused before any decryption.
    if (valueAt(envelope, "aad") !== aad || valueAt(envelope, "algorithm") !== SYNC_ALGORITHM)
      throw syncInvalid();
    try {
      const snapshot = openEnvelope(envelope, aad, privateKey);
      // The answer must hold exactly the versions that were asked for, including the combined
      // `rulesVersion`, which the request itself doesn't carry.
      const isSelected =
        !selection ||
        (["platformVersion", "tenantVersion", "rulesVersion"] as const).every(
          (key) => valueAt(snapshot, key) === selection[key],
        );
      if (!isSelected || !isSnapshot(snapshot, scope)) throw syncInvalid();
      await this.#scopes.verify(scope);
      // A damaged profile can't be read and updated, so it is replaced as a whole. Otherwise only
      // the snapshot changes and the other fields stay.
      await (damaged
        ? this.#profiles.replaceDamaged(scope, damaged, snapshot, signal)
        : this.#profiles.update(scope, (profile) => ({ ...profile, snapshot }), signal));
    } catch (cause) {
      // Decryption, a changed scope and a failed write all end in this one code; the actual reason
      // is in `cause`.
      throw new Error("DESENSITIZATION_SYNC_INVALID", { cause });
    }
  }

  /**
   * Gives either `damaged` or `snapshot`. Migration is skipped for a damaged profile, since its
   * rules can't be read, and the profile is read again after migration because that may have
   * updated it.
   */
  async #readProfile(scope: DesensitizationScope) {
    try {
      await this.#profiles.read(scope);
    } catch (failure) {
      if (!isUnreadableProfile(failure)) throw failure;
      const damaged = await this.#profiles.damaged(scope);
      if (!damaged) throw failure;
      return { damaged };
    }
    await this.migratePersonalRules(scope);
    return { snapshot: (await this.#profiles.read(scope)).snapshot };
  }

  /** Callers share one synchronization, which ends early only when all of them have left. */
  async synchronize(scope: DesensitizationScope, signal?: AbortSignal): Promise<void> {
    if (signal?.aborted) throw processCancelled();
    // Workspace and locale belong to the key because `verify` fails when either differs, so
    // callers that differ in them can't share a result.
    const key = JSON.stringify([scope.key, scope.workspaceId, scope.locale]);
    const shared = this.#shared.get(key) ?? this.#start(key, scope);
    // Rejects for this caller alone; the shared run goes on for the others.
    const left = Promise.withResolvers<never>();
    const leave = () => left.reject(processCancelled());
    signal?.addEventListener("abort", leave, { once: true });
    shared.waiting += 1;
    try {
      await Promise.race([shared.done, left.promise]);
      await this.#scopes.verify(scope);
      if (this.#failed.delete(scopeText(scope))) this.#changed();
    } catch (failure) {
      // A profile that can't be read counts as having no rules. If a valid snapshot is still
      // there, the failure is thrown but not recorded.
      const { snapshot } = await this.#profiles.read(scope).catch(() => ({ snapshot: undefined }));
      if (!snapshot || isExpired(snapshot)) this.#failed.add(scopeText(scope));
      this.#changed();
      throw failure;
    } finally {
      signal?.removeEventListener("abort", leave);
      shared.waiting -= 1;
      // With two callers, the first to cancel lowers the count from 2 to 1 and the run goes on;
      // when the second cancels too, it reaches 0 and the run is aborted.
      if (shared.waiting === 0 && signal?.aborted) {
        shared.abort.abort(processCancelled());
        // By now a newer run may stand under the same key, and that one must stay.
        if (this.#shared.get(key) === shared) this.#shared.delete(key);
      }
    }
  }

  #start(key: string, scope: DesensitizationScope): SharedSynchronization {
    const abort = new AbortController();
    const forget = () => {
      if (this.#shared.get(key) === shared) this.#shared.delete(key);
    };
    const shared = { abort, done: this.synchronizeScope(scope, abort.signal).finally(forget), waiting: 0 };
    // Keeps a rejection from being reported as unhandled. Callers still get it through `done`.
    shared.done.catch(() => undefined);
    this.#shared.set(key, shared);
    return shared;
  }

  /** Makes sure that valid rules are here, and returns them. */
  async requireRules(
    scope: DesensitizationScope,
    signal?: AbortSignal,
  ): Promise<DesensitizationRuleSnapshot> {
    signal?.throwIfAborted();
    // Read before the run, to tell afterwards whether the versions have changed.
    const before = (await this.#profiles.read(scope)).snapshot;
    await this.synchronizeScope(scope, signal);
    const { snapshot } = await this.#profiles.read(scope);
    if (!snapshot || !belongsTo(snapshot, scope) || isExpired(snapshot)) {
      throw new Error("DESENSITIZATION_RULES_UNAVAILABLE");
    }
    const hadFailed = this.#failed.delete(scopeText(scope));
    if (hadFailed || !sameRuleVersions(before, snapshot)) this.#changed();
    await this.#scopes.verify(scope);
    return snapshot;
  }

  /** Fails unless these are still the control plane's versions. */
  async assertCurrent(
    scope: DesensitizationScope,
    snapshot: DesensitizationRuleSnapshot,
    signal?: AbortSignal,
  ): Promise<void> {
    let latest: Versions | undefined = await this.versions(scope, signal);
    if (!latest) {
      await this.synchronizeScope(scope, signal);
      // Without versions from the control plane, the snapshot just synchronized takes their place
      // in the comparison.
      latest = (await this.#profiles.read(scope)).snapshot;
    }
    const isValid =
      latest && belongsTo(latest, scope) && isCount(latest.platformVersion) && isCount(latest.tenantVersion);
    if (!isValid) throw syncInvalid();
    // One's own rules count too: a snapshot with personal version 2 fails against 3, even if the
    // other versions are equal.
    if (!sameRuleVersions(snapshot, latest as Versions)) throw new Error("DESENSITIZATION_RULES_CHANGED");
  }

  /** Makes the same rules valid for another while. */
  renew(scope: DesensitizationScope, { platformVersion, tenantVersion }: Versions): Promise<void> {
    // The versions are in the key, so a renewal for newer rules doesn't join one for older rules.
    const key = JSON.stringify([scope.key, platformVersion, tenantVersion]);
    const renew = async () => {
      const versions = { platformVersion, tenantVersion };
      const { rulesVersion, expiresAt, ...echoed } = await this.#scopes.request(
        scope,
        (client, id, bearer, options) =>
          client.renewDesensitizationRuleLeaseV1(id, versions, bearer, options),
      );
      const isValid =
        echoed.platformVersion === platformVersion &&
        echoed.tenantVersion === tenantVersion &&
        RULES_VERSION_PATTERN.test(rulesVersion) &&
        isLeaseEnd(expiresAt);
      if (!isValid) throw syncInvalid();
      // Compared inside the update, since a synchronization may have stored other rules during the
      // request. The new lease must not end up on those, so the profile then stays as it is.
      await this.#profiles.update(scope, (profile) => {
        const { snapshot } = profile;
        const isSame =
          snapshot?.platformVersion === platformVersion && snapshot.tenantVersion === tenantVersion;
        return isSame ? { ...profile, snapshot: { ...snapshot, rulesVersion, expiresAt } } : profile;
      });
    };
    const running = this.#renewals.get(key) ?? renew().finally(() => this.#renewals.delete(key));
    this.#renewals.set(key, running);
    return running;
  }
}
