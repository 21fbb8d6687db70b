/*
 * Builds the blocks of assistant replies and keeps them current as nodes are configured.
 * `bindingBlocks` derives one block per node from its configuration, and `mergeBindingBlocks` puts
 * these into a reply, using id prefixes to tell which blocks it may replace.
 * `refreshAppliedBindingBlocks` runs both for the last applied build, while `consultationReply`
 * wraps such blocks in a new reply. The remaining functions select settled turns, locate issues
 * and word failures, values and component names for display.
 */
import type { MessageKey, Translate } from "@corvane/localization/translator.ts";
import { failureField } from "../../errors/failures.ts";
import { isRecord, isString } from "../../validation/values.ts";
import { deserializeOrchestrationApiError } from "../apiErrors.ts";
import { componentNameKey } from "../components/texts.ts";
import type { OrchestrationComponent } from "../components/component.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "../graph.ts";
import { validateOrchestrationConfiguration } from "../configuration.ts";
import { findComponent } from "../components/registry.ts";
import { nodeName } from "../nodeNames.ts";
import type { BindingSlot, OrchestrationBuildResponse } from "./build.ts";
import {
  satisfiesQuestion,
  type AssistantReply,
  type ClarificationAnswer,
  type ClarificationQuestion,
  type ReplyBlock,
} from "./clarifications.ts";

/** Blocks that the page adds, and replaces when it looks again. */
const GENERATED_BINDING = "configuration.";
const NODE_RULE = "rule.";

/** One exchange of the conversation. */
export interface AssistantTurn {
  readonly id: string;
  readonly prompt: string;
  readonly status:
    | "generating"
    | "clarifying"
    | "planned"
    | "ready"
    | "applied"
    | "discarded"
    | "answered"
    | "failed";
  readonly questions: readonly ClarificationQuestion[];
  readonly clarificationAnswers: readonly ClarificationAnswer[];
  /** It proposes changes of the graph. */
  readonly buildTask?: boolean | undefined;
  readonly reply?: AssistantReply | undefined;
  readonly failure?: string | undefined;
  readonly sourceNames?: readonly string[] | undefined;
}

export interface AssistantIssueLocation {
  readonly nodeId?: string;
  readonly path?: string;
}

/**
 * Captures the node id and the rest of the path, so "nodeConfigurations.<uuid>.data.url" yields
 * the uuid and "data.url".
 */
