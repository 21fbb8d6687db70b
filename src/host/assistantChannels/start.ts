/*
 * Runs the messaging channels on the desktop: it builds the registry of channel services on
 * demand, keeps it in step with the signed-in user and shuts it down at quit. The start step wires
 * everything up front but leaves the registry behind a lazy loader. A pass every ten seconds loads
 * it once a credential file is found on disk, and a user of the host's assistantChannels service
 * may load it earlier. Credentials, conversations and messages share one root folder, and the
 * registry and the message workbenches draw session ids from the same conversation store.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import type { AssistantChannelProvider } from "@corvane/client-sdk/assistantChannels/channels.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { currentWorkspace } from "../../shared/identity/authState.ts";
import { DESKTOP_ASSISTANT_CHANNELS_CHANGED_CHANNEL } from "../../shared/ipc/channels.ts";
import { agentsService } from "../agents/start.ts";
import { assistantWindows, managedAuthorization } from "../connectors/tokens.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost, StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";
import { assistantAuthorizationWindows } from "./authorizationWindow.ts";
import { ASSISTANT_DIRECTORY, assistantMessageWorkbenches, messagesRoot } from "./messageWorkbench.ts";

const RECONCILE_FAILED = "ASSISTANT_CHANNEL_HOST_RECONCILE_FAILED";
const RECONCILE_INTERVAL_MS = 10_000;
/**
 * Folder below the root for each provider's credentials. The search for existing credentials, the
 * stores and the list of an owner's files all read this table, so a changed value would leave
 * files saved under the old name unfound.
 */
const CREDENTIAL_FOLDERS = {
  WECOM: "credentials",
  WEIXIN: "weixin-credentials",
  FEISHU: "feishu-credentials",
} as const;

/** As long as nobody has connected a channel on this desktop, nothing of them is loaded. */
async function hasAnyCredential(root: string): Promise<boolean> {
  // A folder that cannot be read counts as empty, which covers a provider that was never connected
  // and has no folder yet.
  const listed = await Promise.all(
    Object.values(CREDENTIAL_FOLDERS).map((folder) => readdir(path.join(root, folder)).catch(() => [])),
  );
  // Only the ending counts: folders holding just local-storage-v1.key give false, and one more
  // file such as abc.credential in one of them gives true.
  return listed.flat().some((name) => name.endsWith(".credential"));
}

