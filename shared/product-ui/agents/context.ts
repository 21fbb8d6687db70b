import type { KnowledgeHit, KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { AgentsData, AgentSurface } from "@corvane/client-sdk/agents/pageData.ts";
import type { Agent, WorkerAction, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { EmployeeMcpActions } from "@corvane/client-sdk/connectors/employeeMcp.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import { createContext, use, type ReactNode } from "react";
import type { ConnectorActions } from "../connectors/types.ts";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useQuery } from "../data/useQuery.ts";
import type { AgentsApi } from "./api.ts";

/** The prefix of every query of these screens. */
export const AGENTS = "agents";

export interface AgentsScreen {
  readonly api: AgentsApi;
  readonly kind: WorkerKind;
  /** The viewer's, in the workspace. */
  readonly role: string;
  /** Names the account and the workspace. */
  readonly draftPrefix: string;
  readonly navigate: (route: string) => void;
  readonly openExecution: (attemptId: string) => void;
  /** Changes of records of these types; with an id, only those of one worker. */
  readonly onChanges: (aggregateTypes: readonly string[], workerId?: string) => InvalidationSource;
  readonly onExecutionChanges: (attemptId: string) => InvalidationSource;
  /** Resolves to false when the user cancels the save dialog. */
  readonly downloadSkill: (skill: OwnedSkill) => Promise<boolean>;
  /** The paths of those files of a library skill that may hold keys. */
  readonly keyFilesOf: (skillId: string) => Promise<readonly string[]>;
  readonly mcpConnectors: (agentId: string) => ConnectorActions;
  readonly employeeMcp: (employeeId: string) => EmployeeMcpActions;
  /** Those that can be started, as choices. */
  readonly loadOrchestrations: () => Promise<
    readonly { readonly value: string; readonly label: string; readonly description: string | undefined }[]
  >;
  readonly downloadSource: (source: KnowledgeSource) => void;
  /** Opens the passage's file at its place; undefined where it no longer stands in the file. */
  readonly passageOpener: (hit: KnowledgeHit) => (() => void) | undefined;
  /** An automation's own page. It calls `onLeave` when it has nothing to show any more. */
  readonly renderAutomation: (automationId: string, onLeave: () => void) => ReactNode;
  /** Which models a limit in money can't count: all, or that of one worker. */
  readonly renderUncountedModels: (worker?: Agent) => ReactNode;
  readonly renderSourceFile: (source: KnowledgeSource) => ReactNode;
  /** The approval or question that an execution waits on. */
  readonly renderPendingInput: (
    messages: readonly ExecutionMessage[],
    workItemId: string | undefined,
  ) => ReactNode;
}

export const AgentsScreenContext = createContext<AgentsScreen | undefined>(undefined);

export function useAgentsScreen(): AgentsScreen {
  const screen = use(AgentsScreenContext);
  if (!screen) throw new Error("AGENTS_SCREEN_MISSING");
  return screen;
}

/** The key prefix of a kind's own messages, too. */
export const surfaceOf = (kind: WorkerKind): AgentSurface =>
  kind === "AGENT" ? "agents" : "digitalEmployees";

export const directoryRoute = (kind: WorkerKind): string =>
  kind === "AGENT" ? "/agents" : "/digital-employees";

export const workerRoute = ({ workerKind, id }: Pick<Agent, "workerKind" | "id">): string =>
  `${directoryRoute(workerKind)}/${encodeURIComponent(id)}`;

export const may = (worker: Pick<Agent, "allowedActions">, action: WorkerAction): boolean =>
  worker.allowedActions.includes(action);

export type WorkerData = AgentsData & { readonly selectedAgent: Agent };

export interface WorkerTabProps {
  readonly worker: Agent;
  readonly data: AgentsData;
}

/** The choices of the forms and filters. */
export function useEditorOptions(employeeId?: string, enabled = true) {
  const { api, kind, onChanges } = useAgentsScreen();
  return useQuery({
    key: [AGENTS, "options", kind, employeeId],
    load: () => api.loadEditorOptions(surfaceOf(kind), employeeId),
    enabled,
    invalidateOn: [onChanges(["agent_category", "organization", "runtime"])],
  });
}
