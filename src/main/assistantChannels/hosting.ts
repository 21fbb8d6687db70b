/*
 * Asks the control plane over HTTP which side hosts a workspace's channel, and refuses an identity
 * to a local channel that may not run yet. Reads and commands share one request method, which
 * checks provider and workspace before it sends something. A read through readSnapshot keeps its
 * result in an async context, where an identity check caused by the reader can take it once in
 * place of a second request. Without such a result, the identity check asks the control plane
 * itself.
 */
import { AsyncLocalStorage } from "node:async_hooks";
import type { ChannelAuthState, ChannelIdentity } from "@corvane/assistant-runtime/channels/contract.ts";
import {
  ASSISTANT_CHANNEL_PROVIDERS,
  type AssistantChannelCommand,
  type AssistantChannelProvider,
  type AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";

export interface ChannelSession {
  status(): Promise<ChannelAuthState>;
  loadAccessToken(): Promise<string>;
}

/**
 * The time runs from just before the fetch, after the access token has been loaded, and also
 * covers reading the body.
 */
const TIMEOUT_MS = 15_000;

/** What a read has learned, for the first identity check that it causes. */
interface ReadContext {
  readonly state: ChannelAuthState;
  readonly workspaceId: string;
  readonly provider: AssistantChannelProvider;
  readonly snapshot: AssistantChannelSnapshot;
  /**
   * Goes off with the first take or with the end of the read, so work that outlives the reader
   * can't use an old answer.
   */
  isAvailable: boolean;
}

const workspaceOf = (state: ChannelAuthState, workspaceId: string | undefined) =>
  state.authenticated ? state.workspaces.find(({ id }) => id === workspaceId) : undefined;

/** Asks the control plane who runs a workspace's channels, and tells it to change that. */
export class DesktopAssistantChannelHostingClient {
  readonly #baseUrl: URL;
  readonly #session: ChannelSession;
  readonly #fetch: typeof fetch;
  readonly #reads = new AsyncLocalStorage<ReadContext>();

  constructor(
    baseUrl: string,
    session: ChannelSession,
    fetchImpl: typeof fetch = (...request) => globalThis.fetch(...request),
  ) {
    this.#baseUrl = new URL(baseUrl);
    if (this.#baseUrl.protocol !== "https:" && this.#baseUrl.protocol !== "http:")
      throw new Error("ASSISTANT_API_URL_INVALID");
    this.#session = session;
    this.#fetch = fetchImpl;
  }

  snapshot(workspaceId: string, provider: AssistantChannelProvider): Promise<AssistantChannelSnapshot> {
    return this.#request(workspaceId, provider);
  }

  /** With the state of an earlier moment, the command also reaches a workspace that the user has left since. */
  command(
    workspaceId: string,
    provider: AssistantChannelProvider,
    command: AssistantChannelCommand,
    state?: ChannelAuthState,
  ): Promise<AssistantChannelSnapshot> {
    return this.#request(workspaceId, provider, command, state);
  }

  async readSnapshot<Result>(
    workspaceId: string,
    provider: AssistantChannelProvider,
    reader: (snapshot: AssistantChannelSnapshot) => Promise<Result>,
  ): Promise<Result> {
    // One state serves both the request and the context, so a later check is compared with exactly
    // what the request was made for.
    const state = await this.#session.status();
    const snapshot = await this.#request(workspaceId, provider, undefined, state);
    const read: ReadContext = { state, workspaceId, provider, snapshot, isAvailable: true };
    try {
      // Whatever the reader calls or awaits sees this context; reads that run side by side each
      // have their own.
      return await this.#reads.run(read, reader, snapshot);
    } finally {
      read.isAvailable = false;
    }
  }

  takeSnapshotForIdentity(
    state: ChannelAuthState,
    provider: AssistantChannelProvider,
  ): AssistantChannelSnapshot | undefined {
    const read = this.#reads.getStore();
    if (!read?.isAvailable) return undefined;
    // Used up even if the comparison below fails, so the next check in the same read makes its own
    // request.
    read.isAvailable = false;
    const { state: before, workspaceId } = read;
    // A change of user, workspace, selection or tenant since the read rules the snapshot out. With
    // selectionVersion 1 at the read and 2 now, the result is undefined and the caller asks again.
    const isSame =
      state.authenticated &&
      before.authenticated &&
      read.provider === provider &&
      state.currentWorkspaceId === workspaceId &&
      state.actorId === before.actorId &&
      state.selectionVersion === before.selectionVersion &&
      workspaceOf(state, workspaceId)?.tenantId === workspaceOf(before, workspaceId)?.tenantId;
    return isSame ? read.snapshot : undefined;
  }

  async #request(
    workspaceId: string,
    provider: AssistantChannelProvider,
    command?: AssistantChannelCommand,
    given?: ChannelAuthState,
  ): Promise<AssistantChannelSnapshot> {
    if (!ASSISTANT_CHANNEL_PROVIDERS.includes(provider)) throw new Error("ASSISTANT_PROVIDER_INVALID");
    // This state supplies the tenant and the workspace check; the access token comes from the
    // session at the time of the request.
    const state = given ?? (await this.#session.status());
    const workspace = workspaceOf(state, workspaceId);
    if (!workspace || !state.authenticated || state.currentWorkspaceId !== workspaceId)
      throw new Error("ASSISTANT_WORKSPACE_DENIED");
    // Encoded, so that an id with a slash in it stays one segment of the path.
    const [tenant, id] = [workspace.tenantId, workspaceId].map(encodeURIComponent);
    const url = new URL(
      `/v1/tenants/${tenant}/workspaces/${id}/assistant-channels/${provider}`,
      this.#baseUrl,
    );
    const response = await this.#fetch(url, {
      method: command ? "POST" : "GET",
      headers: {
        Authorization: `Bearer ${await this.#session.loadAccessToken()}`,
        ...(command && { "Content-Type": "application/json" }),
      },
      ...(command && { body: JSON.stringify(command) }),
      cache: "no-store",
      redirect: "error",
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!response.ok) {
      // The body isn't read on this path; cancelling it lets go of the connection.
      await response.body?.cancel();
      throw new Error(`ASSISTANT_CHANNEL_REQUEST_FAILED:${response.status}`);
    }
    return (await response.json()) as AssistantChannelSnapshot;
  }
}

/** Refuses a local channel that this desktop doesn't host, or doesn't host yet. */
export function localAssistantChannelIdentity(
  session: Pick<ChannelSession, "status">,
  hosting: Pick<DesktopAssistantChannelHostingClient, "snapshot" | "takeSnapshotForIdentity">,
  provider: AssistantChannelProvider,
  isPending: (workspaceId: string, provider: AssistantChannelProvider) => boolean,
): ChannelIdentity {
  return {
    async status() {
      const state = await session.status();
      // Without a user or a workspace there is no host to ask about, so the state goes back
      // unchanged.
      if (!state.authenticated || state.currentWorkspaceId === undefined) return state;
      const { executionHost, handoffUntil = 0 } =
        hosting.takeSnapshotForIdentity(state, provider) ??
        (await hosting.snapshot(state.currentWorkspaceId, provider));
      const isLocal = executionHost === "LOCAL" || isPending(state.currentWorkspaceId, provider);
      // A pending hand-off passes although the cloud still hosts, because the new code has to be
      // fetched here. A lease blocks both cases: with handoffUntil five seconds ahead the check
      // throws, and from that moment on it passes.
      if (!isLocal || handoffUntil > Date.now()) throw new Error("ASSISTANT_CHANNEL_HOST_NOT_LOCAL");
      return state;
    },
  };
}
