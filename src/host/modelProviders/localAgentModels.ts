import { homedir } from "node:os";
import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import {
  agentBaseUrl,
  DISPLAY_NAMES,
  mayKeepKey,
  OPENAI_COMPATIBLE_PROVIDERS,
  type ModelProviderId,
} from "@corvane/client-sdk/modelProviders/catalog.ts";
import {
  WEB_SEARCH_PROVIDERS,
  type CustomWebSearchConnection,
  type WebSearchProvider,
  type WebSearchService,
} from "@corvane/client-sdk/modelProviders/webSearch.ts";
import {
  isFilledText,
  isRecord,
  isString,
  parseJson,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { ShellSecrets } from "../../../platform/desktop-shell/index.ts";
import type {
  LocalAgentModelInput,
  LocalAgentModels,
  LocalCustomWebSearchInput,
  LocalWebSearchInput,
} from "../../main/modelProviders/localMirror.ts";
import { createSerialQueue } from "../../shared/async/serialQueue.ts";
import { withTimeout } from "../../shared/async/withTimeout.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";
import { sealKey, sealWithKeyFile, unsealKey } from "./sealedKeys.ts";

const CREDENTIAL_INVALID = "DESKTOP_WEB_SEARCH_CREDENTIAL_INVALID";
const CONNECTIONS_INVALID = "DESKTOP_WEB_SEARCH_CONFIGURATION_INVALID";
const CREDENTIAL_LOCKED = "DESKTOP_WEB_SEARCH_CREDENTIAL_LOCKED";
const CUSTOM_FILE = "web-search-custom.json";
const SERVICES_FILE = "web-search-services.json";
const SERVICES_TIMEOUT_MS = 5000;

const SEARCH_KEYS = Object.values(WEB_SEARCH_PROVIDERS).map(({ environmentKey }) => environmentKey);
const LEGACY_LINE = new RegExp(`^\\s*(?:export\\s+)?(?:${SEARCH_KEYS.join("|")})\\s*=`);

/** A stored key may be older than its reference. */
type LocalConnection = Omit<CustomWebSearchConnection, "credentialReference" | "credentialHint"> & {
  readonly credential: string;
  readonly credentialReference?: unknown;
};

const recordOf = (value: unknown): ValueRecord => (isRecord(value) ? value : {});
const isCleanCredential = (value: unknown): value is string =>
  isString(value) && !["\0", "\r", "\n"].some((each) => value.includes(each));
const isLocalConnection = (entry: unknown): entry is LocalConnection =>
  isRecord(entry) &&
  isString(entry["id"]) &&
  isString(entry["baseUrl"]) &&
  isCleanCredential(entry["credential"]);

const isSearchService = (entry: unknown): entry is WebSearchService =>
  isRecord(entry) && isString(entry["id"]) && isString(entry["credentialReference"]);

interface StoredKey {
  readonly id: string;
  readonly credential: string;
  readonly credentialReference?: unknown;
  readonly enabled?: unknown;
}

/** The service that a key is stored for, unless it's gone or has another key. */
const serviceOfKey = (
  services: readonly WebSearchService[] | undefined,
  { id, credentialReference: reference, enabled }: Omit<StoredKey, "credential">,
) =>
  services
    ? services.find(
        (each) => each.id === id && (reference === undefined || each.credentialReference === reference),
      )
    : // All that is known until the workspace has answered once.
      { enabled: enabled !== false };

const isInUse = (...values: Parameters<typeof serviceOfKey>) => serviceOfKey(...values)?.enabled === true;

/** Older versions stored Bocha's key without naming the provider. */
const credentialFileName = (provider: WebSearchProvider) =>
  provider === "BOCHA" ? "web-search.json" : `web-search-${provider.toLowerCase()}.json`;

export const agentHomeDirectory = (environment: NodeJS.ProcessEnv): string =>
  environment["CORVANE_AGENTIC_HOME"] || path.join(homedir(), ".corvane-agentic-cli");

export interface LocalAgentModelStoreOptions {
  /** Holds `config.json`, `.env` and `workspaces`. */
  readonly home: string;
  /** The live table, from which legacy keys are removed. */
  readonly environment: NodeJS.ProcessEnv;
  readonly secrets: ShellSecrets;
  /** Encrypts search keys where the system has no secret store. It must lie outside `home`. */
  readonly keyFile: string;
  /** Lets running programs see new search keys. Never awaited. */
  readonly refreshRuntimeEnvironment?: () => unknown;
  readonly onUnreadableFile?: (code: string) => void;
}

/** Keeps the agent runtime's own model and search configuration in step with what is saved on this desktop. */
export class DesktopLocalAgentModelStore implements LocalAgentModels {
  readonly #options: LocalAgentModelStoreOptions;
  /** Chat and search saves both rewrite `config.json`, so they share one queue. */
  readonly #enqueue = createSerialQueue();

  constructor(options: LocalAgentModelStoreOptions) {
    this.#options = options;
  }

  async listConfigured(): Promise<ReadonlySet<ModelProviderId>> {
    const providers = recordOf((await this.#readConfig())["providers"]);
    return new Set(
      [...OPENAI_COMPATIBLE_PROVIDERS].filter((provider) => {
        const entry = recordOf(providers[provider.toLowerCase()]);
        return isFilledText(entry["baseUrl"]) && isFilledText(entry["defaultModel"]) && this.#hasKey(entry);
      }),
    );
  }

  async synchronize(input: LocalAgentModelInput): Promise<boolean> {
    const { provider, contextWindowTokens, autoCompact, autoCompactThresholdPercent, reasoningEffort } =
      input;
    const model = input.modelId.trim();
    const baseUrl = agentBaseUrl(provider, input.baseUrl);
    if (!OPENAI_COMPATIBLE_PROVIDERS.has(provider) || model === "" || baseUrl === "") return false;
    return this.#enqueue(async () => {
      const config = await this.#readConfig();
      const key = provider.toLowerCase();
      const providers = recordOf(config["providers"]);
      const current = recordOf(providers[key]);
      const credential = input.credential.trim();
      // A stored key must never follow the entry to another server.
      const isSameServer =
        !isFilledText(current["baseUrl"]) || agentBaseUrl(provider, current["baseUrl"]) === baseUrl;
      if (credential === "" && !(isSameServer && this.#hasKey(current))) return false;
      // Conversations use the gateway, so a key that cannot be sealed need not be kept at all.
      const apiKey = await sealKey(this.#options.secrets, credential);
      const excluded = new Set(["", model, ...input.disabledModels.map((name) => name.trim())]);
      // Keys that hold `undefined` are left out of the file.
      const entry = {
        ...current,
        type: "openai-compatible",
        baseUrl,
        defaultModel: model,
        displayName: DISPLAY_NAMES[provider],
        fallbackModels: [...new Set(input.models.map((name) => name.trim()))].filter(
          (name) => !excluded.has(name),
        ),
        contextWindowTokens,
        autoCompact,
        autoCompactThresholdPercent,
        providerKind: provider === "CUSTOM" ? input.compatibilityProfile : provider,
        ...(credential !== "" && { apiKey, apiKeyEnv: undefined }),
      };
      await this.#writeConfig({
        ...config,
        defaultProvider:
          input.isDefault || !isFilledText(config["defaultProvider"]) ? key : config["defaultProvider"],
        providers: { ...providers, [key]: entry },
        modelDefaults: { ...recordOf(config["modelDefaults"]), [key]: model },
        ...(input.isDefault && { modelOptions: { ...recordOf(config["modelOptions"]), reasoningEffort } }),
      });
      return this.#hasKey(entry);
    });
  }

  async synchronizeWebSearch(input: LocalWebSearchInput): Promise<boolean> {
    const { workspaceId, provider = "BOCHA", enabled = true, credentialReference } = input;
    const file = this.#workspaceFile(workspaceId, credentialFileName(provider));
    const typed = input.credential.trim();
    if (!isCleanCredential(typed)) throw new Error(CREDENTIAL_INVALID);
    const hasCredential = await this.#enqueue(async () => {
      const stored = await this.#readCredential(file);
      const key = typed || stored["credential"];
      if (!isFilledText(key)) return false;
      const credential = await this.#sealSearchKey(key);
      await this.#updateWebSettings(({ extractBackend }) => ({
        ...(enabled && { searchBackend: WEB_SEARCH_PROVIDERS[provider].backend }),
        extractBackend: isFilledText(extractBackend) ? extractBackend.trim() : "local",
      }));
      const reference = typed ? credentialReference : stored["credentialReference"];
      await writeFileAtomically(
        file,
        `${JSON.stringify({ credential, enabled, credentialReference: reference })}\n`,
      );
      await this.#removeLegacyEnvironmentCredential();
      return true;
    });
    this.#refresh();
    return hasCredential;
  }

  async synchronizeCustomWebSearch(input: LocalCustomWebSearchInput): Promise<void> {
    const file = this.#workspaceFile(input.workspaceId, CUSTOM_FILE);
    const typed = input.credential?.trim() ?? "";
    if (!isCleanCredential(typed)) throw new Error(CREDENTIAL_INVALID);
    await this.#enqueue(async () => {
      const stored = await this.#readConnections(file);
      const connections: LocalConnection[] = [];
      for (const connection of input.connections) {
        const { id, name, baseUrl, protocol, logo, enabled, modelId, credentialReference } = connection;
        // A stored key must never follow the connection to another server.
        const current = stored.find(
          (each) => each.id === id && URL.parse(each.baseUrl)?.origin === URL.parse(baseUrl)?.origin,
        );
        const own = id === input.connectionId ? typed : "";
        const credential = await this.#sealSearchKey(own || (current?.credential ?? ""));
        connections.push({
          id,
          name,
          baseUrl,
          protocol,
          logo,
          enabled,
          ...(modelId !== undefined && { modelId }),
          credential,
          credentialReference: own ? credentialReference : current?.credentialReference,
        });
      }
      await writeFileAtomically(file, `${JSON.stringify(connections)}\n`);
      if (connections.some(({ enabled, credential }) => enabled && credential !== "")) {
        await this.#updateWebSettings(() => ({ searchBackend: "custom" }));
      }
    });
    this.#refresh();
  }

  async resolveWebSearchCredential(
    workspaceId: string,
    provider: WebSearchProvider = "BOCHA",
    services?: readonly WebSearchService[],
  ): Promise<string | undefined> {
    const file = this.#workspaceFile(workspaceId, credentialFileName(provider));
    await this.#enqueue(() => undefined);
    await this.#removeLegacyEnvironmentCredential();
    const text = await readTextIfPresent(file);
    if (text === undefined) return undefined;
    // A syntax error's message would quote the key.
    const stored = recordOf(parseJson(text));
    if (!isInUse(services, { ...stored, id: provider })) return undefined;
    const credential = isString(stored["credential"]) ? stored["credential"].trim() : "";
    if (credential === "" || !isCleanCredential(credential)) throw new Error(CREDENTIAL_INVALID);
    return this.#unsealSearchKey(credential);
  }

  async resolveCustomWebSearchConnections(
    workspaceId: string,
    services?: readonly WebSearchService[],
  ): Promise<Omit<LocalConnection, "logo">[]> {
    const file = this.#workspaceFile(workspaceId, CUSTOM_FILE);
    await this.#enqueue(() => undefined);
    const usable: Omit<LocalConnection, "logo">[] = [];
    // These become a variable, which has no room for pictures.
    for (const stored of await this.#readConnections(file)) {
      const { credentialReference: _, logo: __, ...connection } = stored;
      const credential = isInUse(services, stored) && (await this.#unsealSearchKey(stored.credential));
      if (credential) usable.push({ ...connection, enabled: true, credential });
    }
    return usable;
  }

  async listSearchKeys(
    workspaceId: string,
    load: () => Promise<readonly WebSearchService[]>,
  ): Promise<readonly string[]> {
    const services = await this.listWebSearchServices(workspaceId, load);
    const ids: string[] = [];
    for (const key of await this.#enqueue(() => this.#storedKeys(workspaceId)))
      if (serviceOfKey(services, key) && (await this.#unsealSearchKey(key.credential))) ids.push(key.id);
    return ids;
  }

  /** Offline, the last answer holds. Before the first one, what is stored here is all that is known. */
  async listWebSearchServices(
    workspaceId: string,
    load: () => Promise<readonly WebSearchService[]>,
  ): Promise<readonly WebSearchService[] | undefined> {
    const file = this.#workspaceFile(workspaceId, SERVICES_FILE);
    const loaded = await withTimeout(load(), SERVICES_TIMEOUT_MS, "TIMEOUT").catch(() => undefined);
    return this.#enqueue(async () => {
      const last = parseJson((await readTextIfPresent(file)) ?? "");
      const known = Array.isArray(last) && last.every(isSearchService) ? last : undefined;
      if (!loaded || JSON.stringify(loaded) === JSON.stringify(known)) return known;
      await this.#referToKeys(workspaceId, loaded);
      const hasMoved = await this.#followEndpoints(workspaceId, loaded);
      const keys = await this.#storedKeys(workspaceId);
      await writeFileAtomically(file, `${JSON.stringify(loaded)}\n`);
      // The host program still has what it was started with.
      if (hasMoved || keys.some((key) => isInUse(known, key) !== isInUse(loaded, key))) this.#refresh();
      return loaded;
    });
  }

  async #storedKeys(workspaceId: string): Promise<StoredKey[]> {
    const keys: object[] = await this.#readConnections(this.#workspaceFile(workspaceId, CUSTOM_FILE));
    for (const id of Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[])
      keys.push({
        ...(await this.#readCredential(this.#workspaceFile(workspaceId, credentialFileName(id)))),
        id,
      });
    return keys.filter((key): key is StoredKey => "credential" in key && isFilledText(key.credential));
  }

  /** A key that older versions have stored is that of the service as it is now, and nobody's if that is gone. */
  async #referToKeys(workspaceId: string, services: readonly WebSearchService[]): Promise<void> {
    const referenceOf = (id: string) => services.find((each) => each.id === id)?.credentialReference ?? "";
    for (const provider of Object.keys(WEB_SEARCH_PROVIDERS) as WebSearchProvider[]) {
      const file = this.#workspaceFile(workspaceId, credentialFileName(provider));
      const stored = await this.#readCredential(file);
      if (isFilledText(stored["credential"]) && stored["credentialReference"] === undefined)
        await writeFileAtomically(
          file,
          `${JSON.stringify({ ...stored, credentialReference: referenceOf(provider) })}\n`,
        );
    }
    const file = this.#workspaceFile(workspaceId, CUSTOM_FILE);
    const stored = await this.#readConnections(file);
    const connections = stored.map((each) => ({ credentialReference: referenceOf(each.id), ...each }));
    if (stored.some(({ credentialReference }) => credentialReference === undefined))
      await writeFileAtomically(file, `${JSON.stringify(connections)}\n`);
  }

  /** Other computers may have changed how a service is reached. Its key stays with its server. */
  async #followEndpoints(workspaceId: string, services: readonly WebSearchService[]): Promise<boolean> {
    const file = this.#workspaceFile(workspaceId, CUSTOM_FILE);
    const stored = await this.#readConnections(file);
    const connections = stored.map((each) => {
      const endpoint = services.find(
        ({ id, credentialReference }) => id === each.id && credentialReference === each.credentialReference,
      )?.endpoint;
      if (!endpoint || !mayKeepKey([each.baseUrl], [endpoint.baseUrl])) return each;
      const { baseUrl, protocol, modelId } = endpoint;
      const { modelId: _, ...kept } = each;
      return { ...kept, baseUrl, protocol, ...(modelId && { modelId }) };
    });
    if (isDeepStrictEqual(connections, stored)) return false;
    await writeFileAtomically(file, `${JSON.stringify(connections)}\n`);
    return true;
  }

  async #readCredential(file: string): Promise<ValueRecord> {
    return recordOf(parseJson((await readTextIfPresent(file)) ?? "{}"));
  }

  /** Searching needs this copy, so it is kept even without a secret store. */
  async #sealSearchKey(key: string): Promise<string> {
    return (await sealKey(this.#options.secrets, key)) ?? sealWithKeyFile(this.#options.keyFile, key);
  }

  /** A locked secret store costs a conversation its search, not its start. */
  async #unsealSearchKey(stored: string): Promise<string | undefined> {
    try {
      return await unsealKey(this.#options.secrets, this.#options.keyFile, stored);
    } catch {
      this.#options.onUnreadableFile?.(CREDENTIAL_LOCKED);
      return undefined;
    }
  }

  /** A damaged file must block neither conversations nor the save that replaces it. */
  async #readConnections(file: string): Promise<LocalConnection[]> {
    const entries = parseJson((await readTextIfPresent(file)) ?? "[]");
    if (Array.isArray(entries) && entries.every(isLocalConnection)) return entries;
    this.#options.onUnreadableFile?.(CONNECTIONS_INVALID);
    return [];
  }

  #hasKey({ apiKey, apiKeyEnv }: ValueRecord): boolean {
    return (
      isFilledText(apiKey) ||
      (isFilledText(apiKeyEnv) && isFilledText(this.#options.environment[apiKeyEnv.trim()]))
    );
  }

  #workspaceFile(workspaceId: string, name: string): string {
    const id = workspaceId.trim();
    if (!/^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(id))
      throw new Error("DESKTOP_WEB_SEARCH_WORKSPACE_ID_INVALID");
    return path.join(this.#options.home, "workspaces", id, name);
  }

  async #readConfig(): Promise<ValueRecord> {
    const config = parseJson((await readTextIfPresent(path.join(this.#options.home, "config.json"))) ?? "{}");
    if (!isRecord(config)) throw new Error("DESKTOP_LOCAL_AGENT_MODEL_CONFIG_INVALID");
    return config;
  }

  #writeConfig(config: ValueRecord): Promise<void> {
    return writeFileAtomically(
      path.join(this.#options.home, "config.json"),
      `${JSON.stringify(config, null, 2)}\n`,
    );
  }

  async #updateWebSettings(change: (web: ValueRecord) => ValueRecord): Promise<void> {
    const config = await this.#readConfig();
    const web = recordOf(config["web"]);
    await this.#writeConfig({ ...config, web: { ...web, ...change(web) } });
  }

  /** Older versions kept search keys for all workspaces at once. */
  async #removeLegacyEnvironmentCredential(): Promise<void> {
    for (const key of SEARCH_KEYS) delete this.#options.environment[key];
    const file = path.join(this.#options.home, ".env");
    const lines = ((await readTextIfPresent(file)) ?? "").split(/\r\n?|\n/);
    const kept = lines.filter((line) => !LEGACY_LINE.test(line));
    if (kept.length === lines.length) return;
    while (kept.at(-1) === "") kept.pop();
    await writeFileAtomically(file, kept.map((line) => `${line}\n`).join(""));
  }

  #refresh(): void {
    Promise.resolve()
      .then(this.#options.refreshRuntimeEnvironment)
      .catch(() => undefined);
  }
}
