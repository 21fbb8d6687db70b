import { setTimeout as sleep } from "node:timers/promises";
import type { ChannelAuthState, ChannelCredentials } from "@corvane/assistant-runtime/channels/contract.ts";
import { assistantChannelCredentialScope } from "@corvane/assistant-runtime/channels/owner.ts";
import type {
  AssistantChannelProvider,
  AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { DesktopAssistantChannelHostingClient } from "./hosting.ts";

type Hosting = Pick<DesktopAssistantChannelHostingClient, "snapshot" | "command">;

/** The user wants this desktop to host a channel, which the cloud hosts until a new code has been scanned. */
interface Selection {
  readonly workspaceId: string;
  readonly scope: string;
  readonly state: ChannelAuthState;
  readonly cancelled: AbortController;
}

/** Both sides' clocks, and the other side's last request, need a moment. */
export const HANDOFF_MARGIN_MS = 100;

const cancelled = () => new Error("ASSISTANT_CHANNEL_HANDOFF_CANCELLED");

/** Brings a channel from the cloud to this desktop, so that one of them hosts it and never both. */
export class DesktopAssistantChannelHandoff {
  readonly #hosting: Hosting;
  readonly #selections = new Map<AssistantChannelProvider, Selection>();
  /** Whose wait for the cloud's lease is under way. */
  readonly #saving = new Set<AssistantChannelProvider>();
  /** Hand-offs that failed after the cloud had let go, and could not be handed back yet. */
  readonly #owed = new Map<AssistantChannelProvider, Selection>();

  constructor(hosting: Hosting) {
    this.#hosting = hosting;
  }

  select(workspaceId: string, provider: AssistantChannelProvider, state: ChannelAuthState): void {
    const scope = assistantChannelCredentialScope(workspaceId, state);
    this.cancel(provider);
    this.#selections.set(provider, { workspaceId, scope, state, cancelled: new AbortController() });
  }

  isPending(workspaceId: string, provider: AssistantChannelProvider): boolean {
    return this.#selections.get(provider)?.workspaceId === workspaceId;
  }

  /** Its credential is stored, and nothing receives until the lease is over. */
  isSaving(provider: AssistantChannelProvider): boolean {
    return this.#saving.has(provider);
  }

  cancel(provider: AssistantChannelProvider): void {
    this.#selections.get(provider)?.cancelled.abort();
    this.#selections.delete(provider);
  }

  cancelAll(): void {
    for (const provider of this.#selections.keys()) this.cancel(provider);
  }

  async save<Credential>(
    provider: AssistantChannelProvider,
    scope: string,
    credential: Credential,
    store: Pick<ChannelCredentials<Credential>, "save" | "remove">,
  ): Promise<void> {
    const selection = this.#selections.get(provider);
    await store.save(scope, credential);
    if (!selection) return;
    if (selection.scope !== scope || this.#selections.get(provider) !== selection) {
      await store.remove(scope);
      throw cancelled();
    }
    this.#saving.add(provider);
    try {
      await this.#takeOver(provider, selection);
      this.#selections.delete(provider);
    } catch (failure) {
      // First: without the credential nobody would answer.
      await this.#handBack(provider, selection);
      await store.remove(scope);
      throw failure;
    } finally {
      this.#saving.delete(provider);
    }
  }

  async #takeOver(provider: AssistantChannelProvider, selection: Selection): Promise<void> {
    const { workspaceId, state, cancelled: abort } = selection;
    const requireCurrent = () => {
      if (this.#selections.get(provider) !== selection) throw cancelled();
    };
    const command = { operation: "host", executionHost: "LOCAL" } as const;
    const { executionHost, handoffUntil = 0 } = await this.#hosting.command(
      workspaceId,
      provider,
      command,
      state,
    );
    requireCurrent();
    if (executionHost !== "LOCAL") throw new Error("ASSISTANT_CHANNEL_HANDOFF_FAILED");
    const delay = Math.max(0, handoffUntil - Date.now() + HANDOFF_MARGIN_MS);
    await sleep(delay, undefined, { signal: abort.signal }).catch(() => undefined);
    requireCurrent();
  }

  async #handBack(provider: AssistantChannelProvider, selection: Selection): Promise<void> {
    const { workspaceId, state } = selection;
    try {
      await this.#hosting.command(
        workspaceId,
        provider,
        { operation: "host", executionHost: "CLOUD" },
        state,
      );
      this.#owed.delete(provider);
    } catch {
      this.#owed.set(provider, selection);
    }
  }

  isOwed(workspaceId: string, provider: AssistantChannelProvider): boolean {
    return this.#owed.get(provider)?.workspaceId === workspaceId;
  }

  /** The user has decided anew. */
  settle(provider: AssistantChannelProvider): void {
    this.#owed.delete(provider);
  }

  async restoreCloudHost(
    workspaceId: string,
    provider: AssistantChannelProvider,
  ): Promise<AssistantChannelSnapshot> {
    const remote = await this.#hosting.snapshot(workspaceId, provider);
    const restored =
      remote.executionHost === "CLOUD"
        ? remote
        : await this.#hosting.command(workspaceId, provider, { operation: "host", executionHost: "CLOUD" });
    this.#owed.delete(provider);
    return restored;
  }
}
