/*
 * Connects the knowledge centre to the host at start-up and leaves loading its code to the first
 * use. Requests, images and the workbench's tool share one lazy service, and the browser bridge is
 * built on that same one.
 */
import { lazy } from "../../shared/async/lazy.ts";
import { knowledgeBrowser } from "../controlPlaneBridge/start.ts";
import { knowledgeImages } from "../files/fileScheme.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { knowledgeCapture } from "./tokens.ts";

export const knowledgeCenter: StartStep = {
  name: "knowledge centre",
  run(host) {
    const { baseUrl, service: identity } = host.use(desktopAuth);
    const service = lazy(async () => {
      // Capture is optional: when nobody provides it, the service gets undefined. It is looked up
      // at this load, not when the step runs, so a later step can still provide it.
      const [{ DesktopKnowledgeCenterService }, capture] = await Promise.all([
        import("../../main/knowledge/service.ts"),
        host.find(knowledgeCapture)?.load(),
      ]);
      return new DesktopKnowledgeCenterService(baseUrl, identity, Date.now, capture);
    });
    host.services.knowledgeCenter = service;
    host.provide(knowledgeImages, {
      streamImage: async (request) => (await service.load()).streamImage(request),
    });
    host.provide(workbenchPorts.knowledgeTool, service);
    const browserBridge = lazy(async () => {
      const [{ knowledgeBrowserBridge }, knowledge, privacy] = await Promise.all([
        import("../../main/knowledge/browserBridge.ts"),
        service.load(),
        host.services.desensitization?.load(),
      ]);
      // Unlike capture, this service is required: without it the bridge fails.
      if (!privacy) throw new Error("sourceBridgeUnavailable");
      return knowledgeBrowserBridge(knowledge, privacy);
    });
    host.provide(knowledgeBrowser, async (...request) => (await browserBridge.load())(...request));
    host.quit.atOnce.push(() => service.ifLoaded((loaded) => loaded.close()));
  },
};
