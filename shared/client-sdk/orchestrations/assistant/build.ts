import { supportedLocales } from "@corvane/localization/locales.ts";
import * as z from "zod/mini";
import { parse } from "../../validation/parse.ts";
import { boundedString, count, filled, integer, list, trimmed, uuid } from "../../validation/schemas.ts";
import type { ValueRecord } from "../../validation/values.ts";
import type { ComponentResource } from "../components/component.ts";
import type { OrchestrationGraphCommand } from "../graphCommands.ts";
import type { GraphProblem } from "../graphValidation.ts";
import type { BuildProgress, ClarificationQuestion } from "./clarifications.ts";

/** Of one file that describes a process. */
export const ORCHESTRATION_SOURCE_MAX_BYTES = 4 * 1024 * 1024;
export const MAX_ORCHESTRATION_SOURCES = 5;
export const MAX_BUILD_PROMPT_LENGTH = 20_000;
const MAX_ENCODED_LENGTH = Math.ceil(ORCHESTRATION_SOURCE_MAX_BYTES / 3) * 4;

/**
 * Stamps proposals and test suites. Change it with the meaning of graphs: what an earlier client has made is then
 * made anew instead of being misread.
 */
export const ORCHESTRATION_CONTRACT_DIGEST = "orchestration-contract-1";

/** "DESCRIBE" also answers questions, and changes the proposal before it. */
export const BUILD_ACTIONS = ["DESCRIBE", "RETRY_RECOVERY"] as const;

const answer = () =>
  z.strictObject({
    questionId: boundedString(100, 1),
    optionId: boundedString(100),
    text: boundedString(500),
  });

const source = () =>
  z.union([
    /** Uploaded before. */
    z.strictObject({ id: uuid, name: filled(255) }),
    /** With its content in Base64. */
    z.strictObject({
      name: filled(255),
      mediaType: boundedString(255),
      content: boundedString(MAX_ENCODED_LENGTH, 1),
    }),
  ]);

const sources = () => list(source(), MAX_ORCHESTRATION_SOURCES);
export const assistantSources = /* @__PURE__ */ z.lazy(() => z.strictObject({ sources: sources() }));

const request = () => ({
  action: z.enum(BUILD_ACTIONS),
  expectedVersion: count,
  clientRequestId: uuid,
  /** The nodes that the user speaks of. */
  nodeIds: list(uuid, 100),
  prompt: boundedString(MAX_BUILD_PROMPT_LENGTH),
  planId: z.nullable(uuid),
  locale: z.enum(supportedLocales),
  sources: z.optional(sources()),
  answers: z.optional(list(answer(), 10)),
});

export const buildRequest = /* @__PURE__ */ z.lazy(() =>
  z
    .strictObject(request())
    .check(
      z.refine(
        ({ action, prompt, answers = [] }) =>
          action === "RETRY_RECOVERY" || prompt.trim() !== "" || answers.length > 0,
      ),
    ),
);
export type OrchestrationBuildRequest = Readonly<z.output<typeof buildRequest>>;
export type OrchestrationSource = NonNullable<OrchestrationBuildRequest["sources"]>[number];

/** Has a proposal made anew for the graph as it is now. */
export const buildRepair = /* @__PURE__ */ z.lazy(() =>
  z.strictObject({
    expectedVersion: count,
    clientRequestId: uuid,
    planId: uuid,
    locale: z.enum(supportedLocales),
    /** Why it couldn't be applied. */
    reason: trimmed(2000, false),
  }),
);
export type OrchestrationBuildRepair = Readonly<z.output<typeof buildRepair>>;

/** What the user has chosen for the open places of a proposal. */
export const buildBindings = /* @__PURE__ */ z.lazy(() =>
  z.strictObject({
    planId: uuid,
    proposalRevision: integer(1),
    choices: list(z.strictObject({ slotId: boundedString(200, 37), value: boundedString(500) }), 200, 1),
  }),
);
export type OrchestrationBuildBindings = Readonly<z.output<typeof buildBindings>>;

export const validateOrchestrationBuildRequest = (value: unknown): OrchestrationBuildRequest =>
  parse(buildRequest, value, "ORCHESTRATION_BUILD_REQUEST_INVALID");
export const validateOrchestrationBuildRepair = (value: unknown): OrchestrationBuildRepair =>
  parse(buildRepair, value, "ORCHESTRATION_BUILD_REPAIR_INVALID");
export const validateOrchestrationBuildBindings = (value: unknown): OrchestrationBuildBindings =>
  parse(buildBindings, value, "ORCHESTRATION_BUILD_BINDINGS_INVALID");

export interface BindingSlot {
  /** The node's id, a dot and the field. */
  readonly slotId: string;
  readonly nodeId: string;
  readonly path: string;
  /** Undefined for what is typed, such as a credential. */
  readonly resource?: ComponentResource | undefined;
}

export interface PlanNode {
  readonly action: "ADD" | "CHANGE" | "REMOVE";
  readonly componentKey: string;
  readonly label: string;
  readonly existingNodeId?: string | undefined;
}

