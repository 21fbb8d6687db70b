/*
 * Keeps one connection per owner and provider, each with its own directory and state file, and
 * moves it through installing, authorising, use and removal. `start` saves a first state and
 * leaves the provider's installer running in the background, and callers follow it through `poll`
 * or `list`. Before a tool is handed out for use, the stored state, the authorisation where the
 * provider has a check, and the executable are checked again. The map of running installs ties
 * these together: a state that says an install is under way counts only while that map has an
 * entry for it.
 */
import { randomUUID } from "node:crypto";
import path from "node:path";
import {
  MCP_PROVIDER_NOT_CONFIGURED,
  type LocalMcpProviderId,
  type ManagedConnectionView,
} from "@corvane/client-sdk/connectors/managed.ts";
import type {
  McpConnectorInput,
  McpConnectorRecord,
  McpConnectorVersion,
} from "@corvane/client-sdk/connectors/records.ts";
import type { ConnectorOwner, LocalConnections } from "../../../main/connectors/ports.ts";
import type { LocalConnectedSkill } from "../../../main/skills/ports.ts";
import {
  ACCESS_DENIED,
  AUTH_REQUIRED,
  fail,
  HOST_REQUIRED,
  INSTALL_INTERRUPTED,
  VERSION_CONFLICT,
} from "./codes.ts";
import { commandRunner } from "./command.ts";
import { ManagedConnection } from "./connection.ts";
import { childEnvironment } from "./environment.ts";
import { ManagedInstallTask, NO_AUTHORIZATION } from "./installTask.ts";
import type { ManagedOptions } from "./options.ts";
import type { Connected, Provider, ProviderContext, Verified } from "./provider.ts";
import { feishuProvider } from "./providers/feishu.ts";
import { trainProvider } from "./providers/train.ts";
import { wecomProvider, wecomRecord } from "./providers/wecom.ts";
import { zsxqProvider } from "./providers/zsxq.ts";
import { connectionsFolder, isHexId, verifyFile, viewOf, type ManagedConnectionState } from "./state.ts";

/**
 * `list` and the lookups by connection id go through the providers in this order.
 */
const PROVIDER_IDS = ["12306-mcp", "feishu-cli", "wecom-mcp", "zsxq-cli"] as const;

const createProviders = (context: ProviderContext) => ({
  "12306-mcp": trainProvider(context),
  "feishu-cli": feishuProvider(context),
  "wecom-mcp": wecomProvider(context),
  "zsxq-cli": zsxqProvider(context),
});

/**
 * Judges the stored state alone. After a crash it can still say so with nothing running, so
 * callers also look in `#running`.
 */
const isUnderWay = ({ state }: ManagedConnectionState) =>
  state === "installing" || state === "verifying" || state === "awaiting_authorization";

/** Installs, authorises and removes the connectors that run on this desktop, separately for every owner. */
export class ManagedLocalConnectors implements LocalConnections {
  readonly #context: ProviderContext;
  readonly #providers: ReturnType<typeof createProviders>;
  /** By directory. */
  readonly #connections = new Map<string, ManagedConnection>();
  /**
   * An entry lasts from `start` until the install has settled, including the recording of a
   * failure. The key is the connection object, which works because `#connection` returns the same
   * object for the same directory.
   */
  readonly #running = new Map<ManagedConnection, { task: ManagedInstallTask; done: Promise<void> }>();

  constructor(options: ManagedOptions) {
    // Commands get a reduced environment from the start, so no provider has to filter it.
    this.#context = { ...options, run: commandRunner(childEnvironment(options.environment)) };
    this.#providers = createProviders(this.#context);
  }

