import type { RuntimeToolCapability } from "@corvane/client-sdk/runtimeIdentity/metadata.ts";
import type { RegistrationReadiness } from "@corvane/client-sdk/runtimeIdentity/readiness.ts";
import type { OriginAssertion } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import { serviceKey } from "../services.ts";

/** The member whose runtime it is, in one workspace. */
export interface RuntimeOwner {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
}

/** One boot of a member's desktop, with the logical runtime that it belongs to. Times are in milliseconds. */
export interface RuntimeRegistration extends RuntimeOwner {
  readonly registrationId: string;
  readonly logicalRuntimeId: string;
  readonly displayName: string;
  readonly machineInstallationId: string;
  readonly processBootId: string;
  readonly credentialGeneration: number;
  /** "OFFLINE" once heartbeats have stopped. Only a "READY" runtime may claim new work. */
  readonly readiness: RegistrationReadiness;
  readonly resourceVersion: number;
  readonly capabilityRevision: number;
  readonly capabilityAttestation: string;
  readonly platformCode: "MACOS" | "WINDOWS";
  readonly runnerVersion: string;
  readonly agenticRuntimeVersion: string;
  readonly totalSlots: number;
  readonly availableSlots: number;
  readonly tools: readonly RuntimeToolCapability[];
  readonly registeredAt: number;
  readonly lastHeartbeatAt: number | null;
  readonly drainingAt: number | null;
  readonly revokedAt: number | null;
}

export interface RuntimeRegistry {
  /** Checks the two registration headers. A draining registration passes; an ended one does not. */
  authenticate(registrationId: string, credential: string): RuntimeRegistration;
  find(registrationId: string): RuntimeRegistration | undefined;
  /** The latest registration of a logical runtime, which may have ended. */
  latest(logicalRuntimeId: string): RuntimeRegistration | undefined;
  /** The latest registration of each logical runtime: ready ones first, then by last sign of life. */
  list(workspaceId: string, actorId?: string): RuntimeRegistration[];
  /**
   * Where a member's work runs when the request does not come from a desktop: of the computers that are ready, or else of
   * all, the one on which they did something last.
   */
  defaultOf(workspaceId: string, actorId: string): RuntimeRegistration | undefined;
  /**
   * Whether its computer has registered in another workspace since it was last heard of here, which was at `heardAt` at
   * the earliest. One that is still at work here goes on with that beside the other workspace.
   */
  hasMovedOn(registration: RuntimeRegistration, heardAt: number): boolean;
  /** Deletes the runtime with its registrations. A desktop that still runs registers anew. */
  remove(logicalRuntimeId: string): void;
}

export const runtimeRegistry = serviceKey<RuntimeRegistry>("runtimeRegistry");

/** Whose request it is. An assertion is valid only for the member and workspace it was issued for. */
export interface OriginClaimant {
  readonly actorId: string;
  readonly tenantId: string;
  /** May be left out by tenant-scoped operations, which then learn it from the result. */
  readonly workspaceId?: string;
}

export interface OriginAssertions {
  /**
   * Accepts an assertion once and returns the desktop that made the request. Compute `intentDigest` from
   * the received request with `digests.ts`. Call it inside the write's transaction, so that a failed write
   * does not spend it, and after any idempotency lookup, since a retry repeats its assertion.
   */
  consume(
    claimant: OriginClaimant,
    assertion: OriginAssertion | undefined,
    intentDigest: string,
  ): RuntimeRegistration;
}

export const originAssertions = serviceKey<OriginAssertions>("originAssertions");

/** An extension point for whatever leases work to runtimes. A drain ends when all of them count zero. */
export const activeLeaseCounters =
  serviceKey<(registrationId: string, isAway: boolean) => number>("activeLeaseCounters");
