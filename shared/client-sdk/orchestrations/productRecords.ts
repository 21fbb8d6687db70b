import type { WorkspaceRole } from "../controlPlane/operation.ts";
import type { WorkbenchModelOption } from "../modelProviders/options.ts";
import type { ValueRecord } from "../validation/values.ts";
import type { OrchestrationComponent } from "./components/component.ts";
import type { OrchestrationGraphCommand } from "./graphCommands.ts";
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
  OrchestrationViewport,
} from "./graph.ts";
import type { GraphIssue } from "./graphValidation.ts";
import type { OrchestrationWorkspacePolicy } from "./governance/policy.ts";

/** What the control plane tells the orchestration screens. Times are ISO 8601. */

export interface NumberedOrchestrationPage<Item> {
  readonly items: readonly Item[];
  readonly total: number;
  /** From 1. */
  readonly page: number;
  readonly pageSize: number;
}

/** What runs when somebody starts the orchestration. */
export interface ActivePublishedVersion {
  readonly snapshotId: string;
  /** Counts the publications of the orchestration, from 1. */
  readonly number: number;
  /** The definition's version that it was taken from. */
  readonly definitionVersion: number;
  readonly publishedAt: string;
}

export interface OrchestrationSummary {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly version: number;
  readonly nodeCount: number;
  /** How it starts: the component keys of its entry nodes. */
  readonly entryComponentKeys: readonly string[];
  /** "DISABLED": somebody has switched it off. */
  readonly status: "DRAFT" | "PUBLISHED" | "DISABLED";
  readonly activeVersion?: ActivePublishedVersion | undefined;
  /** Whether the graph has changed since it was last published. */
  readonly hasUnpublishedChanges: boolean;
  /** Of the version published last, which needn't be the active one. */
  readonly latestVersionNumber?: number;
  readonly createdBy: string;
  readonly updatedBy: string;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** Only in the trash. */
  readonly deletedAt?: string | undefined;
}

export type OrchestrationDefinitionPage = NumberedOrchestrationPage<OrchestrationSummary>;

/** Further keys are the filters of `OrchestrationListFilter`. */
export interface OrchestrationDefinitionPageRequest extends OrchestrationListFilter {
  readonly page: number;
  /** At most 100. */
  readonly pageSize: number;
  /** In names and descriptions. */
  readonly query?: string | undefined;
  readonly status?: OrchestrationSummary["status"] | undefined;
  /** The trash. */
  readonly deleted?: boolean | undefined;
}

export const ORCHESTRATION_RUN_SOURCES = [
  "GROUP_CHAT",
  "TASK_COMMENT",
  "WORK_ITEM",
  "TRIGGER_DELIVERY",
  "API",
  "DEBUG",
  "NODE",
  "RETRY",
  "MANUAL",
] as const;
export const ORCHESTRATION_RUN_MODES = ["FULL", "SINGLE_NODE"] as const;

export interface OrchestrationListFilter {
  readonly actorId?: string | undefined;
  readonly definitionId?: string | undefined;
  readonly from?: string | undefined;
  /** Exclusive. */
  readonly to?: string | undefined;
  readonly source?: (typeof ORCHESTRATION_RUN_SOURCES)[number] | undefined;
  readonly mode?: (typeof ORCHESTRATION_RUN_MODES)[number] | undefined;
}

export interface OrchestrationMemberOption {
  readonly id: string;
  readonly name: string;
  readonly role: string;
  readonly avatarUrl?: string | undefined;
}

export interface OrchestrationActorOption {
  readonly id: string;
  readonly name: string;
  readonly roleTitle?: string | undefined;
  /** At work, so that a step may have to wait for it. */
  readonly isBusy?: boolean | undefined;
}

export type ComponentAvailability = "AVAILABLE" | "DISABLED" | "HIDDEN";

/** The rest of a component's data is in the registry, under its key. */
export interface OrchestrationCatalogComponent extends Pick<
  OrchestrationComponent,
  "key" | "category" | "glyph"
> {
  /** In the user's language. */
  readonly name: string;
  readonly description: string;
  /** Nodes that are already there stay; a component that isn't available can't be added or published. */
  readonly availability: ComponentAvailability;
  /** Why an administrator has restricted it. */
  readonly reason?: string | undefined;
}

export type OrchestrationComponentCatalog = readonly OrchestrationCatalogComponent[];

/** What the panels offer to choose from. */
export interface OrchestrationResources {
  readonly members: readonly OrchestrationMemberOption[];
  readonly agents: readonly OrchestrationActorOption[];
  readonly digitalEmployees: readonly OrchestrationActorOption[];
  readonly squads: readonly OrchestrationActorOption[];
  readonly modelOptions: readonly WorkbenchModelOption[];
  readonly componentCatalog: OrchestrationComponentCatalog;
}

