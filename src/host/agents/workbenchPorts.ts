/*
 * Provides the workbench with ports that stand in for the agents service. Loading a port yields an
 * object of forwarding functions, and only calling one of them loads the service. The memory
 * consolidator and the preview mirror bypass that service and import their own modules when
 * needed.
 */
import type { DesktopAgentsService } from "../../main/agents/service.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { DesktopHost } from "../lifecycle/host.ts";
import { delegatedPreviewMirror } from "../workbench/files/start.ts";
import { workbenchPorts } from "../workbench/ports.ts";

/**
 * One loose signature for all forwarded methods; the cast in `onFirstCall` gives callers the real
 * types back.
 */
type Method = (...values: unknown[]) => unknown;

/** The workbench loads its ports when it starts, but most conversations never need the service behind them. */
export function provideWorkbenchPorts(host: DesktopHost, service: Lazy<DesktopAgentsService>): void {
  function onFirstCall<Name extends keyof DesktopAgentsService>(...names: Name[]) {
    // The method is called as a member of the loaded service, which keeps its `this`; taking it
    // into a variable first would lose that. Each wrapper returns a promise, even for a method
    // that answers synchronously.
    const methods = names.map((name) => [
      name,
      async (...values: unknown[]) => ((await service.load())[name] as Method)(...values),
    ]);
    // Only the named methods exist on the port, so one that a consumer newly needs must be added
    // to its list below.
    return lazy(async () => Object.fromEntries(methods) as Pick<DesktopAgentsService, Name>);
  }

  host.provide(workbenchPorts.attachmentUploader, onFirstCall("uploadWorkbenchAttachments"));
  host.provide(
    workbenchPorts.agentDelegateResolver,
    onFirstCall("resolve", "resolveSquads", "resolveNamedDigitalEmployees", "recordConversationUse"),
  );
  host.provide(
    workbenchPorts.agentDelegateExecutor,
    onFirstCall(
      "resolve",
      "resolveSquads",
      "executeMention",
      "continueMention",
      "rejoinMention",
      "decideMentionApproval",
      "loadMentionApprovalFiles",
      "createEmployeeReplyGate",
      "prepareDigitalEmployeeContext",
      "readAssignedSkill",
    ),
  );
  host.provide(
    workbenchPorts.digitalEmployeeCreator,
    onFirstCall(
      "createDigitalEmployeeFromWorkbench",
      "previewEmployeeOrchestration",
      "startEmployeeOrchestrationFromWorkbench",
    ),
  );
  host.provide(
    workbenchPorts.digitalEmployeeMemoryConsolidator,
    lazy(async () => {
      const { ControlPlaneDigitalEmployeeMemoryConsolidator } =
        await import("../../main/agents/employees/memoryConsolidator.ts");
      // Sign-in is looked up when the port is first loaded, not while the ports are being
      // registered.
      const { client, service: identity } = host.use(desktopAuth);
      return new ControlPlaneDigitalEmployeeMemoryConsolidator(client, identity);
    }),
  );
  // This one is a plain function instead of a lazy object, so its import waits for the first call.
  host.provide(delegatedPreviewMirror, async (...call) =>
    (await import("../acp/delegation/mirroring.ts")).mirrorDelegatedToolImagePreviews(...call),
  );
}
