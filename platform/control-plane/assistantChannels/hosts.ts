import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { isLoginSessionOpen } from "../login/sessions.ts";
import type { ControlPlane } from "../module.ts";

/**
 * A desktop asks every 10 seconds whether it still hosts a channel, waits 15 seconds for the answer, and stops
 * without one. So it has stopped this long after its last request.
 */
export const HOST_LEASE_MS = 30_000;

export const hostMigration = `
  CREATE TABLE assistant_channel_hosts (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    provider TEXT NOT NULL,
    session_id TEXT,
    previous_id TEXT,
    handoff_until INTEGER NOT NULL,
    locale TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, provider)
  ) STRICT`;

export const hostCountMigration =
  "ALTER TABLE assistant_channel_hosts ADD COLUMN host_count INTEGER NOT NULL DEFAULT 0";

/** Instead of a desktop's session: its host has disconnected the channel. */
const NO_SESSION = "";

export interface ChannelHost {
  /** The sign-in session of the desktop that hosts the channel; null for the cloud. */
  readonly sessionId: string | null;
  /** The desktop that has to let go until `handoffUntil`. */
  readonly previousId: string | null;
  readonly handoffUntil: number;
  readonly locale: Locale;
  /** Up to this one. */
  readonly hostCount: number;
}

export interface HostCaller extends WorkbenchOwnerScope {
  readonly sessionId: string;
  readonly locale: Locale;
}

/** Who runs each member's channels: one desktop, or the cloud. */
export class ChannelHosts {
  readonly #plane: ControlPlane;
  readonly #startedAt: number;
  /** When a desktop last heard that it is the host. */
  readonly #confirmed = new Map<string, number>();

  constructor(plane: ControlPlane) {
    this.#plane = plane;
    this.#startedAt = plane.now();
  }

  #key({ workspaceId, actorId }: WorkbenchOwnerScope, provider: string, sessionId: string): string {
    return [workspaceId, actorId, provider, sessionId].join("/");
  }

  find(
    { workspaceId, actorId }: WorkbenchOwnerScope,
    provider: AssistantChannelProvider,
  ): ChannelHost | undefined {
    return this.#plane.sql.get`SELECT session_id AS sessionId, previous_id AS previousId,
        handoff_until AS handoffUntil, locale, host_count AS hostCount
      FROM assistant_channel_hosts
      WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND provider = ${provider}` as
      | ChannelHost
      | undefined;
  }

  #save(
    { workspaceId, actorId }: WorkbenchOwnerScope,
    provider: AssistantChannelProvider,
    { sessionId, previousId, handoffUntil, locale, hostCount }: ChannelHost,
  ): void {
    this.#plane.sql.run`INSERT OR REPLACE INTO assistant_channel_hosts
      VALUES (${workspaceId}, ${actorId}, ${provider}, ${sessionId}, ${previousId}, ${handoffUntil}, ${locale},
        ${hostCount})`;
  }

  /** When the host, if it is a desktop, has stopped for certain. */
  #leaseOf(owner: WorkbenchOwnerScope, provider: AssistantChannelProvider, host: ChannelHost): number {
    if (!host.sessionId) return host.handoffUntil;
    const confirmedAt = this.#confirmed.get(this.#key(owner, provider, host.sessionId)) ?? this.#startedAt;
    return Math.max(host.handoffUntil, confirmedAt + HOST_LEASE_MS);
  }

  /**
   * Undefined while nobody hosts the channel, be it that its host has signed out or disconnected it. To ask makes
   * nobody the host.
   */
  read(caller: HostCaller, provider: AssistantChannelProvider): ChannelHost | undefined {
    const host = this.find(caller, provider);
    if (!host || (host.sessionId !== null && !isLoginSessionOpen(this.#plane, host.sessionId)))
      return undefined;
    if (host.sessionId === caller.sessionId) this.#confirm(caller, provider);
    return host;
  }

  #confirm(caller: HostCaller, provider: AssistantChannelProvider): void {
    this.#confirmed.set(this.#key(caller, provider, caller.sessionId), this.#plane.now());
  }

  moveToDesktop(caller: HostCaller, provider: AssistantChannelProvider): ChannelHost {
    const host = this.read(caller, provider);
    const { sessionId, locale } = caller;
    if (host?.sessionId === sessionId) return host;
    // Also one that has signed out may not have heard of it yet.
    const last = this.find(caller, provider);
    const next: ChannelHost = {
      sessionId,
      previousId: host?.sessionId ?? null,
      handoffUntil: last ? this.#leaseOf(caller, provider, last) : 0,
      locale,
      hostCount: (last?.hostCount ?? 0) + 1,
    };
    this.#save(caller, provider, next);
    this.#confirm(caller, provider);
    return next;
  }

  /** Only from the desktop that hosts it, which has stopped before. A hand-off under way goes back instead. */
  moveToCloud(caller: HostCaller, provider: AssistantChannelProvider): ChannelHost {
    const host = this.read(caller, provider) ?? this.moveToDesktop(caller, provider);
    if (host.sessionId !== caller.sessionId) return host;
    const isUnderWay = host.handoffUntil > this.#plane.now();
    const goesBack =
      isUnderWay && host.previousId !== null && isLoginSessionOpen(this.#plane, host.previousId);
    const next: ChannelHost = goesBack
      ? {
          ...host,
          sessionId: host.previousId,
          previousId: null,
          handoffUntil: 0,
          hostCount: host.hostCount - 1,
        }
      : {
          ...host,
          sessionId: null,
          previousId: null,
          locale: caller.locale,
          hostCount: host.hostCount + 1,
        };
    this.#save(caller, provider, next);
    return next;
  }

  /** Its host has disconnected it, and receives nothing any more. */
  release(caller: HostCaller, provider: AssistantChannelProvider, host: ChannelHost): void {
    this.#save(caller, provider, { ...host, sessionId: NO_SESSION, previousId: null });
  }

  /** From where the channel is answered; null while it isn't. */
  placeOf(owner: WorkbenchOwnerScope, provider: AssistantChannelProvider): "CLOUD" | "LOCAL" | null {
    const host = this.find(owner, provider);
    if (!host || host.sessionId === NO_SESSION) return null;
    return host.sessionId === null ? "CLOUD" : "LOCAL";
  }

  /** Then only the member's own wish makes another desktop the host, whatever it has still stored. */
  isReleased(owner: WorkbenchOwnerScope, provider: AssistantChannelProvider): boolean {
    return this.find(owner, provider)?.sessionId === NO_SESSION;
  }

  setLocale(caller: HostCaller, provider: AssistantChannelProvider): void {
    this.#plane.sql.run`UPDATE assistant_channel_hosts SET locale = ${caller.locale}
      WHERE workspace_id = ${caller.workspaceId} AND actor_id = ${caller.actorId} AND provider = ${provider}`;
  }
}
