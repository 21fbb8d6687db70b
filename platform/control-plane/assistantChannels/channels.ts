import {
  messengersAt,
  OFFICIAL_MESSENGERS,
  type FindMessengers,
} from "@corvane/assistant-runtime/channels/addresses.ts";
import type {
  AssistantChannelService,
  ChannelCredentials,
  ChannelIdentity,
} from "@corvane/assistant-runtime/channels/contract.ts";
import {
  DesktopWeComAssistantChannelService,
  DesktopWeixinAssistantChannelService,
  FeishuAssistantChannelService,
} from "@corvane/assistant-runtime/channels/services.ts";
import type {
  AssistantChannelProvider,
  AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { defaultLocale } from "@corvane/localization/locales.ts";
import type { ControlPlane } from "../module.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";
import { requireMembership } from "../workspaces/membership.ts";
import type { ChannelHosts } from "./hosts.ts";
import { exampleMessengers } from "./services.ts";
import { CloudMessageWorkbench } from "./workbench/workbench.ts";

export const credentialMigration = `
  CREATE TABLE assistant_channel_credentials (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    actor_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    provider TEXT NOT NULL,
    credential TEXT NOT NULL,
    PRIMARY KEY (workspace_id, actor_id, provider)
  ) STRICT`;

type Provider = AssistantChannelProvider;

const report = (failure: unknown) =>
  console.error("[control-plane] An assistant's channel could not be reached.", failure);

/** The channels that the cloud hosts, run by the same services as on a desktop. */
export class CloudAssistantChannels {
  readonly #plane: ControlPlane;
  readonly #hosts: ChannelHosts;
  readonly #services = new Map<string, AssistantChannelService>();
  readonly #scans = new Set<string>();
  readonly #timers = new Set<NodeJS.Timeout>();
  readonly workbench: CloudMessageWorkbench;
  readonly #messengers: FindMessengers;
  #isClosed = false;

  constructor(plane: ControlPlane, hosts: ChannelHosts) {
    this.#plane = plane;
    this.#hosts = hosts;
    const [examples] = plane.services(exampleMessengers);
    this.#messengers = async () => (examples ? messengersAt(await examples.origin) : OFFICIAL_MESSENGERS);
    this.workbench = new CloudMessageWorkbench(
      plane,
      (owner, provider) => hosts.find(owner, provider)?.locale ?? defaultLocale,
    );
  }

  #identity(owner: WorkbenchOwnerScope, provider: Provider): ChannelIdentity {
    const { workspaceId, actorId } = owner;
    return {
      status: async () => {
        const host = this.#hosts.find(owner, provider);
        if (host?.sessionId !== null || host.handoffUntil > this.#plane.now() || this.#isClosed)
          throw new Error("ASSISTANT_CHANNEL_HOST_NOT_CLOUD");
        const { tenantId } = requireMembership(this.#plane, { actorId }, workspaceId, "MEMBER");
        return {
          authenticated: true,
          actorId,
          locale: host.locale,
          currentWorkspaceId: workspaceId,
          selectionVersion: 1,
          workspaces: [{ id: workspaceId, tenantId }],
        };
      },
    };
  }

  #credentials<Credential>(
    { workspaceId, actorId }: WorkbenchOwnerScope,
    provider: Provider,
  ): ChannelCredentials<Credential> {
    const plane = this.#plane;
    const { sql } = plane;
    const context = `assistant-channel/${workspaceId}/${actorId}/${provider}`;
    return {
      async load() {
        const row = sql.get`SELECT credential FROM assistant_channel_credentials
          WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND provider = ${provider}`;
        return row && (JSON.parse(openSecret(plane, context, row["credential"] as string)) as Credential);
      },
      async save(_scope, credential) {
        const sealed = sealSecret(plane, context, JSON.stringify(credential));
        sql.run`INSERT OR REPLACE INTO assistant_channel_credentials
          VALUES (${workspaceId}, ${actorId}, ${provider}, ${sealed})`;
      },
      async remove() {
        sql.run`DELETE FROM assistant_channel_credentials
          WHERE workspace_id = ${workspaceId} AND actor_id = ${actorId} AND provider = ${provider}`;
      },
    };
  }

  #service(owner: WorkbenchOwnerScope, provider: Provider): AssistantChannelService {
    const key = [owner.workspaceId, owner.actorId, provider].join("/");
    const known = this.#services.get(key);
    if (known) return known;
    const identity = this.#identity(owner, provider);
    const workbench = this.workbench.channel(owner, provider);
    const messengers = this.#messengers;
    const created =
      provider === "WECOM"
        ? new DesktopWeComAssistantChannelService(
            identity,
            this.#credentials(owner, provider),
            workbench,
            undefined,
            messengers,
          )
        : provider === "WEIXIN"
          ? new DesktopWeixinAssistantChannelService(
              identity,
              this.#credentials(owner, provider),
              workbench,
              messengers,
            )
          : new FeishuAssistantChannelService(
              identity,
              this.#credentials(owner, provider),
              workbench,
              messengers,
            );
    this.#services.set(key, created);
    return created;
  }

  /** Also begins to receive, or does so once the desktop that hosted the channel has let go. */
  async snapshot(owner: WorkbenchOwnerScope, provider: Provider): Promise<AssistantChannelSnapshot> {
    const remaining = (this.#hosts.find(owner, provider)?.handoffUntil ?? 0) - this.#plane.now();
    if (remaining <= 0) return this.#service(owner, provider).snapshot(owner.workspaceId);
    this.#startLater(owner, provider, remaining);
    return { provider, state: "CONNECTING" };
  }

  #startLater(owner: WorkbenchOwnerScope, provider: Provider, delay: number): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      if (this.#hosts.find(owner, provider)?.sessionId === null) this.snapshot(owner, provider).catch(report);
    }, delay);
    this.#timers.add(timer);
  }

  async begin(owner: WorkbenchOwnerScope, provider: Provider): Promise<AssistantChannelSnapshot> {
    const snapshot = await this.#service(owner, provider).beginAuthorization(owner.workspaceId);
    void this.#followScan(owner, provider);
    return snapshot;
  }

  /** Nobody else waits for the scan: desktops only ask for the state. */
  async #followScan(owner: WorkbenchOwnerScope, provider: Provider): Promise<void> {
    const key = [owner.workspaceId, owner.actorId, provider].join("/");
    if (this.#scans.has(key)) return;
    this.#scans.add(key);
    try {
      const service = this.#service(owner, provider);
      while (!this.#isClosed) {
        const { state } = await service.refreshAuthorization(owner.workspaceId, provider);
        if (state !== "AWAITING_SCAN") break;
      }
    } catch (failure) {
      if (!this.#isClosed && this.#hosts.find(owner, provider)?.sessionId === null) report(failure);
    } finally {
      this.#scans.delete(key);
    }
  }

  async verify(owner: WorkbenchOwnerScope, provider: Provider, code: string) {
    const snapshot = await this.#service(owner, provider).refreshAuthorization(
      owner.workspaceId,
      provider,
      code || undefined,
    );
    if (snapshot.state === "AWAITING_SCAN") void this.#followScan(owner, provider);
    return snapshot;
  }

  disconnect(owner: WorkbenchOwnerScope, provider: Provider): Promise<AssistantChannelSnapshot> {
    return this.#service(owner, provider).disconnect(owner.workspaceId);
  }

  /** A desktop runs the channel from now on, which has a bot of its own. */
  async stop(owner: WorkbenchOwnerScope, provider: Provider): Promise<void> {
    const service = this.#service(owner, provider);
    await service.prepareForQuit();
    await service.leave("", this.#hosts.find(owner, provider)?.locale ?? defaultLocale, true);
  }

  /** After a restart. */
  startAll(): void {
    const rows = this.#plane.sql.all`SELECT hosts.workspace_id AS workspaceId, hosts.actor_id AS actorId,
        hosts.provider AS provider, tenant_id AS tenantId
      FROM assistant_channel_hosts AS hosts
        JOIN assistant_channel_credentials USING (workspace_id, actor_id, provider)
        JOIN workspaces ON workspaces.id = hosts.workspace_id
      WHERE session_id IS NULL`;
    for (const row of rows as unknown as (WorkbenchOwnerScope & { readonly provider: Provider })[])
      this.snapshot(row, row.provider).catch(report);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    for (const timer of this.#timers) clearTimeout(timer);
    await Promise.allSettled([...this.#services.values()].map((service) => service.prepareForQuit()));
    await this.workbench.close();
  }
}