async function createRegistry(host: DesktopHost, root: string) {
  const [
    { DesktopAssistantChannelRegistry },
    { DesktopAssistantChannelHostingClient, localAssistantChannelIdentity },
    { DesktopAssistantChannelHandoff },
    stores,
    { AssistantLocalConversationStore },
    services,
    { findMessengers },
    { assistantChannelCredentialScope },
    { createTranslator, defaultLocale },
  ] = await Promise.all([
    import("../../main/assistantChannels/registry.ts"),
    import("../../main/assistantChannels/hosting.ts"),
    import("../../main/assistantChannels/handoff.ts"),
    import("./credentialStore.ts"),
    import("./localConversations.ts"),
    import("@corvane/assistant-runtime/channels/services.ts"),
    import("@corvane/assistant-runtime/channels/addresses.ts"),
    import("@corvane/assistant-runtime/channels/owner.ts"),
    import("@corvane/localization"),
  ]);
  const { service: identity, baseUrl } = host.use(desktopAuth);
  const hosting = new DesktopAssistantChannelHostingClient(baseUrl, identity);
  const handoff = new DesktopAssistantChannelHandoff(hosting);
  const conversations = new AssistantLocalConversationStore(root);
  const workbenchOf = assistantMessageWorkbenches(host, root, (owner) => conversations.sessionId(owner));
  const messengers = findMessengers(host.environment.CORVANE_MESSENGERS_URL);

  const folder = (provider: AssistantChannelProvider) => path.join(root, CREDENTIAL_FOLDERS[provider]);
  const credentialStores = {
    WECOM: new stores.ApplicationWeComAssistantCredentialStore(folder("WECOM")),
    WEIXIN: new stores.ApplicationWeixinAssistantCredentialStore(folder("WEIXIN")),
    FEISHU: new stores.ApplicationFeishuAssistantCredentialStore(folder("FEISHU")),
  };
  const identityOf = (provider: AssistantChannelProvider) =>
    localAssistantChannelIdentity(identity, hosting, provider, (...values) => handoff.isPending(...values));
  const credentialsOf = <Credential>(
    provider: AssistantChannelProvider,
    store: InstanceType<typeof stores.ApplicationAssistantCredentialStore<Credential>>,
  ) => ({
    load: (scope: string) => store.load(scope),
    // Saving goes through the handoff, which is given the store along with the credential, while
    // loading and removing go to the store directly.
    save: (scope: string, credential: Credential) => handoff.save(provider, scope, credential, store),
    remove: (scope: string) => store.remove(scope),
  });

  const registry = new DesktopAssistantChannelRegistry(
    {
      FEISHU: new services.FeishuAssistantChannelService(
        identityOf("FEISHU"),
        credentialsOf("FEISHU", credentialStores.FEISHU),
        workbenchOf("FEISHU"),
        messengers,
      ),
      WECOM: new services.DesktopWeComAssistantChannelService(
        identityOf("WECOM"),
        credentialsOf("WECOM", credentialStores.WECOM),
        workbenchOf("WECOM"),
        {
          async open(url) {
            const state = await identity.status();
            const t = createTranslator(state.authenticated ? state.locale : defaultLocale);
            const windows = await host.use(managedAuthorization).load();
            // The workbench shows the same code, so nothing waits for a browser to start.
            windows
              .open(url, t("assistantChannels.wecom.connectTitle"), "assistant-channel")
              .catch((failure: unknown) =>
                recordDesktopError("ASSISTANT_AUTHORIZATION_OPEN_FAILED", failure),
              );
          },
          connected: async (locale) =>
            (await host.use(managedAuthorization).load()).showAssistantSuccess(locale),
        },
        messengers,
      ),
      WEIXIN: new services.DesktopWeixinAssistantChannelService(
        identityOf("WEIXIN"),
        credentialsOf("WEIXIN", credentialStores.WEIXIN),
        workbenchOf("WEIXIN"),
        messengers,
      ),
    },
    hosting,
    handoff,
    async (workspaceId) => {
      const state = await identity.status();
      const workspace = currentWorkspace(state);
      // The workspace asked for has to be the current one of a signed-in user. With no current
      // workspace the ids differ as well, so this throws before a folder is created or approved
      // for the wrong owner.
      if (!state.authenticated || workspace?.id !== workspaceId)
        throw new Error("WORKBENCH_OWNER_SCOPE_DENIED");
      const owner: WorkbenchOwnerScope = {
        tenantId: workspace.tenantId,
        workspaceId,
        actorId: state.actorId,
      };
      const { directories } = await host.use(workbenchRuntime).load();
      const directory = await directories.createManagedAndApprove(owner, ASSISTANT_DIRECTORY);
      return { sessionId: await conversations.sessionId(owner), directory };
    },
    async (workspaceId, provider, state) =>
      (await credentialStores[provider].load(assistantChannelCredentialScope(workspaceId, state))) !==
      undefined,
  );
  registry.onChanged((workspaceId) => {
    for (const window of host.shell.windows())
      sendToLiveWindow(window, DESKTOP_ASSISTANT_CHANNELS_CHANGED_CHANNEL, workspaceId);
  });
  return registry;
}