  async list(owner: ConnectorOwner): Promise<ManagedConnectionView[]> {
    const views = await Promise.all((await this.#all(owner)).map((each) => this.#refresh(each)));
    // An unoffered provider shows as not configured unless it has a view in some state other than
    // `not_connected`. A connected, failed or waiting one therefore stays visible and can still be
    // removed.
    const unavailable = (this.#context.unoffered ?? [])
      .filter((id) => !views.some(({ providerId, state }) => providerId === id && state !== "not_connected"))
      .map((providerId) => ({
        providerId,
        state: "not_connected" as const,
        errorCode: MCP_PROVIDER_NOT_CONFIGURED,
      }));
    // Drops the stored `not_connected` view of such a provider, which would otherwise be listed
    // twice.
    const hidden = new Set<string>(unavailable.map(({ providerId }) => providerId));
    return [...views.filter(({ providerId }) => !hidden.has(providerId)), ...unavailable];
  }

  async owns(owner: ConnectorOwner, id: string): Promise<boolean> {
    return (await this.#all(owner)).some(({ state }) => state.connectionId === id);
  }

  async poll(owner: ConnectorOwner, id: string): Promise<ManagedConnectionView> {
    return this.#refresh(await this.#owned(owner, id));
  }

  /** Returns as soon as the install has begun. */
  async start(owner: ConnectorOwner, providerId: LocalMcpProviderId): Promise<ManagedConnectionView> {
    const connection = this.#connection(owner, providerId);
    return connection.lifecycle(async () => {
      const running = this.#running.get(connection);
      const state = await connection.read();
      // Both conditions are needed. A waiting state without a running install is left over from an
      // earlier run and must be installed anew, and a running one may already have saved its final
      // state.
      if (state && running && isUnderWay(state)) return viewOf(state);
      if (state?.state === "connected") {
        // Throws when the executable has changed, so `start` rejects instead of silently replacing
        // it. A connection that is intact but no longer authorised goes on to a new install.
        await verifyFile(state);
        if (await this.#isUsable({ owner, connection, state })) return viewOf(state);
      }
      // An install that has saved its failure may still be closing its page. Waiting here keeps
      // two installers from working in one directory.
      await running?.done;
      // The id is kept across reinstalls, so references to the connection stay valid. The server
      // id is carried along for the same reason.
      const connectionId = state?.connectionId ?? randomUUID();
      const initial = { providerId, connectionId, state: "installing", serverId: state?.serverId } as const;
      const task = new ManagedInstallTask(this.#context, owner, connection, initial);
      const saved = task.save({});
      // The first catch records what the installer threw, and the second reports it when even that
      // can't be saved, so `done` is fit to be awaited without handling. The entry is removed
      // before `done` settles, so whoever waits for it finds the map up to date.
      const done = saved
        .then(() => this.#providers[providerId].install(task))
        .catch((failure: unknown) => task.recordFailure(failure))
        .catch(this.#context.reportFailure)
        .finally(() => this.#running.delete(connection));
      connection.forget();
      this.#running.set(connection, { task, done });
      // Waits for the first write alone. If that fails, `start` rejects, as there would be nothing
      // for `poll` to find.
      await saved;
      return viewOf(initial);
    });
  }

  async disconnect(owner: ConnectorOwner, id: string): Promise<void> {
    const { connection } = await this.#owned(owner, id);
    await connection.lifecycle(async () => {
      const running = this.#running.get(connection);
      // The cancellation must come before the wait, or the disconnect would hang until the user
      // answers the page. Waiting for `done` before the state is changed keeps a late write of the
      // installer from bringing the connection back.
      running?.task.cancel();
      await running?.task.closeAuthorization();
      await running?.done;
      // First, so that a failing sign-out can't leave the tool usable.
      const state = await connection.update(() => ({ ...NO_AUTHORIZATION, state: "not_connected" }));
      connection.forget();
      if (state) await this.#providerOf(connection).signOut({ owner, connection, state });
    });
  }

  workbenchConnectors(owner: ConnectorOwner): Promise<McpConnectorRecord[]> {
    return this.#fromUsable(owner, ["zsxq-cli", "wecom-mcp"], async (use) =>
      use.state.providerId === "zsxq-cli" ? this.#providers["zsxq-cli"].record(use) : wecomRecord(use),
    );
  }

  connectedSkills(owner: ConnectorOwner): Promise<LocalConnectedSkill[]> {
    // A provider without a skill yields undefined, which `#fromUsable` leaves out.
    return this.#fromUsable(owner, ["feishu-cli", "wecom-mcp", "zsxq-cli"], async (use) =>
      this.#providerOf(use.connection).skill?.({ ...use, executable: await verifyFile(use.state) }),
    );
  }

  async saveToolSettings(owner: ConnectorOwner, value: McpConnectorInput, current: McpConnectorVersion) {
    return this.#use(owner, "zsxq-cli", current.id, async (use) => {
      const { connection } = use;
      // Nothing is awaited between this check and the line that sets the flag, so of two saves at
      // once the second is refused. Without the flag both could read the same version and one
      // would overwrite the other.
      if (connection.isSavingToolSettings) fail(VERSION_CONFLICT);
      connection.isSavingToolSettings = true;
      return this.#providers["zsxq-cli"]
        .saveToolSettings(use, value, current.version)
        .finally(() => (connection.isSavingToolSettings = false));
    });
  }

  async resolveTrain(owner: ConnectorOwner, id: string) {
    const state = await this.#connection(owner, "12306-mcp").read();
    // This one goes by the server id, unlike the other resolvers, which take the connection id. A
    // mismatch or a missing connection fails instead of giving undefined.
    if (state?.state !== "connected" || state.serverId !== id) fail(HOST_REQUIRED);
    return this.#providers["12306-mcp"].resolve(await verifyFile(state));
  }

  resolveZsxq(owner: ConnectorOwner, id: string) {
    // The provider's function is passed on without its object, so it must not rely on `this`. The
    // same goes for the functions passed below.
    return this.#use(owner, "zsxq-cli", id, this.#providers["zsxq-cli"].resolve);
  }

  resolveWecom(owner: ConnectorOwner, id: string) {
    return this.#use(owner, "wecom-mcp", id, this.#providers["wecom-mcp"].resolve);
  }

  discoverFeishuTools(owner: ConnectorOwner, id: string) {
    return this.#use(owner, "feishu-cli", id, this.#providers["feishu-cli"].discover);
  }

  discoverZsxqTools(owner: ConnectorOwner, id: string) {
    return this.#use(owner, "zsxq-cli", id, this.#providers["zsxq-cli"].discover);
  }

  discoverWecomTools(owner: ConnectorOwner, id: string) {
    return this.#use(owner, "wecom-mcp", id, this.#providers["wecom-mcp"].discover);
  }

  /** Saves nothing: the next start of the application finds the installs interrupted. */
  async dispose(): Promise<void> {
    // A copy, since entries remove themselves from the map while they are waited for. The
    // cancellations all go out before the first wait, so the installs end side by side.
    const running = [...this.#running.values()];
    for (const { task } of running) task.cancel();
    await Promise.all(running.map(({ done }) => done));
  }

  #connection(owner: ConnectorOwner, providerId: LocalMcpProviderId) {
    // The ids become parts of a path, so anything that isn't a hex id is refused before the path
    // is built.
    if (![owner.tenantId, owner.workspaceId, owner.actorId].every(isHexId)) fail(ACCESS_DENIED);
    const { root, reportFailure } = this.#context;
    const directory = path.join(connectionsFolder(root, owner), providerId);
    // Reusing the object matters for more than speed: its lifecycle, its mark of authorisation and
    // its saving flag work only if the callers share it.
    const connection =
      this.#connections.get(directory) ?? new ManagedConnection(directory, providerId, reportFailure);
    this.#connections.set(directory, connection);
    return connection;
  }

  #providerOf({ providerId }: ManagedConnection): Provider {
    return this.#providers[providerId as LocalMcpProviderId];
  }

  async #find(owner: ConnectorOwner, providerId: LocalMcpProviderId): Promise<Connected | undefined> {
    const connection = this.#connection(owner, providerId);
    const state = await connection.read();
    return state && { owner, connection, state };
  }

  async #all(owner: ConnectorOwner): Promise<Connected[]> {
    const found = await Promise.all(PROVIDER_IDS.map((id) => this.#find(owner, id)));
    return found.filter((each) => each !== undefined);
  }

  async #owned(owner: ConnectorOwner, id: string): Promise<Connected> {
    // `fail` throws, so an unknown id and the id of another owner end in the same refusal.
    return (await this.#all(owner)).find(({ state }) => state.connectionId === id) ?? fail(ACCESS_DENIED);
  }

  async #isUsable(use: Connected): Promise<boolean> {
    if (use.state.state !== "connected") return false;
    const provider = this.#providerOf(use.connection);
    // Without a check of its own, a provider is usable as soon as it is stored as connected.
    if (!provider.checkAuthorization) return true;
    // The executable is verified inside the callback, right before the tool is run, so a changed
    // file is not started to ask about its account.
    return use.connection.isAuthorized(async () =>
      provider.checkAuthorization?.({ ...use, executable: await verifyFile(use.state) }),
    );
  }

  /** Notices an expired authorisation, and an install that a quit or a crash has cut off. */
  async #refresh(use: Connected): Promise<ManagedConnectionView> {
    const { connection, state } = use;
    if (await this.#isUsable(use)) return viewOf(state);
    // Decides on the state as stored now, because the check above takes time and an install may
    // have moved on. For example, `awaiting_authorization` with no entry in `#running` becomes
    // `failed` and loses its link, while the same state with an entry is left alone.
    const latest = await connection.update((stored) =>
      isUnderWay(stored) && !this.#running.has(connection)
        ? { state: "failed", errorCode: INSTALL_INTERRUPTED, authorizationUrl: undefined }
        : undefined,
    );
    return viewOf(latest ?? state);
  }

  /** Nothing when the id is not this provider's connection. */
  async #use<Result>(
    owner: ConnectorOwner,
    providerId: LocalMcpProviderId,
    id: string,
    action: (use: Verified) => Promise<Result>,
  ): Promise<Result | undefined> {
    const use = await this.#find(owner, providerId);
    if (use?.state.connectionId !== id) return undefined;
    // The id is known to be right here, so the caller gets an error it can act on rather than
    // undefined.
    if (!(await this.#isUsable(use))) fail(AUTH_REQUIRED);
    return action({ ...use, executable: await verifyFile(use.state) });
  }

  /** These lists are part of larger ones, so a connector that fails costs only its own entry. */
  async #fromUsable<Entry>(
    owner: ConnectorOwner,
    providerIds: readonly LocalMcpProviderId[],
    entryOf: (use: Connected) => Promise<Entry | undefined>,
  ): Promise<Entry[]> {
    // Each lookup has its own catch, so one rejection is reported and becomes undefined instead of
    // failing the whole `Promise.all`. The remaining entries keep the order of `providerIds`.
    const entries = providerIds.map((providerId) =>
      this.#find(owner, providerId)
        .then(async (use) => (use && (await this.#isUsable(use)) ? entryOf(use) : undefined))
        .catch((failure: unknown) => {
          this.#context.reportFailure(failure);
          return undefined;
        }),
    );
    return (await Promise.all(entries)).filter((entry) => entry !== undefined);
  }
}
