import type { AcpToolCall, AgentPermissionRequest } from "@corvane/client-sdk/workbench/agent.ts";
import type {
  WorkbenchActivity,
  WorkbenchAgentActor,
  WorkbenchContextCompaction,
  WorkbenchMessagePhase,
  WorkbenchPlanItem,
  WorkbenchRuntimeEvent,
  WorkbenchToolQuestion,
} from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchContextUsage } from "@corvane/client-sdk/workbench/models.ts";
import type { WorkbenchResourceDelta } from "@corvane/client-sdk/workbench/outputs.ts";

/** What happens in an agent's session, one event after the other. */
export type SessionUpdate =
  | UserMessageUpdate
  | AgentMessageUpdate
  | ThoughtUpdate
  | PlanUpdate
  | ToolCallUpdate
  | ActivityUpdate
  | { readonly kind: "runtime"; readonly event: WorkbenchRuntimeEvent }
  | { readonly kind: "context-usage"; readonly contextUsage: WorkbenchContextUsage }
  | { readonly kind: "context-compacted"; readonly compaction: WorkbenchContextCompaction }
  | { readonly kind: "permission-request"; readonly request: AgentPermissionRequest }
  | PermissionResolvedUpdate
  | { readonly kind: "diagnostic"; readonly level: "info" | "error"; readonly message: string };

/** Messages come in chunks; those with the same id belong together. */
interface Chunk {
  readonly messageId?: string;
  readonly text: string;
}

interface ByAgent {
  readonly actor?: WorkbenchAgentActor;
}

export interface UserMessageUpdate extends Chunk {
  readonly kind: "user-message";
}

export interface AgentMessageUpdate extends Chunk, ByAgent {
  readonly kind: "agent-message";
  readonly messagePhase?: WorkbenchMessagePhase;
  readonly attachments?: readonly AcpResourceLink[];
}

export interface ThoughtUpdate extends Chunk, ByAgent {
  readonly kind: "thought";
}

export interface PlanUpdate extends ByAgent {
  readonly kind: "plan";
  readonly entries: readonly WorkbenchPlanItem[];
  readonly fallback?: true;
}

export interface ToolCallUpdate extends ByAgent {
  readonly kind: "tool-call" | "tool-call-update";
  /** The whole call as it stands after the update. */
  readonly toolCall: AcpToolCall;
  readonly resourceDelta?: WorkbenchResourceDelta;
}

export interface ActivityUpdate extends ByAgent {
  readonly kind: "activity";
  readonly activity: WorkbenchActivity;
}

export interface PermissionResolvedUpdate {
  readonly kind: "permission-resolved";
  readonly requestId: string;
  /** The very record of the request, by which it is recognised. */
  readonly requestedTool: AcpToolCall;
  readonly optionId?: string;
  /** What the user has decided. */
  readonly allowed?: boolean;
  readonly asked?: WorkbenchToolQuestion;
  /** Nobody decided: the request was turned down because its session or turn went on without it. */
  readonly cancelled?: true;
}

/** A file that an agent hands over. */
export interface AcpResourceLink {
  readonly uri: string;
  readonly name: string;
  /** Where the file was copied from. */
  readonly sourceUri?: string;
  readonly mediaType?: string;
  readonly size?: number;
  readonly cloudFile?: CloudFile;
}

/** A file in the control plane's file service. */
export interface CloudFile {
  readonly id: string;
  readonly sha256: string;
}