/** Messaging services through which the user's assistant can be reached. */
export const assistantChannels: StartStep = {
  name: "assistant channels",
  run(host) {
    const { client, service: identity } = host.use(desktopAuth);
    // The callback names what belongs to one owner in this folder: a credential path for each
    // provider, whether or not the file exists, the local conversation and the owner's message
    // data. A new kind of file kept per owner has to be added here too.
    const root = host.memberFolder("assistant-channels", async (owner, folder) => {
      const [{ channelCredentialName }, { localConversationFile }, { messageOwnerData }] = await Promise.all([
        import("@corvane/assistant-runtime/channels/owner.ts"),
        import("./localConversations.ts"),
        import("../groupChats/work/journals.ts"),
      ]);
      const credential = `${channelCredentialName(owner)}.credential`;
      return [
        ...Object.values(CREDENTIAL_FOLDERS).map((provider) => path.join(folder, provider, credential)),
        localConversationFile(folder, owner),
        ...(await messageOwnerData(messagesRoot(folder), owner)),
      ];
    });
    const reconcileFailed = (failure: unknown) => void recordDesktopError(RECONCILE_FAILED, failure);
    const registry = lazy(async () => {
      const [created, { reconcileAssistantChannelsFailClosed }] = await Promise.all([
        createRegistry(host, root),
        import("../../main/assistantChannels/registry.ts"),
      ]);
      // It has to know the user before a page can ask it for anything.
      await reconcileAssistantChannelsFailClosed(created, () => identity.status(), true).catch(
        reconcileFailed,
      );
      // A failed first reconcile is only recorded, so the registry is still handed out and later
      // passes can try again.
      return created;
    });
    host.services.assistantChannels = registry;
    host.provide(
      workbenchPorts.cloudClarification,
      lazy(async () => {
        const { cloudClarificationPort } = await import("../../main/assistantChannels/clarification.ts");
        return cloudClarificationPort(identity, client, {
          uploadWorkbenchAttachments: async (...values) =>
            (await host.use(agentsService).load()).uploadWorkbenchAttachments(...values),
        });
      }),
    );
    host.provide(assistantWindows, assistantAuthorizationWindows(host.shell));

    // The follower reads the registry's current value instead of loading it, so an identity change
    // before the registry exists does nothing here.
    host.identityFollowers.push({
      failureCode: RECONCILE_FAILED,
      changeFailureCode: "WECOM_ASSISTANT_RECONCILE_FAILED",
      afterPush: true,
      unawaitedBy: ["identity:verify-code", "identity:restore", "identity:status"],
      // Until something is connected here, a pass finds out soon enough.
      reconcile: (state, routine) => registry.current?.reconcile(state, routine),
    });

    // Keeps passes from overlapping. If one begun by a tick takes 25 seconds, the ticks at 10 and
    // 20 seconds return at once and the one at 30 starts a new pass.
    let isReconciling = false;
    async function pass(): Promise<void> {
      if (isReconciling || host.quitRequested) return;
      // Set before the first await, so no second call can slip in between the check and this line.
      isReconciling = true;
      try {
        // Once the registry is loaded the folders are no longer searched, so passes go on even
        // after the last credential has been removed.
        if (!registry.current && !(await hasAnyCredential(root))) return;
        const loaded = await registry.load();
        const { reconcileAssistantChannelsFailClosed } =
          await import("../../main/assistantChannels/registry.ts");
        await reconcileAssistantChannelsFailClosed(loaded, () => identity.status(), true);
      } catch (failure) {
        reconcileFailed(failure);
      } finally {
        // Runs on the early return above as well; otherwise the first pass that finds no
        // credential would block the later ones.
        isReconciling = false;
      }
    }
    const timer = setInterval(() => void pass(), RECONCILE_INTERVAL_MS);
    // The first pass waits for the host to be calm instead of for a full interval. Should that
    // take longer than ten seconds, a timer tick comes first.
    void host.calm.then(pass);
    // Stands in two quit lists and so may run twice: clearing a cleared timer does nothing, but
    // prepareForQuit has to bear a second call. A registry that was never loaded is not loaded
    // just to be shut down.
    const stop = async () => {
      clearInterval(timer);
      await registry.ifLoaded((loaded) => loaded.prepareForQuit());
    };
    host.quit.atOnce.push(stop);
    // Before the workbench, whose ending turns are no answers.
    host.quit.workbench.unshift(stop);
  },
};
