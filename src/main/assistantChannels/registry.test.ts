/*
 * Runs the registry, the hand-off and the hosting client together against a fake fetch that keeps
 * one host entry per provider. The services are stubs; their refreshAuthorization saves a
 * credential through the hand-off, as a finished scan would. The tests follow who hosts a channel
 * after a command, a read or a cancelled hand-off, and which services are stopped when the host
 * can't be read.
 */
import type { AssistantChannelService } from "@corvane/assistant-runtime/channels/contract.ts";
import { assistantChannelCredentialScope } from "@corvane/assistant-runtime/channels/owner.ts";
import type {
  AssistantChannelCommand,
  AssistantChannelProvider,
  AssistantChannelSnapshot,
} from "@corvane/client-sdk/assistantChannels/channels.ts";
import { expect, test, vi } from "vitest";
import { DesktopAssistantChannelHandoff } from "./handoff.ts";
import { DesktopAssistantChannelHostingClient } from "./hosting.ts";
import { DesktopAssistantChannelRegistry } from "./registry.ts";

/**
 * The same object serves all tests, so a second reconcile with it counts as the same owner and
 * stops nothing by itself.
 */
const state = {
  authenticated: true,
  actorId: "ann",
  locale: "zh-CN",
  currentWorkspaceId: "w",
  selectionVersion: 1,
  workspaces: [{ id: "w", tenantId: "t" }],
} as const;

/** A control plane that hosts all channels, and a bot that is signed in as soon as it is asked for. */
async function start(leaseMs: number, hasCredential = false) {
  // An entry overrides the default answer below; a provider without one is hosted by the cloud.
  const hosts: Record<string, Omit<AssistantChannelSnapshot, "provider" | "state">> = {};
  // A provider in this set gets a 503, which the client turns into a rejected request.
  const failing = new Set<string>();
  const client = new DesktopAssistantChannelHostingClient(
    "http://plane",
    { status: async () => state, loadAccessToken: async () => "token" },
    async (url, request) => {
      const provider = (url as URL).pathname.split("/").at(-1) as AssistantChannelProvider;
      if (failing.has(provider)) return new Response("", { status: 503 });
      if (typeof request?.body === "string") {
        const command = JSON.parse(request.body) as AssistantChannelCommand;
        if (command.operation === "host") {
          const { executionHost } = command;
          // Replaces the whole entry, so unclaimed and released vanish with a host command. The
          // tests recognise a claim by that.
          hosts[provider] = {
            executionHost,
            ...(executionHost === "LOCAL" && { handoffUntil: Date.now() + leaseMs }),
          };
        }
      }
      return Response.json({ provider, state: "CONNECTED", executionHost: "CLOUD", ...hosts[provider] });
    },
  );
  const handoff = new DesktopAssistantChannelHandoff(client);
  const stored = new Set<string>();
  const store = {
    save: async (scope: string) => void stored.add(scope),
    remove: async (scope: string) => void stored.delete(scope),
  };
  const stops: string[] = [];
  const service = (provider: AssistantChannelProvider): AssistantChannelService => {
    // Kept so that prepareForQuit can wait for the save to end. A cancelled hand-off has then
    // given the host back and removed the credential.
    let saving: Promise<unknown> | undefined;
    const snapshot = async (): Promise<AssistantChannelSnapshot> => ({ provider, state: "DISCONNECTED" });
    return {
      snapshot,
      beginAuthorization: snapshot,
      disconnect: snapshot,
      reconcile: async () => undefined,
      leave: async () => undefined,
      async refreshAuthorization() {
        // Builds the same scope that the registry's selection has; with another one the save would
        // be refused as cancelled.
        saving = handoff.save(provider, assistantChannelCredentialScope("w", state), {}, store);
        await saving;
        return snapshot();
      },
      async prepareForQuit() {
        stops.push(provider);
        await saving?.catch(() => undefined);
      },
    };
  };
  const registry = new DesktopAssistantChannelRegistry(
    { WECOM: service("WECOM"), WEIXIN: service("WEIXIN"), FEISHU: service("FEISHU") },
    client,
    handoff,
    undefined,
    async () => hasCredential,
  );
  await registry.reconcile(state);
  // The first pass finds the channels in the cloud and stops the local services; those stops
  // aren't what the tests count.
  stops.length = 0;
  return { registry, hosts, failing, stored, stops };
}

