import * as z from "zod/mini";
import { graphCommand } from "../../orchestrations/commandRules.ts";
import { MAX_BATCH_COMMANDS } from "../../orchestrations/graphCommands.ts";
import type { OrchestrationEntryForm, OrchestrationSteps } from "../../orchestrations/entryForm.ts";
import type {
  GraphBatchResult,
  OrchestrationCallContract,
  OrchestrationComponentCatalog,
  OrchestrationDefinitionPage,
  OrchestrationDefinitionPageRequest,
  OrchestrationDetailData,
  OrchestrationListData,
  OrchestrationSummary,
  OrchestrationTemplatePage,
  OrchestrationTemplatePageRequest,
  OrchestrationWorkspaceAccess,
  PublishedOrchestrationVersion,
  PublishedOrchestrationVersionPage,
  TransferAnswer,
  TransferRequest,
} from "../../orchestrations/productRecords.ts";
import {
  MAX_OPTIMIZED_PROMPT_LENGTH,
  orchestrationDescription,
  orchestrationName,
} from "../../orchestrations/recordRules.ts";
import { boundedString, count, filled, list, parsedBy, trimmed, uuid } from "../../validation/schemas.ts";
import { body, entityTag, operation, query } from "../operation.ts";

const WORKSPACE = "/v1/tenants/{tenantId}/workspaces/{workspaceId}";
const ORCHESTRATIONS = `${WORKSPACE}/orchestrations`;
const ORCHESTRATION = `${ORCHESTRATIONS}/{orchestrationId}`;
const TEMPLATES = `${WORKSPACE}/orchestration-templates`;
const COMPONENTS = `${WORKSPACE}/orchestration-components`;
const workspace = ["tenantId", "workspaceId"] as const;
const orchestration = [...workspace, "orchestrationId"] as const;
const template = [...workspace, "templateId"] as const;

/** A graph's nodes may hold long prompts and code. */
const MAX_GRAPH_BYTES = 16 * 1024 * 1024;

const basics = z.lazy(() =>
  z.strictObject({ name: orchestrationName, description: orchestrationDescription }),
);
const command = parsedBy(graphCommand);
const batch = z.lazy(() =>
  z.strictObject({
    expectedVersion: count,
    commandId: uuid,
    commands: list(command, MAX_BATCH_COMMANDS, 1),
    atomicHistory: z.boolean(),
    assistantProposalId: z.optional(filled(200)),
    assistantProposalRevision: z.optional(count),
  }),
);
const templateInput = () => ({
  name: trimmed(120),
  description: trimmed(10_000, false),
  category: trimmed(60),
  visibleToWorkspace: z.boolean(),
});

const MAX_INSTRUCTION_LENGTH = 100_000;

const promptOptimization = z.lazy(() =>
  z.strictObject({
    prompt: filled(MAX_OPTIMIZED_PROMPT_LENGTH),
    /** Empty for the workspace's own model. */
    provider: boundedString(80),
    modelId: boundedString(500),
  }),
);
export type PromptOptimization = z.infer<typeof promptOptimization>;

const instructionPreview = z.lazy(() =>
  z.strictObject({
    prompt: boundedString(MAX_INSTRUCTION_LENGTH),
    provider: boundedString(80),
    modelId: boundedString(500),
    instructionContext: z.strictObject({
      componentKey: boundedString(120),
      /** The agent, digital employee or squad that gets the instruction. */
      workerId: z.optional(boundedString(128)),
      /** What to call the values that the text refers to. */
      references: z.optional(z.record(boundedString(2000), boundedString(1000))),
      /** What to call the value that is handed over with the text. */
      input: z.optional(boundedString(1000)),
      resultSchema: z.optional(z.record(z.string(), z.unknown())),
    }),
  }),
);
export type InstructionPreviewRequest = z.infer<typeof instructionPreview>;

export interface InstructionPreview {
  /** As it is received, with names in place of values. */
  readonly instruction: string;
}

