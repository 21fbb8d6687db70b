/*
 * Wires orchestrations into the host at start without loading their modules: each service is a
 * lazy value that imports its code when first loaded. The ports in `runs` connect the service with
 * receipts, attachments, the tool invoker and realtime, and look most of these up in the host at
 * the moment of use. Identity changes go to `toolCalls`, which serves waiting calls through the
 * same orchestration service that is put on `host.services`. A second pair of lazies keeps unsent
 * edits, which are flushed on quit.
 */
import type { OrchestrationRunPorts } from "../../main/orchestrations/service.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { recordDesktopError } from "../diagnostics/log.ts";
import { connectorsService, orchestrationLocalMcp } from "../connectors/tokens.ts";
import { executionOrigin } from "../hostProgram/tokens.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { ownerDirectory } from "../ownerData/removal.ts";
import { hostRealtime } from "../realtime/start.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { workbenchRuntime } from "../workbench/tokens.ts";

export const orchestrations: StartStep = {
  name: "orchestrations",
  run(host) {
    // Read at once, unlike the other host values here, so `desktopAuth` must be in place before
    // this step runs.
    const { client, service, baseUrl } = host.use(desktopAuth);
    const receiptFolder = host.memberFolder("orchestration-mcp-receipts", ownerDirectory);
    const receipts = lazy(async () => {
      const { OrchestrationMcpReceipts } = await import("./mcpReceipts.ts");
      return OrchestrationMcpReceipts.open(receiptFolder);
    });
    const runs: OrchestrationRunPorts = {
      files: { client, baseUrl, fetchImpl: fetch },
      // The host supervisor starts later.
      executionOrigin: {
        // Looks the token up on each call. Being `async`, it turns a failed lookup into a
        // rejection instead of a throw.
        withOriginAssertion: async (...values) => host.use(executionOrigin).withOriginAssertion(...values),
      },
      // Works in two stages: the workbench prepares the files of the selection, then the uploader
      // sends them under the same workspace and its result is returned.
      async stageAttachments(workspaceId, { workspaceDirectory: directory, ...selection }) {
        const { workbench } = await host.use(workbenchRuntime).load();
        const files = await workbench.prepareOrchestrationAttachments({
          workspaceId,
          directory,
          ...selection,
        });
        const uploader = await host.use(workbenchPorts.attachmentUploader).load();
        // The upload method is optional on the port, so an uploader without it ends the start with
        // a code here.
        if (!uploader.uploadWorkbenchAttachments) throw new Error("WORKBENCH_ATTACHMENT_SCOPE_DENIED");
        return uploader.uploadWorkbenchAttachments(workspaceId, files);
      },
      localMcp: {
        endpoint: baseUrl,
        receipts: () => receipts.load(),
        invoker: () => host.use(orchestrationLocalMcp).load(),
        observe: async (...run) => (await host.use(hostRealtime).hub.load()).observeOrchestration(...run),
      },
    };
    const orchestrationService = lazy(async () => {
      const { createDesktopOrchestrationService } = await import("../../main/orchestrations/service.ts");
      return createDesktopOrchestrationService(
        client,
        service,
        runs,
        async (workspaceId, serverId, paging) => {
          const connectors = await host.use(connectorsService).load();
          return connectors.discoverMcpTools(workspaceId, serverId, undefined, paging);
        },
      );
    });
    host.services.orchestrations = orchestrationService;
    // The callback names `unsentEdits`, which is declared below because its own opening needs this
    // folder. That works as long as the callback runs after this step has passed the declaration.
    const edits = host.memberFolder("orchestration-unsent-edits", async (owner) => [
      await (await unsentEdits.load()).forget(owner),
    ]);
    const unsentEdits = lazy(async () => {
      const { SealedUnsentEdits } = await import("./unsentEdits.ts");
      return SealedUnsentEdits.open(edits, (failure) =>
        recordDesktopError("ORCHESTRATION_UNSENT_EDITS_STORAGE_FAILED", failure),
      );
    });
    // What callers get is the set of operations, built over the store of the same name above.
    // `calm` is read from the host when it is asked for, not fixed here.
    host.services.unsentEdits = lazy(async () => {
      const { unsentEditsOperations } = await import("../../main/orchestrations/unsentEdits.ts");
      return unsentEditsOperations(service, await unsentEdits.load(), () => host.calm);
    });
    // Flushes a store that is in use; `ifLoaded` instead of `load` keeps quitting from opening one
    // merely for this.
    host.quit.cleanup.push(() => unsentEdits.ifLoaded((edits) => edits.flush()));
    const toolCalls = lazy(async () => {
      const { serveToolCalls } = await import("./toolCalls.ts");
      return serveToolCalls({
        hub: host.use(hostRealtime).hub,
        orchestrations: orchestrationService,
        calm: () => host.calm,
      });
    });
    // The first identity state to arrive loads `toolCalls`; later ones go to its `reconcile` as
    // well.
    host.identityFollowers.push({
      failureCode: "ORCHESTRATION_LOCAL_MCP_EVENTS_UNAVAILABLE",
      reconcile: async (...state) => (await toolCalls.load()).reconcile(...state),
    });
  },
};