test.each([
  [
    "moving it back",
    (registry: DesktopAssistantChannelRegistry) => registry.setExecutionHost("w", "WEIXIN", "CLOUD"),
  ],
  ["disconnecting", (registry: DesktopAssistantChannelRegistry) => registry.disconnect("w", "WEIXIN")],
  ["quitting", (registry: DesktopAssistantChannelRegistry) => registry.prepareForQuit()],
  [
    "signing out",
    (registry: DesktopAssistantChannelRegistry) => registry.reconcile({ authenticated: false }),
  ],
])("%s ends the wait for a lease, and the cloud answers again", async (_name, cancel) => {
  // A lease of one hour, so that within the test only a cancel can end the wait.
  const { registry, hosts, stored } = await start(3_600_000);
  await registry.setExecutionHost("w", "WEIXIN", "LOCAL");
  // The failure is caught at once, because the promise rejects while the test is still waiting for
  // the cancel.
  const scanned = registry.refreshAuthorization("w", "WEIXIN").catch((failure: Error) => failure.message);
  // The host changes as soon as the command arrives, while the save goes on waiting for the lease.
  await vi.waitUntil(() => hosts["WEIXIN"]?.executionHost === "LOCAL");
  // A page still reads the state meanwhile.
  expect(await registry.snapshot("w", "WEIXIN")).toMatchObject({
    state: "CONNECTING",
    executionHost: "LOCAL",
  });
  await cancel(registry);
  expect(await scanned).toBe("ASSISTANT_CHANNEL_HANDOFF_CANCELLED");
  expect(hosts["WEIXIN"]?.executionHost).toBe("CLOUD");
  expect(stored).toEqual(new Set());
});

test("only a desktop that connects a channel asks to be its host", async () => {
  const { registry, hosts } = await start(0);
  hosts["WEIXIN"] = { executionHost: "LOCAL", unclaimed: true };
  // This desktop has no credential, so a mere read leaves the channel free.
  await registry.snapshot("w", "WEIXIN");
  expect(hosts["WEIXIN"]).toHaveProperty("unclaimed");
  await registry.beginAuthorization("w", "WEIXIN");
  expect(hosts["WEIXIN"]).not.toHaveProperty("unclaimed");
});

test("a desktop that still has its sign-in takes over a free channel, but none that was disconnected", async () => {
  const { registry, hosts } = await start(0, true);
  const free = { executionHost: "LOCAL", unclaimed: true } as const;
  // The two entries differ only in released, which is what keeps the read from claiming WECOM.
  Object.assign(hosts, { WEIXIN: free, WECOM: { ...free, released: true } });
  await registry.reconcile(state);
  expect(hosts["WEIXIN"]).not.toHaveProperty("unclaimed");
  expect(hosts["WECOM"]).toHaveProperty("released");
  // Connecting is the user's own choice, so it claims the channel in spite of released.
  await registry.beginAuthorization("w", "WECOM");
  expect(hosts["WECOM"]).not.toHaveProperty("released");
});

test("channels whose host can't be confirmed stop; Feishu's failure concerns only Feishu", async () => {
  const { registry, failing, stops } = await start(0);
  failing.add("FEISHU");
  await registry.reconcile(state);
  // The other two are stopped in this pass as well, because the cloud hosts them; hence the
  // filter.
  expect(stops.filter((provider) => provider === "FEISHU").length).toBeGreaterThan(0);
  failing.add("WEIXIN");
  stops.length = 0;
  // One of the two channels that are read first fails, so all three are stopped and the error
  // reaches the caller.
  await expect(registry.reconcile(state)).rejects.toThrow("ASSISTANT_CHANNEL_REQUEST_FAILED:503");
  expect(new Set(stops)).toEqual(new Set(["WECOM", "WEIXIN", "FEISHU"]));
});
