import type {
  AgentRunPage,
  AgentRunQuery,
  AgentRunStart,
  EmployeeSchedule,
  ModelHealth,
  WorkerTokenUsage,
} from "@corvane/client-sdk/agents/activity.ts";
import type {
  DigitalEmployeeDirectoryQuery,
  DirectoryPage,
  DirectoryQuery,
  Page,
  PageQuery,
} from "@corvane/client-sdk/agents/directory.ts";
import type { AgentMutation, KnowledgeFileInput } from "@corvane/client-sdk/agents/inputs.ts";
import type {
  KnowledgeDecision,
  KnowledgeDocumentQuery,
  KnowledgeFolderFiles,
  KnowledgeFolderQuery,
  KnowledgeGraph,
  KnowledgeLibraryEntry,
  KnowledgeLibraryQuery,
  KnowledgePreview,
  KnowledgeRetrievalResult,
  KnowledgeRetrievalScope,
  KnowledgeSource,
  KnowledgeSourceQuery,
  KnowledgeUploadPolicy,
} from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentKnowledgeChunk } from "@corvane/client-sdk/agents/knowledgeChunks.ts";
import type {
  MemoryCorrection,
  MemoryPolicyInput,
  MemorySnapshotInput,
} from "@corvane/client-sdk/agents/memory.ts";
import type {
  LibrarySource,
  OwnedSkillDetail,
  OwnedSkillUploadFile,
  SelectableSkill,
  SkillSelectionQuery,
} from "@corvane/client-sdk/agents/ownedSkills.ts";
import type {
  AgentEditorOptions,
  AgentSurface,
  AgentTestSnapshot,
  LifecycleResult,
} from "@corvane/client-sdk/agents/pageData.ts";
import type { PermissionGrant, PermissionPolicy } from "@corvane/client-sdk/agents/permissions.ts";
import type {
  AgentBudget,
  AgentCategoryInput,
  DelegationCapability,
  DelegationLimits,
  DigitalEmployeeArchiveImpact,
  DigitalEmployeeArchiveResolution,
  LifecycleOperation,
  McpServerInput,
  WorkerKind,
  WorkerVersion,
} from "@corvane/client-sdk/agents/workers.ts";
import type { UploadGrant, UploadRequest } from "@corvane/client-sdk/controlPlane/operations/files.ts";
import type { ExecutionMessage } from "@corvane/client-sdk/executions/records.ts";
import type { KnowledgeSourceAccess } from "@corvane/client-sdk/knowledge/sourceAccess.ts";
import type { ModelDiscoveryApi } from "./runtime/discovery.ts";

/** The agents service as the screens use it, bound to the current workspace. */

type Write<Input extends unknown[] = []> = (id: string, version: number, ...input: Input) => Promise<unknown>;
type SkillWrite<Input extends unknown[]> = (
  workerId: string,
  skillId: string,
  version: number,
  ...input: Input
) => Promise<unknown>;
type SkillUpload = (
  workerId: string,
  name: string,
  description: string,
  files: readonly OwnedSkillUploadFile[],
) => Promise<unknown>;

