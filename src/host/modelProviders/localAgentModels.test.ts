/*
 * Tests DesktopLocalAgentModelStore on real temporary folders with a fake keyring. Each test calls
 * setUp for a home of its own, saves chat or search settings, and then checks both what the store
 * resolves and what is on disk. A second store from `restart` shows what survives without memory,
 * and the calls of refreshRuntimeEnvironment show which changes ask for a new environment. Lists
 * from listWebSearchServices are passed on to the resolve methods, which withhold keys according
 * to them.
 */
import { readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { FIXED_BASE_URLS } from "@corvane/client-sdk/modelProviders/catalog.ts";
import type { WebSearchService } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { expect, test, vi } from "vitest";
import { Secrets } from "../../../platform/desktop-shell/os/secrets.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { DesktopLocalAgentModelStore } from "./localAgentModels.ts";

async function setUp() {
  const home = await temporaryFolder();
  const keyFile = path.join(await temporaryFolder(), "key");
  // The store changes this object: a later test expects the inherited key to be gone from it.
  const environment = { BOCHA_API_KEY: "legacy" };
  // A restart that hangs must hold up nothing.
  const refreshRuntimeEnvironment = vi.fn(() => new Promise(() => undefined));
  // Tests flip isUnlocked, and `available` reads it at each call, so one keyring can be locked and
  // unlocked during a test.
  const keyring = {
    isUnlocked: true,
    available: async (): Promise<boolean> => keyring.isUnlocked,
    // The same 32 bytes on every read, so a restarted store can open what an earlier one has
    // sealed.
    read: async () => Buffer.alloc(32, 7).toString("base64"),
    write: async () => undefined,
  };
  // New store and new Secrets over the same folders, environment and mock, so call counts run on
  // across restarts.
  const restart = () =>
    new DesktopLocalAgentModelStore({
      home,
      keyFile,
      environment,
      refreshRuntimeEnvironment,
      secrets: new Secrets(() => keyring),
    });
  const store = restart();
  const config = async () => JSON.parse(await readFile(path.join(home, "config.json"), "utf8"));
  return { home, keyFile, environment, refreshRuntimeEnvironment, store, config, keyring, restart };
}

/**
 * The list tests the clean-up: " b" repeats "b" once trimmed, and "c" is disabled. The
 * configuration is left with "a" as default and ["b"] as fallbacks.
 */
const chat = {
  provider: "OPENAI",
  credential: "sk-1",
  baseUrl: FIXED_BASE_URLS.OPENAI,
  modelId: "a",
  models: ["a", "b", " b", "c"],
  disabledModels: ["c"],
  compatibilityProfile: "CONSERVATIVE",
  isDefault: false,
} as const;

test("a search service that others have deleted, switched off or given another key has no key here", async () => {
  const { home, store, restart, refreshRuntimeEnvironment } = await setUp();
  const offline = () => Promise.reject(new Error("offline"));
  // The default reference equals the one the keys below are saved with. A different reference
  // means that the service was given another key.
  const service = (id: string, credentialReference = `vault://${id}`, enabled = true) => ({
    id,
    enabled,
    credentialReference,
  });
  const connection = {
    id: "own",
    name: "",
    baseUrl: "https://s.example/",
    protocol: "EXA",
    logo: "",
  } as const;
  await store.synchronizeWebSearch({
    workspaceId: "w",
    provider: "BRAVE",
    credential: "k1",
    credentialReference: "vault://BRAVE",
  });
  await store.synchronizeCustomWebSearch({
    workspaceId: "w",
    connections: [{ ...connection, enabled: true, credentialReference: "vault://own" }],
    connectionId: "own",
    credential: "k2",
  });
  // As older versions have stored them.
  for (const name of ["web-search.json", "web-search-deepseek.json"])
    await writeFile(path.join(home, "workspaces", "w", name), '{"credential":"old","enabled":true}\n');
  // Joins the keys in the order BOCHA, DEEPSEEK, BRAVE, own. A missing known key leaves an empty
  // place, a missing custom one leaves none, so "old  k1 k2" lacks DEEPSEEK and two bare spaces
  // mean no key at all.
  const usable = async (load: () => Promise<ReturnType<typeof service>[]>, from = store) => {
    const services = await from.listWebSearchServices("w", load);
    const known = (["BOCHA", "DEEPSEEK", "BRAVE"] as const).map((id) =>
      from.resolveWebSearchCredential("w", id, services),
    );
    const own = await from.resolveCustomWebSearchConnections("w", services);
    return [...(await Promise.all(known)), ...own.map(({ credential }) => credential)].join(" ");
  };
  // One refresh for each of the two saves. The store doesn't wait for them, hence the polling.
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(2));

  const [bocha, brave, own] = ["BOCHA", "BRAVE", "own"].map((id) => service(id));
  const all = [bocha, brave, own] as ReturnType<typeof service>[];
  // If the list can't be loaded, the stored keys stay usable.
  expect(await usable(offline)).toBe("old old k1 k2");
  expect(await usable(async () => all)).toBe("old  k1 k2");
  // DEEPSEEK was stored without a reference and was missing from the previous list. Being listed
  // again doesn't bring its key back.
  expect(await usable(async () => [...all, service("DEEPSEEK")])).toBe("old  k1 k2");
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(3));
  // BOCHA now has another reference, BRAVE is off and "own" is absent, so each key is withheld for
  // a different reason.
  const changed = [service("BOCHA", "vault://other"), service("BRAVE", "vault://BRAVE", false)];
  expect(await usable(async () => changed)).toBe("  ");
  // Also one that is switched off.
  expect(await store.listSearchKeys("w", async () => changed)).toEqual(["BRAVE"]);
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(4));
  // A new store that can't load the list still withholds the keys, so the last known state was
  // saved to disk.
  expect(await usable(offline, restart())).toBe("  ");
  // The keys were only withheld: with the former references listed again, all three return.
  expect(await usable(async () => all)).toBe("old  k1 k2");
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(5));

  // Switched off here, and on again on another computer.
  await store.synchronizeWebSearch({ workspaceId: "w", provider: "BRAVE", credential: "", enabled: false });
  // The workspace's list outweighs the local switch, so BRAVE's key is given out.
  expect(await usable(async () => all)).toBe("old  k1 k2");
});

