import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { KnowledgeTransport } from "@corvane/client-sdk/knowledge/client.ts";
import type { OrchestrationEventSubscriber } from "@corvane/client-sdk/orchestrations/events.ts";
import type { EventEnvelopeV1 } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { createContext, use, type ComponentType } from "react";
import type { connectorsRequests } from "../../../src/shared/connectors/requests.ts";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";
import type { membershipsRequests } from "../../../src/shared/memberships/requests.ts";
import type { orchestrationsRequests } from "../../../src/shared/orchestrations/requests.ts";
import type { unsentEditsRequests } from "../../../src/shared/orchestrations/unsentEditsRequests.ts";
import type { runsRequests } from "../../../src/shared/runs/requests.ts";
import type { workItemsRequests } from "../../../src/shared/workItems/requests.ts";
import type { SendBehavior } from "../composer/MessageEditor.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import type { AttachmentFile } from "../workAttachments/types.ts";

/** The orchestrations service as the screens use it. */
export type OrchestrationsApi = InWorkspace<typeof orchestrationsRequests> &
  InWorkspace<typeof unsentEditsRequests>;

interface CreationProps {
  readonly onCreated: (id: string) => void;
  readonly onClose: () => void;
}

/**
 * What the screens of orchestrations need of the application. Every page has it around itself, since tasks and
 * conversations show runs too. Its members keep their identity while the workspace is open.
 */
export interface OrchestrationsScreen {
  readonly api: OrchestrationsApi;
  readonly connectors: Pick<InWorkspace<typeof connectorsRequests>, "listMcpConnectors">;
  readonly executions: Pick<InWorkspace<typeof runsRequests>, "detail">;
  readonly organization: Pick<InWorkspace<typeof membershipsRequests>, "loadOrganizationSnapshot">;
  readonly tasks: Pick<
    InWorkspace<typeof workItemsRequests>,
    "get" | "loadResources" | "decideHumanDecision"
  >;
  readonly requestKnowledge: KnowledgeTransport;

  /** The viewer. */
  readonly actorId: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  /** The viewer's, in the workspace. */
  readonly role: string;

  readonly navigate: (route: string) => void;
  readonly openNewTab: (route: string, title?: string) => void;
  readonly openModelSettings: () => void;

  /** Changes in the workspace, by the types of their records or by a rule. */
  readonly onChanges: (
    filter: readonly string[] | ((event: EventEnvelopeV1) => boolean),
  ) => InvalidationSource;
  /** Any run of the workspace has changed. */
  readonly onRunChanges: (intervalMs?: number) => InvalidationSource;
  readonly onExecutionChanges: (attemptId: string) => InvalidationSource;
  readonly subscribeRuns: OrchestrationEventSubscriber;
  /** The builds of one orchestration, until the returned function is called. */
  readonly subscribeBuilds: (orchestrationId: string, changed: () => void) => () => void;

  /** A hook: the member's send key is read where something is written. */
  readonly useSendBehavior: () => SendBehavior;
  readonly FileCards: ComponentType<{
    readonly files: readonly AttachmentFile[];
    readonly workItemId?: string | undefined;
  }>;
  /** The approval or question that an execution waits on. */
  readonly PendingInput: ComponentType<{
    readonly messages: readonly ExecutionMessage[];
    readonly workItemId: string | undefined;
  }>;
  /** Which models a limit in money can't count. */
  readonly UncountedModels: ComponentType;
  readonly SquadCreation: ComponentType<CreationProps>;
  readonly WorkerCreation: ComponentType<CreationProps & { readonly kind: "AGENT" | "DIGITAL_EMPLOYEE" }>;
}

export const OrchestrationsScreenContext = createContext<OrchestrationsScreen | undefined>(undefined);

export function useOrchestrationsScreen(): OrchestrationsScreen {
  const screen = use(OrchestrationsScreenContext);
  if (!screen) throw new Error("ORCHESTRATIONS_SCREEN_MISSING");
  return screen;
}