interface WorkersApi {
  readonly loadDirectoryPage: (query: DirectoryQuery) => Promise<DirectoryPage>;
  readonly loadDigitalEmployeePage: (query: DigitalEmployeeDirectoryQuery) => Promise<DirectoryPage>;
  readonly loadEditorOptions: (
    surface: AgentSurface,
    employeeId: string | undefined,
  ) => Promise<AgentEditorOptions>;
  readonly checkDigitalEmployeeName: (name: string) => Promise<{ readonly available: boolean }>;
  readonly create: (mutation: AgentMutation) => Promise<string>;
  readonly duplicate: (id: string) => Promise<string>;
  readonly update: Write<[AgentMutation]>;
  readonly updateCategoryAssignment: Write<[categoryId: string | undefined, WorkerKind]>;
  readonly loadArchiveImpact: (id: string) => Promise<DigitalEmployeeArchiveImpact>;
  readonly archive: Write<[WorkerKind, DigitalEmployeeArchiveResolution?]>;
  readonly restore: Write<[WorkerKind]>;
  readonly archiveMany: (agents: readonly WorkerVersion[]) => Promise<unknown>;
  readonly restoreMany: (agents: readonly WorkerVersion[]) => Promise<unknown>;
  readonly changeDigitalEmployeeLifecycle: (
    operation: LifecycleOperation,
    employees: readonly WorkerVersion[],
  ) => Promise<LifecycleResult>;
  readonly loadPermissions: (kind: WorkerKind, id: string) => Promise<PermissionPolicy>;
  readonly savePermissions: (
    kind: WorkerKind,
    id: string,
    version: number,
    grants: readonly PermissionGrant[],
  ) => Promise<PermissionPolicy>;
  readonly publishRelease: Write<[summary: string]>;
  readonly restoreRelease: (
    id: string,
    releaseId: string,
    version: number,
    summary: string,
  ) => Promise<unknown>;
  readonly updateBudget: Write<[AgentBudget]>;
  readonly ostrelGovernance: (id: string, register: boolean) => Promise<{ readonly registered: boolean }>;
  readonly createCategory: (input: AgentCategoryInput) => Promise<unknown>;
  readonly updateCategory: Write<[AgentCategoryInput]>;
  readonly archiveCategory: Write;
  readonly restoreCategory: Write;
  readonly registerMcpServer: (input: Required<McpServerInput>) => Promise<unknown>;
  readonly updateMcpServer: Write<[Required<McpServerInput>]>;
  readonly loadDelegationCapability: (id: string) => Promise<DelegationCapability>;
  readonly configureDelegationCapability: (
    id: string,
    version: number | undefined,
    limits: DelegationLimits,
  ) => Promise<unknown>;
}

interface RunsApi {
  readonly startTest: (id: string, version: number, prompt: string) => Promise<AgentRunStart>;
  readonly loadTest: (attemptId: string, afterSeq: number) => Promise<AgentTestSnapshot>;
  readonly cancelTest: (attemptId: string) => Promise<unknown>;
  readonly cancelExecutions: (id: string, kind: WorkerKind) => Promise<number>;
  readonly loadRunPage: (id: string, query: AgentRunQuery) => Promise<AgentRunPage>;
  readonly loadExecutionMessages: (
    workItemId: string | undefined,
    attemptId: string,
    afterSeq: number,
  ) => Promise<readonly ExecutionMessage[]>;
  readonly loadDigitalEmployeeSchedulePage: (id: string, query: PageQuery) => Promise<Page<EmployeeSchedule>>;
  readonly digitalEmployeeModelHealth: (id: string, check: boolean) => Promise<ModelHealth>;
  readonly digitalEmployeeTokenUsage: (
    id: string,
    range: Readonly<Record<"from" | "to", string>>,
  ) => Promise<WorkerTokenUsage>;
}

interface SkillsApi {
  readonly loadOwnedSkill: (workerId: string, skillId: string, kind: WorkerKind) => Promise<OwnedSkillDetail>;
  readonly loadPersonalSkillPage: (query: SkillSelectionQuery) => Promise<Page<SelectableSkill>>;
  readonly uploadOwnedSkill: SkillUpload;
  readonly uploadDigitalEmployeeSkill: SkillUpload;
  readonly importAgentLibrarySkill: SkillWrite<[LibrarySource]>;
  readonly addPersonalSkillToDigitalEmployee: SkillWrite<[LibrarySource]>;
  readonly updateOwnedSkill: SkillWrite<[name: string, description: string, WorkerKind]>;
  readonly replaceOwnedSkillFiles: SkillWrite<
    [readonly OwnedSkillUploadFile[], name: string, description: string, WorkerKind]
  >;
  readonly setOwnedSkillEnabled: SkillWrite<[boolean, WorkerKind]>;
  readonly upsertOwnedSkillFile: SkillWrite<[path: string, content: string, mediaType: string, WorkerKind]>;
  readonly deleteOwnedSkill: SkillWrite<[WorkerKind]>;
}

