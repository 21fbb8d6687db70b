import path from "node:path";
import { payloadString } from "@corvane/client-sdk/realtime/events.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { restartRunningHost } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { webSearchCredentials } from "../modelGateway/webSearchEnvironment.ts";
import { hostRealtime, realtime } from "../realtime/start.ts";
import { workbenchPorts } from "../workbench/ports.ts";

export const modelProviders: StartStep = {
  name: "model providers",
  after: [realtime],
  run(host) {
    const { client, service, baseUrl } = host.use(desktopAuth);
    const store = lazy(async () => {
      const { agentHomeDirectory, DesktopLocalAgentModelStore } = await import("./localAgentModels.ts");
      return new DesktopLocalAgentModelStore({
        home: agentHomeDirectory(host.environment),
        environment: host.environment,
        secrets: host.shell.secrets,
        keyFile: path.join(host.shell.application.paths.userData, "web-search.key"),
        refreshRuntimeEnvironment: () => host.find(restartRunningHost)?.(),
        onUnreadableFile: (code) => recordDesktopError(code, new Error(code)),
      });
    });
    const providers = lazy(async () => {
      const { createDesktopModelProviderService } = await import("../../main/modelProviders/service.ts");
      return createDesktopModelProviderService(client, service, await store.load(), baseUrl);
    });

    host.services.modelProviders = providers;
    host.identityFollowers.push({
      failureCode: "DESKTOP_SPEECH_STREAM_CLOSE_FAILED",
      reconcile: (state) => providers.current?.closeForeignSpeechStreams(state),
    });
    const listWebSearchServices = async (id: string) =>
      (await store.load()).listWebSearchServices(id, async () => (await providers.load()).searchServices(id));
    // The host program may hold a key that others have just taken back.
    host.use(hostRealtime).interceptors.push((message) => {
      const mayHaveChanged =
        message.kind === "event"
          ? message.event.aggregateType === "model_provider" &&
            payloadString(message.event, "capability") === "WEB_SEARCH"
          : message.kind === "gap" || message.kind === "snapshot_barrier";
      if (mayHaveChanged)
        void host.calm
          .then(() => listWebSearchServices(message.workspaceId))
          .catch((failure: unknown) => recordDesktopError("DESKTOP_WEB_SEARCH_SERVICES_UNKNOWN", failure));
      return false;
    });
    host.provide(webSearchCredentials, {
      listWebSearchServices,
      resolveWebSearchCredential: async (...values) =>
        (await store.load()).resolveWebSearchCredential(...values),
      resolveCustomWebSearchConnections: async (...values) =>
        (await store.load()).resolveCustomWebSearchConnections(...values),
    });
    host.provide(workbenchPorts.mediaProviders, providers);
    // The keys of searches. The folder is also used by agents in a terminal.
    host.ownerData.push(async ({ isLastHere, workspaceId }) => {
      const { agentHomeDirectory } = await import("./localAgentModels.ts");
      return isLastHere ? [path.join(agentHomeDirectory(host.environment), "workspaces", workspaceId)] : [];
    });
    const mediaFolder = host.memberFolder("media-generation", async (owner, folder) =>
      (await import("./mediaGeneration.ts")).generatedMedia(folder, owner),
    );
    host.provide(
      workbenchPorts.mediaGenerationTool,
      lazy(async () => {
        const { DesktopMediaGenerationService } = await import("./mediaGeneration.ts");
        return new DesktopMediaGenerationService(baseUrl, service, mediaFolder);
      }),
    );
  },
};
