import type {
  ExecutionLocationRollout,
  RuntimeRegistrationView,
} from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { RuntimeRegistrationMetadata } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import { createSerialQueue } from "../../../shared/async/serialQueue.ts";
import type { DesktopRuntimeIdentitySnapshot } from "../../../shared/runtimeIdentity/snapshot.ts";
import type { RuntimeIdentityClient } from "../client.ts";
import { failureCode } from "../errors.ts";
import { validateMetadata } from "../metadata.ts";
import type { MachineIdentityStore, RegistrationStore } from "../ports.ts";
import { mergeRegistrationView, ownershipState, registrationSnapshot } from "../readiness.ts";
import { sameScope, type RuntimeIdentityScope } from "../scope.ts";
import type { RuntimeRegistrationSecret, RuntimeRegistrationSummary } from "../secrets.ts";
import { HeartbeatTimer } from "./heartbeatTimer.ts";
import type { ResolvedOptions } from "./options.ts";
import { Takeovers } from "./takeovers.ts";
import { beforeDrainDeadline } from "./timing.ts";

type Snapshot = DesktopRuntimeIdentitySnapshot;

export type SnapshotListener = (snapshot: Snapshot) => void;
export type MetadataProvider = () => RuntimeRegistrationMetadata | Promise<RuntimeRegistrationMetadata>;
export type RuntimeIdentityControlPlane = Pick<RuntimeIdentityClient, keyof RuntimeIdentityClient>;

interface Collaborators {
  readonly controlPlane: RuntimeIdentityControlPlane;
  readonly machineIdentities: MachineIdentityStore;
  readonly registrations: RegistrationStore;
  readonly metadata: MetadataProvider;
  /** Lets a heartbeat start over when the server has lost the registration. */
  readonly register: () => Promise<void>;
}

/** What the supervisor's steps share. It changes only inside an operation of `serialize`. */
export class SupervisorCore {
  readonly serialize = createSerialQueue();
  readonly controlPlane: RuntimeIdentityControlPlane;
  readonly machineIdentities: MachineIdentityStore;
  readonly registrations: RegistrationStore;
  readonly register: () => Promise<void>;
  readonly options: ResolvedOptions;
  readonly heartbeat: HeartbeatTimer;
  readonly takeovers: Takeovers;
  readonly listeners = new Set<SnapshotListener>();
  processBootId: string;
  scope: RuntimeIdentityScope | undefined;
  /** The policy that the latest reconcile read. */
  policy: { readonly scope: RuntimeIdentityScope; readonly rollout: ExecutionLocationRollout } | undefined;
  /** Outlives a damaged record, so that a repair can still ask the server about leases. */
  knownRegistration: { readonly scope: RuntimeIdentityScope; readonly registrationId: string } | undefined;
  snapshot: Snapshot;
  readonly #metadata: MetadataProvider;

  constructor(collaborators: Collaborators, options: ResolvedOptions) {
    this.controlPlane = collaborators.controlPlane;
    this.machineIdentities = collaborators.machineIdentities;
    this.registrations = collaborators.registrations;
    this.register = collaborators.register;
    this.#metadata = collaborators.metadata;
    this.options = options;
    this.heartbeat = new HeartbeatTimer(options);
    this.takeovers = new Takeovers(options.now);
    this.processBootId = options.processBootId;
    this.snapshot = Object.freeze(this.#bare("STOPPED"));
  }

  holds(scope: RuntimeIdentityScope): boolean {
    return sameScope(this.scope, scope);
  }

  isCurrentBoot({ summary }: RuntimeRegistrationSecret): boolean {
    return summary.processBootId === this.processBootId;
  }

  isExpired(instant: string): boolean {
    return Date.parse(instant) <= this.options.now();
  }

  async readMetadata(): Promise<RuntimeRegistrationMetadata> {
    return validateMetadata(await this.#metadata());
  }

  publishState(state: Snapshot["state"], scope: RuntimeIdentityScope | undefined, code?: string): void {
    this.#publish({
      ...this.#bare(state),
      ...(scope && { workspaceId: scope.workspaceId }),
      ...(code !== undefined && { failureCode: code }),
    });
  }