/** Editing also needs the workspace's consent, which each handler checks. */
export const orchestrationOperations = {
  listOrchestrationsV1: operation(`GET ${ORCHESTRATIONS}`, ...workspace).returns<unknown>(),
  getOrchestrationV1: operation(`GET ${ORCHESTRATION}`, ...orchestration).returns<unknown>(),
  createOrchestrationV1: operation(`POST ${ORCHESTRATIONS}`, ...workspace, body(basics))
    .creates()
    .returns<unknown>(),
  updateOrchestrationV1: operation(
    `PATCH ${ORCHESTRATION}`,
    ...orchestration,
    entityTag,
    body(basics),
  ).returns<unknown>(),
  applyOrchestrationGraphV1: operation(
    `POST ${ORCHESTRATION}/graph-commands`,
    ...orchestration,
    entityTag,
    body(z.lazy(() => z.strictObject({ command }))),
  )
    .maxBody(MAX_GRAPH_BYTES)
    .returns<unknown>(),
  applyOrchestrationGraphMutationBatch: operation(
    `POST ${ORCHESTRATION}/graph-batches`,
    ...orchestration,
    body(batch),
  )
    .maxBody(MAX_GRAPH_BYTES)
    .returns<GraphBatchResult>(),
  validateOrchestrationGraphV1: operation(
    `GET ${ORCHESTRATION}/validation`,
    ...orchestration,
  ).returns<unknown>(),
  publishOrchestrationV1: operation(
    `POST ${ORCHESTRATION}/publications`,
    ...orchestration,
    entityTag,
  ).returns<unknown>(),
  listOrchestrationRunsV1: operation(`GET ${ORCHESTRATION}/runs`, ...orchestration).returns<unknown>(),

  loadOrchestrationWorkspaceAccess: operation(
    `GET ${WORKSPACE}/orchestration-access`,
    ...workspace,
  ).returns<OrchestrationWorkspaceAccess>(),
  optimizeOrchestrationPrompt: operation(
    `POST ${WORKSPACE}/orchestration-prompts:optimize`,
    ...workspace,
    body(promptOptimization),
  ).returns<{ readonly prompt: string }>(),
  previewOrchestrationInstruction: operation(
    `POST ${WORKSPACE}/orchestration-prompts:preview`,
    ...workspace,
    body(instructionPreview),
  ).returns<InstructionPreview>(),
  loadOrchestrationList: operation(`GET ${WORKSPACE}/orchestration-list`, ...workspace, "locale").returns<
    Omit<OrchestrationListData, "members">
  >(),
  loadOrchestrationDefinitionPage: operation(
    `GET ${WORKSPACE}/orchestration-pages`,
    ...workspace,
    query<OrchestrationDefinitionPageRequest>(),
  ).returns<OrchestrationDefinitionPage>(),
  loadOrchestrationDetail: operation(
    `GET ${ORCHESTRATION}/detail`,
    ...orchestration,
  ).returns<OrchestrationDetailData>(),
  getOrchestrationEntryInputV1: operation(
    `GET ${ORCHESTRATION}/entry-input`,
    ...orchestration,
  ).returns<OrchestrationEntryForm>(),
  /** For who is asked to let it run. */
  describeOrchestrationStepsV1: operation(
    `GET ${ORCHESTRATION}/steps`,
    ...orchestration,
  ).returns<OrchestrationSteps>(),

  loadPublishedOrchestrationVersionPage: operation(
    `GET ${ORCHESTRATION}/versions`,
    ...orchestration,
    query<{
      readonly query?: string | undefined;
      readonly page: number;
      readonly pageSize: number;
      readonly publishedFrom?: string | undefined;
      readonly publishedBefore?: string | undefined;
    }>(),
  ).returns<PublishedOrchestrationVersionPage>(),
  loadActivePublishedOrchestrationVersion: operation(
    `GET ${ORCHESTRATION}/active-version`,
    ...orchestration,
  ).returns<PublishedOrchestrationVersion | undefined>(),
  activatePublishedOrchestrationVersion: operation(
    `POST ${ORCHESTRATION}/versions/{snapshotId}:activate`,
    ...orchestration,
    "snapshotId",
  ),
  /** From now on it is the one that starts by itself in the caller's name. */
  confirmOrchestrationVersionV1: operation(
    `POST ${ORCHESTRATION}/versions/{snapshotId}:confirm`,
    ...orchestration,
    "snapshotId",
  ),
  loadOrchestrationCallContract: operation(
    `GET ${ORCHESTRATION}/call-contract`,
    ...orchestration,
  ).returns<OrchestrationCallContract>(),

  /** Into the trash. */
  deleteOrchestration: operation(`DELETE ${ORCHESTRATION}`, ...orchestration, entityTag),
  restoreOrchestration: operation(`POST ${ORCHESTRATION}:restore`, ...orchestration, entityTag),
  purgeOrchestration: operation(`POST ${ORCHESTRATION}:purge`, ...orchestration, entityTag),
  disableOrchestration: operation(`POST ${ORCHESTRATION}:disable`, ...orchestration, entityTag),
  /** All or none. */
  applyOrchestrationLifecycleBatch: operation(
    `POST ${WORKSPACE}/orchestration-lifecycle`,
    ...workspace,
    body(
      z.lazy(() =>
        z.strictObject({
          action: z.enum(["ENABLE", "DISABLE", "DELETE"]),
          items: list(z.strictObject({ id: uuid, expectedVersion: count }), 100, 1),
        }),
      ),
    ),
  ),
  transferOrchestrations: operation(
    `POST ${WORKSPACE}/orchestration-transfers`,
    ...workspace,
    body<TransferRequest>(),
  )
    .creates()
    .maxBody(MAX_GRAPH_BYTES)
    .returns<TransferAnswer<TransferRequest>>(),

  loadOrchestrationComponentCatalog: operation(
    `GET ${COMPONENTS}`,
    ...workspace,
    "locale",
  ).returns<OrchestrationComponentCatalog>(),
  setOrchestrationComponentPolicy: operation(
    `PUT ${COMPONENTS}/{componentKey}/policy`,
    ...workspace,
    "componentKey",
    body(
      z.lazy(() =>
        z.strictObject({
          availability: z.enum(["AVAILABLE", "DISABLED", "HIDDEN"]),
          reason: trimmed(500, false),
        }),
      ),
    ),
  ).role("ADMIN"),
  clearOrchestrationComponentPolicy: operation(
    `DELETE ${COMPONENTS}/{componentKey}/policy`,
    ...workspace,
    "componentKey",
  ).role("ADMIN"),

  loadOrchestrationTemplatePage: operation(
    `GET ${TEMPLATES}`,
    ...workspace,
    "locale",
    query<OrchestrationTemplatePageRequest>(),
  ).returns<OrchestrationTemplatePage>(),
  createOrchestrationFromTemplate: operation(
    `POST ${WORKSPACE}/orchestration-template-versions/{templateVersionId}:use`,
    ...workspace,
    "templateVersionId",
    body(basics),
  )
    .creates()
    .returns<OrchestrationSummary>(),
  createOrchestrationTemplate: operation(
    `POST ${TEMPLATES}`,
    ...workspace,
    body(
      z.lazy(() => z.strictObject({ orchestrationId: uuid, definitionVersion: count, ...templateInput() })),
    ),
  ).creates(),
  updateOrchestrationTemplate: operation(
    `PUT ${TEMPLATES}/{templateId}`,
    ...template,
    entityTag,
    body(z.lazy(() => z.strictObject(templateInput()))),
  ),
  refreshOrchestrationTemplate: operation(
    `POST ${TEMPLATES}/{templateId}:refresh`,
    ...template,
    entityTag,
    body(z.lazy(() => z.strictObject({ sourceDefinitionVersion: count }))),
  ),
  deleteOrchestrationTemplate: operation(`DELETE ${TEMPLATES}/{templateId}`, ...template, entityTag),
  /** Answers the orchestration in which an administrator edits the workspace's own form of the template. */
  editSystemOrchestrationTemplate: operation(`POST ${TEMPLATES}/{templateId}:edit`, ...template, body(basics))
    .role("ADMIN")
    .returns<OrchestrationSummary>(),
  restoreSystemOrchestrationTemplate: operation(`POST ${TEMPLATES}/{templateId}:restore`, ...template).role(
    "ADMIN",
  ),
};