interface MemoryApi {
  readonly promoteMemory: Write;
  readonly correctAndPromoteMemory: Write<[MemoryCorrection]>;
  readonly rejectMemory: Write<[reason: string]>;
  readonly invalidateMemory: Write<[reason: string]>;
  readonly updateMemorySnapshot: Write<[MemorySnapshotInput]>;
  readonly updateMemoryPolicy: Write<[MemoryPolicyInput]>;
}

type Ids = readonly string[];
type LibraryPage = Promise<Page<KnowledgeLibraryEntry>>;

export interface KnowledgeApi {
  readonly digitalEmployeeKnowledgeSources: (
    id: string,
    query: KnowledgeSourceQuery,
  ) => Promise<Page<KnowledgeSource>>;
  readonly knowledgeUploadPolicy: () => Promise<KnowledgeUploadPolicy>;
  readonly authorizeKnowledgeUploadBatch: (
    id: string,
    files: readonly UploadRequest[],
  ) => Promise<readonly UploadGrant[]>;
  readonly uploadKnowledgeSource: (id: string, file: KnowledgeFileInput) => Promise<unknown>;
  readonly previewKnowledgeSource: (id: string, file: KnowledgeFileInput) => Promise<KnowledgePreview>;
  readonly processKnowledgeSource: (sourceId: string) => Promise<unknown>;
  readonly retryKnowledgeSource: Write;
  readonly terminateKnowledgeSource: Write;
  readonly archiveKnowledgeSource: Write;
  readonly restoreKnowledgeSource: Write;
  readonly deleteKnowledgeSource: Write;
  readonly updateKnowledgeSourceAccess: Write<[KnowledgeSourceAccess["visibility"], actorIds: Ids]>;
  readonly listKnowledgeChunks: (sourceId: string) => Promise<readonly AgentKnowledgeChunk[]>;
  readonly updateKnowledgeChunk: (
    sourceId: string,
    chunkId: string,
    version: number,
    content: string,
  ) => Promise<unknown>;
  readonly deleteKnowledgeChunk: (sourceId: string, chunkId: string, version: number) => Promise<unknown>;
  readonly getKnowledgeSourceGraph: (sourceId: string) => Promise<KnowledgeGraph>;
  readonly reviewKnowledgeGraphNode: Write<[KnowledgeDecision]>;
  readonly reviewKnowledgeGraphEdge: Write<[KnowledgeDecision]>;
  readonly testKnowledgeRetrieval: (
    id: string,
    query: string,
    topK: number,
    scope: KnowledgeRetrievalScope,
  ) => Promise<KnowledgeRetrievalResult>;
  readonly digitalEmployeeLibraries: (id: string, query: KnowledgeLibraryQuery) => LibraryPage;
  readonly digitalEmployeeKnowledgeFolders: (
    id: string,
    libraryId: string,
    query: KnowledgeFolderQuery,
  ) => LibraryPage;
  readonly digitalEmployeeKnowledgeDocuments: (id: string, query: KnowledgeDocumentQuery) => LibraryPage;
  readonly associateDigitalEmployeeKnowledgeDocuments: (
    id: string,
    documentIds: Ids,
    folderIds: Ids,
    removedFolderIds: Ids,
    libraryIds: Ids,
    removedLibraryIds: Ids,
    folderFiles: KnowledgeFolderFiles | undefined,
  ) => Promise<unknown>;
}

export type AgentsApi = WorkersApi & ModelDiscoveryApi & RunsApi & SkillsApi & MemoryApi & KnowledgeApi;