test("a search service is reached as another computer has set it, and its key stays with its server", async () => {
  const { store, refreshRuntimeEnvironment } = await setUp();
  const reference = { id: "own", enabled: true, credentialReference: "vault://own" };
  const first = { baseUrl: "https://s.example/", protocol: "DASHSCOPE", modelId: "m" } as const;
  await store.synchronizeCustomWebSearch({
    workspaceId: "w",
    connections: [{ ...reference, ...first, name: "", logo: "" }],
    connectionId: "own",
    credential: "k",
  });
  // Lists the service with the given endpoint and returns the connection that results, in the
  // property order of `first`.
  const follow = async (endpoint: NonNullable<WebSearchService["endpoint"]>) => {
    const services = await store.listWebSearchServices("w", async () => [{ ...reference, endpoint }]);
    const [own] = await store.resolveCustomWebSearchConnections("w", services);
    return own && [own.baseUrl, own.protocol, own.modelId, own.credential];
  };
  expect(await follow(first)).toEqual([...Object.values(first), "k"]);
  // Still the one call from saving: an unchanged endpoint causes no refresh.
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(1));
  const moved = ["https://s.example/v2", "EXA", undefined, "k"];
  // A new path on the same host is followed together with the protocol, and the key goes along.
  // The empty modelId removes the old one.
  expect(await follow({ baseUrl: "https://s.example/v2", protocol: "EXA", modelId: "" })).toEqual(moved);
  await vi.waitFor(() => expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(2));
  // An endpoint on another host isn't adopted: the connection keeps its previous address, still
  // paired with the key.
  expect(await follow({ baseUrl: "https://other.example/", protocol: "EXA" })).toEqual(moved);
});

