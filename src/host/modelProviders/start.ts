import path from "node:path";
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { restartRunningHost } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { webSearchCredentials } from "../modelGateway/webSearchEnvironment.ts";
import { workbenchPorts } from "../workbench/ports.ts";

export const modelProviders: StartStep = {
  name: "model providers",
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
    host.provide(webSearchCredentials, {
      resolveWebSearchCredential: async (...values) =>
        (await store.load()).resolveWebSearchCredential(...values),
      resolveCustomWebSearchConnections: async (id) =>
        (await store.load()).resolveCustomWebSearchConnections(id),
      listWebSearchServices: async (id) =>
        (await store.load()).listWebSearchServices(id, async () =>
          (await providers.load()).searchServices(id),
        ),
    });
    host.provide(workbenchPorts.mediaProviders, providers);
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