export const TEMPLATE_SCOPES = ["SYSTEM", "WORKSPACE"] as const;

export interface OrchestrationTemplateInput {
  readonly name: string;
  readonly description: string;
  readonly category: string;
  /** Otherwise only its creator sees it. */
  readonly visibleToWorkspace: boolean;
}

export interface OrchestrationTemplateGraph {
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
  readonly viewport: OrchestrationViewport;
}

export interface OrchestrationTemplate extends OrchestrationTemplateInput {
  readonly id: string;
  readonly version: number;
  readonly scope: (typeof TEMPLATE_SCOPES)[number];
  /** What an orchestration is created from; each saved state has its own. */
  readonly templateVersionId: string;
  /** For previews; secrets in it are masked, and `createFromTemplate` copies the real ones. */
  readonly graph: OrchestrationTemplateGraph;
  readonly nodeCount: number;
  readonly ownedByCurrentActor: boolean;
  /** The orchestration that it was taken from. */
  readonly definitionId?: string | undefined;
  readonly definitionVersion?: number | undefined;
  /** The source has changed since. */
  readonly sourceChanged?: boolean | undefined;
  /** Of a system template that this workspace has replaced with its own. */
  readonly customized?: boolean | undefined;
  readonly createdBy?: string | undefined;
  readonly publishedBy?: string | undefined;
  readonly updatedAt: string;
}

export interface OrchestrationTemplatePageRequest {
  readonly page: number;
  /** At most 100. */
  readonly pageSize: number;
  readonly query?: string | undefined;
  readonly category?: string | undefined;
  readonly scope?: OrchestrationTemplate["scope"] | undefined;
}

export type OrchestrationTemplatePage = NumberedOrchestrationPage<OrchestrationTemplate>;

/** The collection screen's data. */
export interface OrchestrationListData extends Partial<OrchestrationResources> {
  readonly actorId: string;
  readonly currentRole: WorkspaceRole;
  /** May create and change orchestrations. */
  readonly canEdit: boolean;
  /** The latest, for the first view; `loadDefinitionPage` has them all. */
  readonly definitions: OrchestrationDefinitionPage;
  readonly templates: readonly OrchestrationTemplate[];
  /** For administrators. */
  readonly workspacePolicy?: OrchestrationWorkspacePolicy | undefined;
}

export interface OrchestrationVariable {
  readonly id: string;
  readonly version: number;
  readonly name: string;
  readonly kind: "VALUE" | "SECRET_REFERENCE";
  readonly description: string;
  /** A second name by which texts can refer to it. */
  readonly bindingName?: string | undefined;
  /** Never of a secret. */
  readonly value?: string | undefined;
  /** Of a secret: another one after each new value, and says nothing about it. */
  readonly secretRevision?: string | undefined;
  readonly updatedBy?: string | undefined;
  readonly updatedAt?: string | undefined;
}

/** The builder's data. `coreOnly` leaves out what its panels offer to choose from. */
export interface OrchestrationDetailData extends Partial<OrchestrationResources> {
  readonly actorId: string;
  readonly currentRole: WorkspaceRole;
  readonly canEdit: boolean;
  /** With the real values of its configurations for those who may edit, else masked. */
  readonly definition: OrchestrationDefinition;
  readonly summary: OrchestrationSummary;
  readonly variables: readonly OrchestrationVariable[];
}

export interface OrchestrationValidation {
  readonly valid: boolean;
  readonly definitionVersion: number;
  readonly errors: readonly string[];
}

/** What a write has done to the graph, for a client that holds the version before it. */
export interface GraphChanges {
  readonly nodes: readonly OrchestrationNode[];
  readonly edges: readonly OrchestrationEdge[];
  readonly removedNodeIds: readonly string[];
  readonly removedEdgeIds: readonly string[];
  readonly selectedNodeIds: readonly string[];
  readonly viewport: OrchestrationViewport;
}

export interface GraphBatch {
  readonly expectedVersion: number;
  /** The same for each attempt: a batch that has been applied isn't applied again. */
  readonly commandId: string;
  readonly commands: readonly OrchestrationGraphCommand[];
  /** One step of the undo history for all commands together. */
  readonly atomicHistory: boolean;
  /** The build assistant's proposal that the commands come from. */
  readonly assistantProposalId?: string | undefined;
  readonly assistantProposalRevision?: number | undefined;
}

/**
 * A conflict is an `OrchestrationApiError` with the code "ORCHESTRATION_VERSION_CONFLICT" and `details.version`,
 * the present one; nothing of the batch has been applied then.
 */