test("chat and search saves both reach the configuration, and a key stays with its server", async () => {
  const { store, config } = await setUp();
  // Started together on purpose: both change config.json, and neither may overwrite the other's
  // part.
  await Promise.all([
    store.synchronize({ ...chat, contextWindowTokens: 9 }),
    store.synchronizeWebSearch({ workspaceId: "w", credential: "k" }),
  ]);
  // An empty credential means that the stored key is kept, which is accepted only for the same
  // server. The refused call leaves the configuration as it was, as the next check shows.
  expect(await store.synchronize({ ...chat, credential: "" })).toBe(true);
  expect(await store.synchronize({ ...chat, credential: "", baseUrl: "https://other.example" })).toBe(false);
  // The only provider becomes the default although `chat` has isDefault false, and the base URL
  // gains "/v1".
  expect(await config()).toEqual({
    defaultProvider: "openai",
    providers: {
      openai: {
        type: "openai-compatible",
        baseUrl: `${FIXED_BASE_URLS.OPENAI}/v1`,
        defaultModel: "a",
        displayName: "OpenAI",
        fallbackModels: ["b"],
        providerKind: "OPENAI",
        apiKey: expect.stringMatching(/^sealed:/),
      },
    },
    modelDefaults: { openai: "a" },
    web: { searchBackend: "bocha", extractBackend: "local" },
  });
  expect([...(await store.listConfigured())]).toEqual(["OPENAI"]);
});

test("a search key serves its own workspace while it is enabled, and legacy keys serve nobody", async () => {
  const { home, environment, store, refreshRuntimeEnvironment } = await setUp();
  // Windows line ends, an "export" and spaces around "=" must not hide the old key from removal.
  await writeFile(path.join(home, ".env"), "KEEP=1\r\n export BRAVE_SEARCH_API_KEY = old\r\n");
  await store.synchronizeWebSearch({ workspaceId: "w", provider: "BRAVE", credential: " k " });
  expect(await store.resolveWebSearchCredential("w", "BRAVE")).toBe("k");
  expect(await store.resolveWebSearchCredential("other", "BRAVE")).toBeUndefined();
  // Saving a BRAVE key also clears the inherited BOCHA key. In the .env file only the unrelated
  // line remains, with a plain line feed.
  expect([environment, await readFile(path.join(home, ".env"), "utf8")]).toEqual([{}, "KEEP=1\n"]);
  expect(
    await store.synchronizeWebSearch({ workspaceId: "w", provider: "BRAVE", credential: "", enabled: false }),
  ).toBe(true);
  expect(await store.resolveWebSearchCredential("w", "BRAVE")).toBeUndefined();
  // One refresh for saving and one for switching off; resolving a key adds none.
  expect(refreshRuntimeEnvironment).toHaveBeenCalledTimes(2);
  // The id names a folder under "workspaces", so one that leads out of it is rejected.
  await expect(store.resolveWebSearchCredential("../w")).rejects.toThrow(
    "DESKTOP_WEB_SEARCH_WORKSPACE_ID_INVALID",
  );
});