const NODE_PATH = /^nodeConfigurations\.([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.(.+)$/is;

/** The node, and its field, that an issue of a build is about. */
export function locateAssistantIssue(
  { path, nodeId }: { readonly path?: unknown; readonly nodeId?: unknown },
  fallbackNodeId?: string,
): AssistantIssueLocation {
  const whole = isString(path) ? path : undefined;
  const [, pathNodeId, rest] = NODE_PATH.exec(whole ?? "") ?? [];
  const isOfGraph = /^(?:edges\.|graph\.|graph$)/.test(whole ?? "");
  // An explicit node id wins over the one in the path, and the fallback comes last. Paths of the
  // graph itself skip the fallback: "edges.0" stays without a node even when the caller passes
  // one.
  const id = isString(nodeId) ? nodeId : (pathNodeId ?? (isOfGraph ? undefined : fallbackNodeId));
  const located = rest ?? whole;
  // Unknown parts are left out instead of being set to undefined.
  return { ...(id !== undefined && { nodeId: id }), ...(located !== undefined && { path: located }) };
}

type RuleTexts = Readonly<Record<string, readonly string[]>>;

/** The reply with these blocks in the place of those that an earlier merge has added. */
export function mergeBindingBlocks(
  reply: AssistantReply,
  bindings: readonly ReplyBlock[],
  rules: RuleTexts = {},
): AssistantReply {
  // A pending "bindings." block gives way only if a single new block of the same node covers all
  // its fields. One about `a` and `b` is dropped for a block with `a`, `b` and `c`, but stays
  // beside one with only `a`. The check on the length matters because `every` is true for an empty
  // list, which would drop blocks that name no fields.
  const isSuperseded = ({ id, kind, nodeId, fields = [] }: ReplyBlock) =>
    kind === "PENDING" &&
    id.startsWith("bindings.") &&
    fields.length > 0 &&
    bindings.some(
      (binding) => binding.nodeId === nodeId && fields.every((field) => binding.fields?.includes(field)),
    );
  // Blocks with the two generated prefixes go even when no new ones replace them, so merging
  // repeatedly leaves no duplicates.
  const kept = reply.blocks.filter(
    (block) =>
      !block.id.startsWith(GENERATED_BINDING) && !block.id.startsWith(NODE_RULE) && !isSuperseded(block),
  );
  const ruleBlocks = Object.entries(rules).flatMap(([nodeId, texts]) =>
    texts.map(
      (text, index) => ({ id: `${NODE_RULE}${nodeId}.${index}`, kind: "RULE", nodeId, text }) as const,
    ),
  );
  return { ...reply, blocks: [...kept, ...bindings, ...ruleBlocks] };
}

/** What each node still lacks, or that it has all it needs where something had to be chosen. */
export function bindingBlocks(
  nodes: readonly Pick<OrchestrationNode, "id" | "componentKey" | "config">[],
  required: readonly BindingSlot[],
  t: Translate,
): ReplyBlock[] {
  return nodes.flatMap((node): ReplyBlock[] => {
    if (node.componentKey === "native.group") return [];
    // Only errors count as missing; issues of another severity don't make a node pending.
    const missing = validateOrchestrationConfiguration(node.componentKey, node.config)
      .filter(({ severity }) => severity === "error")
      .map(({ path }) => path);
    // Fields that refer to a resource and already hold a choice.
    const chosen = Object.entries(findComponent(node.componentKey)?.fields ?? {}).flatMap(
      ([path, { resource }]) =>
        resource && isString(node.config[path]) && node.config[path] !== "" ? [path] : [],
    );
    const asked = required.flatMap(({ nodeId, path }) => (nodeId === node.id ? [path] : []));
    // Missing fields push out all others, so a pending block lists just what is left to do.
    // Otherwise chosen `a` and asked `a`, `b` give a "CONFIGURED" block with `a`, `b`; the set
    // removes the repeat. With neither, the node gets no block.
    const fields = [...new Set(missing.length > 0 ? missing : [...chosen, ...asked])];
    if (fields.length === 0) return [];
    const kind = missing.length > 0 ? "PENDING" : "CONFIGURED";
    return [
      { id: GENERATED_BINDING + node.id, kind, nodeId: node.id, fields, text: nodeName(node, nodes, t) },
    ];
  });
}

/** The last build, once applied, says what its nodes still lack. */
export function refreshAppliedBindingBlocks(
  turns: readonly AssistantTurn[],
  { nodes }: Pick<OrchestrationDefinition, "nodes">,
  t: Translate,
  rules: RuleTexts = {},
): AssistantTurn[] {
  // Gives -1 if no turn matches; `turn` is then undefined and the turns come back unchanged, as a
  // new array.
  const index = turns.findLastIndex(({ buildTask, reply }) => buildTask || reply?.phase === "CONFIGURATION");
  const turn = turns[index];
  if (turn?.status !== "applied" || !turn.reply) return [...turns];
  // Once a reply has generated binding blocks, it is left as it is, and `rules` passed later are
  // not merged either.
  if (turn.reply.blocks.some(({ id }) => id.startsWith(GENERATED_BINDING))) return [...turns];
  const reply = mergeBindingBlocks(turn.reply, bindingBlocks(nodes, [], t), rules);
  return turns.with(index, { ...turn, reply });
}

/** Those that later requests can rely on. */
export const settledAssistantTurns = (turns: readonly AssistantTurn[]): AssistantTurn[] =>
  turns.filter(({ status, questions, clarificationAnswers, buildTask, reply }) => {
    // A clarifying turn counts only if it has questions. Every question must then have a fitting
    // answer, which turns without questions fulfil trivially.
    const isSettled =
      ["ready", "applied", "discarded"].includes(status) || (status === "clarifying" && questions.length > 0);
    return (
      isSettled &&
      !buildTask &&
      questions.every((question) =>
        clarificationAnswers.some(
          (answer) => answer.questionId === question.id && satisfiesQuestion(question, answer),
        ),
      ) &&
      !reply?.blocks.some(({ id }) => id.startsWith("consultation."))
    );
  });

export function consultationReply(
  { intent, text }: NonNullable<OrchestrationBuildResponse["consultation"]>,
  bindings: readonly ReplyBlock[],
  t: Translate,
): AssistantReply {
  const isCheck = intent === "CONFIGURATION_CHECK";
  const summary: ReplyBlock = {
    id: `consultation.${intent}`,
    kind: "SUMMARY",
    text: isCheck ? t("orchestration.assistant.configurationCheckSummary") : text,
  };
  const nothingPending: ReplyBlock = {
    id: "consultation.noPending",
    kind: "SUMMARY",
    text: t("orchestration.assistant.noPendingConfiguration"),
  };
  // Also true for an empty list, so a check that finds no bindings still reports that nothing is
  // pending. For other intents the bindings are ignored.
  const isDone = bindings.every(({ kind }) => kind !== "PENDING");
  const checked = isCheck ? [...bindings, ...(isDone ? [nothingPending] : [])] : [];
  return { phase: "PLAN", state: "READY", blocks: [summary, ...checked] };
}

/**
 * Finds a code inside a longer message. The closing `\b` refuses longer codes that merely begin
 * with one of these, since an underscore is a word character.
 */
const STORAGE_CODE = /\bORCHESTRATION_ASSISTANT_SESSION_(?:INVALID|CONFLICT)\b/;
const storageMessages = new Map<string, MessageKey>([
  ["ORCHESTRATION_ASSISTANT_SESSION_INVALID", "orchestration.assistant.storageInvalid"],
  ["ORCHESTRATION_ASSISTANT_SESSION_CONFLICT", "orchestration.assistant.storageConflict"],
]);

export function assistantStorageErrorMessage(failure: unknown, t: Translate): string {
  const message = failureField(failure, "message");
  // A structured code takes precedence, and the message is searched only without one. A code that
  // the map lacks gets the general storage message.
  const code =
    deserializeOrchestrationApiError(failure)?.code ??
    STORAGE_CODE.exec(isString(message) ? message : "")?.[0] ??
    "";
  return t(storageMessages.get(code) ?? "orchestration.assistant.storageFailed");
}

/** A configuration's value as people read it. */
export function formatDiffValue(value: unknown, t: Translate, locale: string): string {
  const format = (inner: unknown) => formatDiffValue(inner, t, locale);
  if (typeof value === "boolean") return t(value ? "orchestration.diff.yes" : "orchestration.diff.no");
  // By default at most three decimals would be shown, turning 0.12345 into 0.123 and hiding small
  // differences.
  if (typeof value === "number")
    return new Intl.NumberFormat(locale, { maximumFractionDigits: 20 }).format(value);
  if (Array.isArray(value)) return value.map(format).join("; ");
  if (isRecord(value)) {
    const { name, value: own } = value;
    // Only a record with exactly these two keys is shown as a pair: name "a" and value 1 give "a =
    // 1". A third key leads to the general "key: value" form.
    const isNamed = Object.keys(value).toSorted().join() === "name,value";
    if (isNamed) return `${format(name)} = ${format(own)}`;
    return Object.entries(value)
      .map(([key, inner]) => `${key}: ${format(inner)}`)
      .join(", ");
  }
  // Null and undefined end up here and read as unset.
  return isString(value) ? value : t("orchestration.diff.unset");
}

export function componentDisplayLabel(componentKey: string, t: Translate): string {
  const key = componentNameKey({ key: componentKey as OrchestrationComponent["key"] });
  // A translation equal to its own key is taken as missing, and the raw component key is shown
  // instead.
  const label = t(key);
  return label === key ? componentKey : label;
}
