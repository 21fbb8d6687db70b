import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import type { DesensitizationRuleSnapshot } from "@corvane/client-sdk/desensitization/synchronization.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import type { ProfileFiles, SealedStorage } from "./ports.ts";
import type { DesensitizationScope } from "./scope.ts";

/** What this computer keeps for one scope. */
export interface DesensitizationProfile {
  /** The member's own rules from before the control plane had them. */
  readonly rules: readonly DesensitizationRule[];
  /** How often these have been saved. */
  readonly version?: number;
  readonly personalMigrated?: boolean;
  readonly snapshot?: DesensitizationRuleSnapshot;
}

const UNAVAILABLE = "DESENSITIZATION_LOCAL_STORAGE_UNAVAILABLE";

export const isUnreadableProfile = (failure: unknown): boolean =>
  failureField(failure, "message") === UNAVAILABLE;

const isProfile = (value: unknown): value is DesensitizationProfile =>
  isRecord(value) && Array.isArray(value["rules"]);

export class ProfileStore {
  readonly #files: ProfileFiles;
  readonly #storage: SealedStorage;
  readonly #verify: (scope: DesensitizationScope) => Promise<void>;
  /** The last one that was read or written. */
  #cached: { readonly key: string; readonly profile: DesensitizationProfile } | undefined;
  readonly #inOrder = createKeyedQueue();

  constructor(
    files: ProfileFiles,
    storage: SealedStorage,
    verify: (scope: DesensitizationScope) => Promise<void>,
  ) {
    this.#files = files;
    this.#storage = storage;
    this.#verify = verify;
  }

  async read({ key }: DesensitizationScope): Promise<DesensitizationProfile> {
    if (this.#cached?.key === key) return this.#cached.profile;
    const sealed = await this.#files.read(key);
    if (!sealed) return { rules: [] };
    const profile = this.#open(sealed);
    this.#cached = { key, profile };
    return profile;
  }

  /** Seals a record as profiles are sealed. */
  seal = (record: object): Uint8Array => this.#storage.encrypt(JSON.stringify(record));

  #open(sealed: Uint8Array): DesensitizationProfile {
    const profile = parseJson(this.#storage.decrypt(sealed));
    if (!isProfile(profile)) throw new Error(UNAVAILABLE);
    return profile;
  }

  /** Changes of one scope run one after the other, each on the result of the one before. */
  async update(
    scope: DesensitizationScope,
    change: (profile: DesensitizationProfile) => DesensitizationProfile,
    signal?: AbortSignal,
  ): Promise<void> {
    await this.#inOrder(scope.key, async () => this.#save(scope, change(await this.read(scope)), signal));
  }

  async #save(
    scope: DesensitizationScope,
    profile: DesensitizationProfile,
    signal?: AbortSignal,
  ): Promise<void> {
    const verify = async () => {
      await this.#verify(scope);
      signal?.throwIfAborted();
    };
    await verify();
    await this.#files.write(scope.key, this.seal(profile), verify);
    this.#cached = { key: scope.key, profile };
  }

  /** The content of a profile that can't be opened, if it may be replaced. */
  async damaged({ key }: DesensitizationScope): Promise<Uint8Array | undefined> {
    // Without its key, nothing can be opened: that is no damage.
    this.#storage.encrypt("{}");
    return (await this.#files.isRegularFile(key)) ? this.#files.read(key) : undefined;
  }

  /** Starts anew with these rules. The old file is kept, since it may hold rules that nobody else has. */
  async replaceDamaged(
    scope: DesensitizationScope,
    damaged: Uint8Array,
    snapshot: DesensitizationRuleSnapshot,
    signal?: AbortSignal,
  ): Promise<void> {
    await this.#inOrder(scope.key, async () => {
      await this.#verify(scope);
      signal?.throwIfAborted();
      const now = await this.#files.read(scope.key);
      if (!now || Buffer.compare(now, damaged) !== 0) throw new Error("DESENSITIZATION_VERSION_CONFLICT");
      await this.#files.backUp(scope.key, damaged);
      await this.#save(scope, { rules: [], personalMigrated: true, snapshot }, signal);
    });
  }

  /** After an uninstallation. A profile that can't be opened is renamed, so that it blocks no later one. */
  async forgetRules(scope: DesensitizationScope): Promise<void> {
    try {
      await this.update(scope, (profile) => {
        const { snapshot: _, ...rest } = profile;
        return rest;
      });
    } catch (failure) {
      if (!isUnreadableProfile(failure)) throw failure;
      await this.#verify(scope);
      if (!(await this.#files.isRegularFile(scope.key))) throw failure;
      await this.#files.setAside(scope.key);
      if (this.#cached?.key === scope.key) this.#cached = undefined;
    }
  }
}