test("custom connections keep each other's keys, and a damaged file blocks nothing", async () => {
  const { home, store } = await setUp();
  const connections = ["a", "b"].map((id) => ({
    id,
    name: id,
    baseUrl: "https://s.example/",
    protocol: "EXA" as const,
    logo: "",
    enabled: true,
    credentialReference: "vault://x",
  }));
  // Passes both connections but the key of just one, as when a single entry is edited.
  const save = (connectionId: string) =>
    store.synchronizeCustomWebSearch({
      workspaceId: "w",
      connections,
      connectionId,
      credential: `key-${connectionId}`,
    });
  const keys = async () =>
    (await store.resolveCustomWebSearchConnections("w")).map(({ credential }) => credential);
  // Concurrent saves of one file: each must keep the key that the other has just added.
  await Promise.all([save("a"), save("b")]);
  expect(await keys()).toEqual(["key-a", "key-b"]);
  // Moving "a" to another host without a new key costs "a" its key, and it is no longer resolved.
  // "b" is untouched.
  await store.synchronizeCustomWebSearch({
    workspaceId: "w",
    connections: connections.map((each) =>
      each.id === "a" ? { ...each, baseUrl: "https://other.example/" } : each,
    ),
  });
  expect(await keys()).toEqual(["key-b"]);
  // Broken JSON counts as no connections instead of rejecting, and the next save replaces it.
  await writeFile(path.join(home, "workspaces", "w", "web-search-custom.json"), "[{");
  expect(await keys()).toEqual([]);
  await save("b");
  expect(await keys()).toEqual(["key-b"]);
});

test("keys are sealed on disk, and outlast a run with a locked secret store", async () => {
  const { home, store, config, keyring, restart } = await setUp();
  const connection = {
    id: "a",
    name: "a",
    baseUrl: "https://s.example/",
    protocol: "EXA",
    logo: "",
    enabled: true,
    credentialReference: "vault://x",
  } as const;
  const custom = { workspaceId: "w", connections: [connection] };
  await store.synchronizeWebSearch({ workspaceId: "w", credential: "key-known" });
  await store.synchronizeCustomWebSearch({ ...custom, connectionId: "a", credential: "key-custom" });
  // Both credentials begin with "key-", so this one search finds either in plain text.
  for (const name of ["web-search.json", "web-search-custom.json"])
    expect(await readFile(path.join(home, "workspaces", "w", name), "utf8")).not.toContain("key-");

  keyring.isUnlocked = false;
  const locked = restart();
  expect(await locked.resolveWebSearchCredential("w")).toBeUndefined();
  expect(await locked.resolveCustomWebSearchConnections("w")).toEqual([]);
  // Saves without a credential while the stored keys can't be opened. They must leave the sealed
  // values in place, which the unlocked stores below confirm.
  await locked.synchronizeWebSearch({ workspaceId: "w", credential: "" });
  await locked.synchronizeCustomWebSearch(custom);
  // A chat key that can't be sealed is reported with false and left out of the configuration, not
  // written in plain text.
  expect(await locked.synchronize(chat)).toBe(false);
  expect((await config()).providers.openai).not.toHaveProperty("apiKey");

  keyring.isUnlocked = true;
  expect(await restart().resolveWebSearchCredential("w")).toBe("key-known");
  expect(await restart().resolveCustomWebSearchConnections("w")).toMatchObject([
    { credential: "key-custom" },
  ]);
});

test("without a secret store a search key is sealed with a key file, whose loss costs only the search", async () => {
  const { home, keyFile, store, keyring, restart } = await setUp();
  // Locked before the first save, so sealing has to rely on the key file from the start.
  keyring.isUnlocked = false;
  await store.synchronizeWebSearch({ workspaceId: "w", credential: "key-known" });
  // A second key must not replace the key file, or the first could no longer be opened after the
  // restart.
  await store.synchronizeWebSearch({ workspaceId: "w", provider: "BRAVE", credential: "key-other" });
  await store.synchronizeWebSearch({ workspaceId: "w", credential: "" });
  expect(await readFile(path.join(home, "workspaces", "w", "web-search.json"), "utf8")).not.toContain("key-");
  expect(await restart().resolveWebSearchCredential("w")).toBe("key-known");
  await rm(keyFile);
  // With the key file gone the sealed value can't be opened, which reads as no key and doesn't
  // throw.
  expect(await restart().resolveWebSearchCredential("w")).toBeUndefined();
});