export const BUILD_STATUSES = [
  "GENERATING",
  /** It has questions before it proposes anything. */
  "CLARIFYING",
  /** A long process is first told in words, and drawn once the user agrees. */
  "PLAN_REVIEW",
  "READY",
  /** Ready, with places that only the user can fill. */
  "NEEDS_INPUT",
  /** The user has asked something, and wants no change. */
  "ANSWERED",
  "FAILED",
] as const;

export interface OrchestrationBuildResponse {
  readonly status: (typeof BUILD_STATUSES)[number];
  readonly clientRequestId: string;
  readonly generationProgress?: BuildProgress | undefined;
  readonly planId: string;
  /** The definition's version that the proposal changes. */
  readonly baseVersion: number;
  readonly contractDigest: string;
  readonly proposalRevision: number;
  readonly summary: string;
  readonly questions: readonly ClarificationQuestion[];
  readonly plan: { readonly nodes: readonly PlanNode[]; readonly steps: readonly string[] };
  readonly commands: readonly OrchestrationGraphCommand[];
  readonly requiredBindings: readonly BindingSlot[];
  readonly consultation?: { readonly intent: ConsultationIntent; readonly text: string } | undefined;
  /** What a check has found in the graph as it is. */
  readonly issues?: readonly AssistantIssue[] | undefined;
  readonly failure?: string | undefined;
}

export interface AssistantIssue {
  readonly code: GraphProblem | "COMPONENT_UNAVAILABLE";
  readonly nodeId?: string | undefined;
  /** "nodeConfigurations", the node's id and the setting; "graph" for what concerns no single node. */
  readonly path?: string | undefined;
}

export const CONSULTATION_INTENTS = ["QUESTION", "CONFIGURATION_CHECK"] as const;
export type ConsultationIntent = (typeof CONSULTATION_INTENTS)[number];

/** A change that a single request answers with, without a conversation. */
export interface GraphDiffRequest {
  readonly expectedVersion: number;
  readonly nodeIds: readonly string[];
  readonly prompt: string;
  readonly repair: boolean;
}
export type ConfigurationDiffRequest = Omit<GraphDiffRequest, "repair">;

export interface GraphDiff {
  readonly baseVersion: number;
  readonly summary: string;
  readonly commands: readonly OrchestrationGraphCommand[];
  readonly requiredBindings: readonly BindingSlot[];
}
export interface ConfigurationDiff {
  readonly baseVersion: number;
  readonly summary: string;
  readonly nodes: readonly { readonly nodeId: string; readonly config: ValueRecord }[];
}

const MAX_SESSION_LENGTH = 2_000_000;

/** The conversation as its page keeps it. */
export const assistantSessionRequest = /* @__PURE__ */ z.lazy(() =>
  z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("LOAD"), revision: count, state: z.null() }),
    z.strictObject({
      type: z.literal("SAVE"),
      revision: count,
      state: z
        .record(z.string(), z.unknown())
        .check(z.refine((state) => JSON.stringify(state).length <= MAX_SESSION_LENGTH)),
    }),
    z.strictObject({ type: z.literal("CLEAR"), revision: count, state: z.null() }),
  ]),
);
export type AssistantSessionRequest = Readonly<z.output<typeof assistantSessionRequest>>;
export const validateOrchestrationAssistantSession = (value: unknown): AssistantSessionRequest =>
  parse(assistantSessionRequest, value, "ORCHESTRATION_ASSISTANT_SESSION_INVALID");

export interface AssistantSession {
  /** 0 while nothing is stored. */
  readonly revision: number;
  readonly state: ValueRecord | null;
}

export const MAX_HISTORY_TITLE_LENGTH = 120;

/** The member's conversations in the whole workspace. */
export const assistantWorkspaceRequest = /* @__PURE__ */ z.lazy(() =>
  z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("HISTORY") }),
    z.strictObject({
      type: z.literal("RENAME"),
      orchestrationId: uuid,
      title: trimmed(MAX_HISTORY_TITLE_LENGTH),
    }),
    /** Ends a build that nobody waits for any more. */
    z.strictObject({ type: z.literal("STOP"), orchestrationId: uuid, clientRequestId: uuid }),
  ]),
);
export type AssistantWorkspaceRequest = Readonly<z.output<typeof assistantWorkspaceRequest>>;
export const validateOrchestrationAssistantWorkspace = (value: unknown): AssistantWorkspaceRequest =>
  parse(assistantWorkspaceRequest, value, "ORCHESTRATION_ASSISTANT_WORKSPACE_INVALID");

export interface AssistantHistoryEntry {
  readonly orchestrationId: string;
  readonly orchestrationName: string;
  readonly title: string;
  readonly updatedAt: string;
}
export interface AssistantWorkspace {
  /** The latest first. */
  readonly history: readonly AssistantHistoryEntry[];
  readonly isEnabled: boolean;
  /** The member has a model that the assistant may ask. */
  readonly hasModel: boolean;
}