  publishRegistration(
    { summary }: RuntimeRegistrationSecret,
    override?: Pick<Snapshot, "state" | "failureCode">,
  ): void {
    this.#publish({
      ...registrationSnapshot(this.options.platform, this.processBootId, summary),
      ...override,
    });
  }

  publishHeartbeatFailure(scope: RuntimeIdentityScope, error: unknown): void {
    this.publishState("DEGRADED", scope, failureCode(error, "RUNTIME_REGISTRATION_HEARTBEAT_FAILED"));
  }

  fail(code: string): void {
    this.publishState(ownershipState(code), this.scope, code);
  }

  /** Withdraws a published "READY" that the stored record no longer backs. */
  revokeReadyState(): void {
    if (this.snapshot.state !== "READY") return;
    this.heartbeat.stop();
    this.fail("DESKTOP_RUNTIME_IDENTITY_NOT_READY");
  }

  releaseScope(): void {
    this.scope = undefined;
    this.publishState("STOPPED", undefined);
  }

  /** Never cached, so that the next operation notices a deleted or damaged record. */
  async loadRegistration(scope: RuntimeIdentityScope): Promise<RuntimeRegistrationSecret | null> {
    try {
      const registration = await this.registrations.load(scope);
      if (!registration && this.holds(scope)) this.revokeReadyState();
      return registration;
    } catch (error) {
      this.heartbeat.stop();
      this.publishHeartbeatFailure(scope, error);
      throw error;
    }
  }

  async saveSummary(
    scope: RuntimeIdentityScope,
    registration: RuntimeRegistrationSecret,
    summary: RuntimeRegistrationSummary,
  ): Promise<RuntimeRegistrationSecret> {
    const updated = registration.withSummary(summary);
    await this.registrations.save(scope, updated);
    return updated;
  }

  async saveView(
    scope: RuntimeIdentityScope,
    registration: RuntimeRegistrationSecret,
    view: RuntimeRegistrationView,
  ): Promise<RuntimeRegistrationSecret> {
    const { summary } = registration;
    const merged = mergeRegistrationView(summary, view);
    // Every status poll comes here, mostly with nothing new.
    const isUnchanged =
      merged.readiness === summary.readiness && merged.resourceVersion === summary.resourceVersion;
    return isUnchanged ? registration : this.saveSummary(scope, registration, merged);
  }

  async reconcileRegistrationSnapshot(
    scope: RuntimeIdentityScope,
    registration: RuntimeRegistrationSecret,
    deadline?: number,
  ): Promise<RuntimeRegistrationSecret> {
    const read = () => this.controlPlane.registrationSnapshot(scope, registration.summary.registrationId);
    const view = await beforeDrainDeadline(this.options, read, deadline);
    const merged = await this.saveView(scope, registration, view);
    if (this.holds(scope)) this.publishRegistration(merged);
    return merged;
  }

  rotateProcessBootId(): void {
    const next = this.options.processBootIdFactory();
    if (!isUuid(next)) throw new Error("RUNTIME_IDENTITY_PROCESS_BOOT_INVALID");
    if (next === this.processBootId) throw new Error("RUNTIME_IDENTITY_PROCESS_BOOT_ROTATION_FAILED");
    this.processBootId = next;
  }

  /** For a registration that is gone or terminal. Its boot id is never proved again. */
  async discardRegistration(scope: RuntimeIdentityScope, registration: RuntimeRegistrationSecret) {
    this.heartbeat.stop();
    await this.registrations.clear(scope);
    if (this.isCurrentBoot(registration)) this.rotateProcessBootId();
  }

  #bare(state: Snapshot["state"]): Snapshot {
    return { state, platform: this.options.platform, processBootId: this.processBootId };
  }

  #publish(snapshot: Snapshot): void {
    const { registrationId } = snapshot;
    if (registrationId && this.scope) this.knownRegistration = { scope: this.scope, registrationId };
    this.snapshot = Object.freeze(snapshot);
    for (const listener of Array.from(this.listeners)) {
      try {
        listener(snapshot);
      } catch {
        // One observer must not keep the snapshot from the others.
      }
    }
  }
}
