/*
 * Wires the service behind the today brief to the host: identity, agent conversations, news,
 * weather, memories, local files and error records. The heavy modules are imported inside the
 * function given to lazy, so they load when that function runs. Services that a brief may not need
 * are looked up later still, inside the callbacks.
 */
import { requireService } from "../../main/requestRows.ts";
import type { DesktopTodayBriefService } from "../../main/todayHome/brief/core.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { desktopTelemetryConfiguration, recordDesktopError } from "../diagnostics/log.ts";
import { companionMemoryService } from "../digitalCompanion/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";

/** The address of a weather service; without one, the control plane is asked. */
const WEATHER_VARIABLE = "CORVANE_WEATHER_URL";

export function todayBriefs(host: DesktopHost): Lazy<DesktopTodayBriefService> {
  // Resolved outside of the lazy function, so the host must be able to give the identity as soon
  // as todayBriefs is called.
  const { client, service, baseUrl } = host.use(desktopAuth);
  return lazy(async () => {
    const [{ createDesktopTodayBriefService }, { DesktopTodayAgentSources }, { researchTodayNewsWebSearch }] =
      await Promise.all([
        import("../../main/todayHome/brief/service.ts"),
        import("./agentSources/agentSources.ts"),
        import("@corvane/assistant-runtime/news/research.ts"),
      ]);
    const { onEvent } = desktopTelemetryConfiguration();
    // The default weather path begins with a slash, so it replaces a path in baseUrl: a base
    // ending in /api leads to /v1/sample-weather, not to /api/v1/sample-weather.
    return createDesktopTodayBriefService({
      identity: service,
      client,
      baseUrl,
      // Looked up with each call: another step replaces it for the whole process.
      fetchImpl: (...request) => globalThis.fetch(...request),
      agentSources: new DesktopTodayAgentSources(host.shell.application.paths.home),
      researchNews: researchTodayNewsWebSearch,
      weatherUrl: host.environment[WEATHER_VARIABLE] ?? new URL("/v1/sample-weather", baseUrl).href,
      memoryPort: {
        // Loaded with the call, so a failing memory service rejects this request and doesn't keep
        // the brief service from being built.
        getTodayCompanionMemories: async (workspaceId) =>
          (await host.use(companionMemoryService).load()).getTodayCompanionMemories(workspaceId),
      },
      localFiles: {
        verifyBriefFiles: async (owner, files) =>
          (await requireService(host.services, "homeFolders").load()).verifyBriefFiles(owner, files),
      },
      reportGenerationFailure: (failure) => recordDesktopError("TODAY_BRIEF_HOST_FAILED", failure),
      reportGenerationDiagnostic: onEvent as (event: object) => void,
      async generation(core) {
        const { createTodayBriefGeneration } =
          await import("../../main/todayHome/brief/generation/generation.ts");
        // Codes and counts, for whoever develops the host.
        const print = (tag: string, fields: unknown) => console.info(tag, JSON.stringify(fields));
        // A packaged application passes undefined, so nothing is printed there.
        return createTodayBriefGeneration(core, host.shell.application.packaged ? undefined : print);
      },
    });
  });
}
