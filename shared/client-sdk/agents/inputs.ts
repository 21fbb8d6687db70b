import type { UploadGrant } from "../controlPlane/operations/files.ts";
import type { KnowledgeSourceAccess } from "../knowledge/sourceAccess.ts";
import type { PermissionGrant } from "./permissions.ts";
import type { DelegationPolicy, WorkerKind, WorkerVisibility } from "./workers.ts";

export interface AgentAvatarInput {
  readonly fileName: string;
  readonly mediaType: string;
  /** Base64. */
  readonly content: string;
}

/** A whole edit of a worker: an update without a model, a category or MCP servers clears them. */
export interface AgentMutation {
  readonly name: string;
  /** The runtime protocol: "CV_AGENT". */
  readonly provider: string;
  readonly model?: string | undefined;
  readonly thinkingLevel?: string | undefined;
  readonly runtimeId?: string | undefined;
  readonly organizationId?: string | undefined;
  readonly categoryId?: string | undefined;
  /** An update of a digital employee must name it too. */
  readonly workerKind?: WorkerKind | undefined;
  readonly roleTitle?: string | undefined;
  readonly responsibilities?: string | undefined;
  readonly supervisorWorkerId?: string | undefined;
  readonly clearSupervisor?: boolean | undefined;
  readonly delegationPolicy?: DelegationPolicy | undefined;
  readonly directReportWorkerIds?: readonly string[] | undefined;
  readonly description: string;
  readonly instructions: string;
  readonly visibility: WorkerVisibility;
  /** For a new worker only. */
  readonly permissionGrants?: readonly PermissionGrant[] | undefined;
  readonly concurrencyLimit: number;
  /** Lines of KEY=reference; without them the stored ones stay. */
  readonly environmentReferences?: string | undefined;
  /** A JSON object of strings; without it the stored ones stay. */
  readonly parameters?: string | undefined;
  readonly toolServerReferences?: readonly string[] | undefined;
  readonly avatar?: AgentAvatarInput | undefined;
  readonly clearAvatar?: boolean | undefined;
  /** The bridge does not send it. */
  readonly mutationScope?: "CONFIGURATION" | undefined;
}

export interface KnowledgeFileInput {
  readonly fileName: string;
  readonly displayName: string;
  readonly mediaType: string;
  /** Base64. */
  readonly content: string;
  readonly authorization?: UploadGrant | undefined;
  readonly access?: KnowledgeSourceAccess | undefined;
}