export interface GraphBatchResult {
  /** After the batch. Each batch raises it by one. */
  readonly version: number;
  readonly undoCount: number;
  readonly redoCount: number;
  readonly updatedAt: string;
  /** Absent for a batch that an earlier attempt had applied: load the definition again. */
  readonly changes?: GraphChanges | undefined;
}

export interface PublishedOrchestrationVersion extends ActivePublishedVersion {
  readonly name: string;
  readonly publishedBy: string;
  readonly nodeCount: number;
  readonly active: boolean;
  /**
   * What starts by itself in the reader's name keeps to this earlier version until they confirm the active one; to
   * none if it is 0.
   */
  readonly keepsTo?: number;
}

export type PublishedOrchestrationVersionPage = NumberedOrchestrationPage<PublishedOrchestrationVersion>;

/** What another orchestration must give to call this one, and what it gets. */
export interface OrchestrationCallContract {
  readonly orchestrationId: string;
  readonly name: string;
  readonly snapshotId: string;
  readonly definitionVersion: number;
  readonly inputs: readonly {
    readonly name: string;
    readonly label: string;
    readonly type: string;
    readonly required: boolean;
  }[];
  /** JSON schemas by name. */
  readonly outputs: readonly { readonly name: string; readonly schema: ValueRecord }[];
  /** The published graph, to look into. Secrets in it are masked. */
  readonly graph: OrchestrationTemplateGraph;
}

export interface PublishResult {
  readonly webhook?: { readonly triggerId: string; readonly created: boolean; readonly secret?: string };
}

export type LifecycleAction = "ENABLE" | "DISABLE" | "DELETE";
export interface LifecycleItem {
  readonly id: string;
  readonly expectedVersion: number;
}

/** The right to create and change orchestrations. */
export interface OrchestrationWorkspaceAccess {
  readonly canAccess: boolean;
}

export const TRANSFER_FORMAT = "corvane.orchestrations/1";

/** Holds no secrets: sensitive values are left empty. */
export interface OrchestrationBundle {
  readonly format: string;
  readonly items: readonly {
    /** Its id where it was exported. */
    readonly sourceId: string;
    readonly name: string;
    readonly description: string;
    readonly nodes: readonly OrchestrationNode[];
    readonly edges: readonly OrchestrationEdge[];
    readonly viewport: OrchestrationViewport;
  }[];
  /** The workspace's variables that the items refer to. */
  readonly variables?: readonly BundleVariable[] | undefined;
}

export interface BundleVariable extends Pick<OrchestrationVariable, "name" | "kind" | "description"> {
  /** Never of a secret. */
  readonly value?: string | undefined;
}

/** A reference of a node to something outside its orchestration. */
export interface BundleDependency {
  readonly type: "orchestration" | (string & {});
  readonly originalId: string;
  /** The item that holds the reference. */
  readonly sourceId: string;
  readonly nodeId: string;
  /** The configuration's field. */
  readonly field: string;
  /** It exists in this workspace too. */
  readonly available: boolean;
}

export interface BundleBinding {
  readonly sourceId: string;
  readonly nodeId: string;
  readonly field: string;
  /** Empty to leave it open. */
  readonly targetId: string;
}

export type TransferRequest =
  | { readonly operation: "EXPORT"; readonly ids: readonly string[] }
  /** What a dependency of the type can be bound to. */
  | {
      readonly operation: "OPTIONS";
      readonly options: { readonly type: string; readonly query?: string | undefined };
    }
  | { readonly operation: "PREVIEW"; readonly bundle: ValueRecord }
  | { readonly operation: "PREVIEW"; readonly legacyFile: ValueRecord }
  | {
      readonly operation: "IMPORT";
      readonly bundle: ValueRecord;
      readonly bindings?: readonly BundleBinding[] | undefined;
    };

export interface TransferPreview {
  readonly bundle: OrchestrationBundle;
  readonly dependencies: readonly BundleDependency[];
  /** What is wrong with the items, which can be imported all the same. */
  readonly issues: readonly (GraphIssue & { readonly sourceId: string })[];
  /** The names of the variables that an administrator has to add here, since the import can't. */
  readonly missingVariables: readonly string[];
}

export interface TransferResult {
  readonly created: readonly { readonly id: string; readonly name: string; readonly sourceId: string }[];
}

export type TransferOption = OrchestrationActorOption;

export type TransferAnswer<Request extends TransferRequest> = Request extends { readonly operation: "EXPORT" }
  ? OrchestrationBundle
  : Request extends { readonly operation: "OPTIONS" }
    ? readonly TransferOption[]
    : Request extends { readonly operation: "PREVIEW" }
      ? TransferPreview
      : TransferResult;
