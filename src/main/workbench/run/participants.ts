import {
  calledTargets,
  explicitlyNamedDigitalEmployees,
  messageTargets,
  parseWorkbenchExecutableMentions,
  participantTargetKey,
  type ParticipantTarget,
} from "@corvane/client-sdk/workbench/mentions.ts";
import { askedAgentId } from "@corvane/client-sdk/workbench/delegates.ts";
import { typedText, type StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { SHARED_ANSWER } from "@corvane/client-sdk/agents/sharedAnswers.ts";
import { isRoomConversation } from "@corvane/client-sdk/workbench/sessions.ts";
import { applyAgentModelFallback, type AgentDelegate } from "../../agentRuntime/delegates.ts";
import type { ConversationReaders } from "../../agentRuntime/executionHost.ts";
import { reportFailure } from "../engine/failures.ts";
import type { WorkbenchEngine } from "../engine/state.ts";
import type { WorkbenchRequest } from "../ports.ts";
import { paragraphs, type AcceptedRequest } from "./submission.ts";

/** The most participants that a turn inherits from its conversation, and of each kind that a message calls in. */
export const MAX_AGENT_DELEGATES = 4;

/** In which names still count. */
const RECENT_MESSAGES = 3;

const UNAVAILABLE = "WORKBENCH_AGENT_DELEGATION_UNAVAILABLE";
const TOO_MANY = "WORKBENCH_AGENT_DELEGATION_TOO_MANY";
const SCOPE_DENIED = "WORKBENCH_AGENT_DELEGATION_SCOPE_DENIED";
const RESOLVER_CODES = new Map([
  ["DESKTOP_AGENT_DELEGATION_SCOPE_DENIED", SCOPE_DENIED],
  ["DESKTOP_AGENT_DELEGATION_RUNTIME_REQUIRED", "WORKBENCH_AGENT_DELEGATION_RUNTIME_REQUIRED"],
  ["DESKTOP_AGENT_DELEGATION_TEAM_LIMIT", "WORKBENCH_AGENT_DELEGATION_LIMIT_EXCEEDED"],
  ["WORKBENCH_SQUAD_LEADER_UNAVAILABLE", "WORKBENCH_SQUAD_LEADER_UNAVAILABLE"],
  ["WORKBENCH_MODEL_CONFIGURATION_REQUIRED", "WORKBENCH_MODEL_CONFIGURATION_REQUIRED"],
  ["WORKBENCH_MODEL_CATALOG_UNAVAILABLE", "WORKBENCH_MODEL_CATALOG_UNAVAILABLE"],
]);

export const delegateParticipantTarget = ({ id, participantType }: AgentDelegate): ParticipantTarget => ({
  id: id.toLowerCase(),
  type: participantType ?? "AGENT",
});

/**
 * Whom a message brings in. Rooms are full of names and links that colleagues have written and people have pasted, so
 * there it is only those whom the control plane has found to be asked.
 */
export const broughtIn = (
  sessionId: string,
  { userText, routedTargets = [] }: Pick<WorkbenchRequest, "userText" | "routedTargets">,
): readonly ParticipantTarget[] =>
  isRoomConversation(sessionId) ? routedTargets : calledTargets(userText, routedTargets);

const delegateKey = (delegate: AgentDelegate) => participantTargetKey(delegateParticipantTarget(delegate));

export const mentionedAgentIds = (prompt: string): string[] =>
  parseWorkbenchExecutableMentions(prompt).flatMap(({ type, id }) => (type === "AGENT" ? [id] : []));

/** One trusted snapshot per target, in the targets' order. */
export async function resolveParticipantTargets(
  engine: WorkbenchEngine,
  workspaceId: string,
  targets: readonly ParticipantTarget[],
): Promise<AgentDelegate[]> {
  if (targets.length === 0) return [];
  const resolver = engine.ports.delegateResolver;
  const idsOf = (kind: ParticipantTarget["type"]) =>
    targets.flatMap(({ type, id }) => (type === kind ? [id] : []));
  const [agentIds, squadIds] = [idsOf("AGENT"), idsOf("SQUAD")];
  if (Math.max(agentIds.length, squadIds.length) > MAX_AGENT_DELEGATES) throw new Error(TOO_MANY);
  if (!resolver || (squadIds.length > 0 && !resolver.resolveSquads)) throw new Error(UNAVAILABLE);
  const [agents, squads = []] = await Promise.all([
    agentIds.length > 0 ? resolver.resolve(workspaceId, agentIds) : [],
    squadIds.length > 0 ? resolver.resolveSquads?.(workspaceId, squadIds) : [],
  ]).catch(async (cause: unknown) => {
    await reportFailure(engine, workspaceId, "delegation", cause);
    const code = cause instanceof Error ? cause.message : "";
    const isSkillFailure = code.startsWith("DESKTOP_AGENT_SKILL_");
    throw new Error(
      isSkillFailure ? "WORKBENCH_AGENT_SKILL_UNAVAILABLE" : (RESOLVER_CODES.get(code) ?? UNAVAILABLE),
      { cause },
    );
  });
  if (agents.length !== agentIds.length || squads.length !== squadIds.length) throw new Error(SCOPE_DENIED);
  const answers = { AGENT: agents.values(), SQUAD: squads.values() };
  return targets.map((target) => {
    const delegate = answers[target.type].next().value;
    if (!delegate || delegateKey(delegate) !== participantTargetKey(target)) throw new Error(SCOPE_DENIED);
    return delegate;
  });
}

/**
 * Those whom the message calls in first, then those of earlier ones from the newest back. Last come those whom earlier
 * ones have only named: they may have asked something that this message answers.
 */
function recentConversationParticipantTargets(
  called: readonly ParticipantTarget[],
  history: readonly StructuredHistoryEntry[],
): ParticipantTarget[] {
  const targets = new Map<string, ParticipantTarget>();
  const take = (some: readonly ParticipantTarget[]) => {
    for (const target of some) targets.set(participantTargetKey(target), target);
    return targets.size >= MAX_AGENT_DELEGATES;
  };
  if (!take(called))
    history.findLast((entry) => entry.kind === "user-message" && take(messageTargets(entry)));
  const mentioned = new Set([...targets.values()].map(({ id }) => id.toLowerCase()));
  for (const entry of history.toReversed()) {
    const id = askedAgentId(entry);
    if (id !== undefined && !mentioned.has(id)) take([{ type: "AGENT", id }]);
  }
  return [...targets.values()].slice(0, MAX_AGENT_DELEGATES);
}

/** An earlier participant that can no longer be resolved silently leaves the conversation. */
export async function resolveConversationParticipants(
  engine: WorkbenchEngine,
  { id, userText, request }: Pick<AcceptedRequest, "id" | "userText" | "request">,
  history: readonly StructuredHistoryEntry[],
  delegates: readonly AgentDelegate[],
): Promise<AgentDelegate[]> {
  const resolver = engine.ports.delegateResolver;
  if (!resolver || isRoomConversation(id)) return [...delegates];
  const { workspaceId, routedTargets } = request;
  // Each text by itself: "@Ada" is no "@Ada Park" of an earlier one.
  const namedIn = async (text: string) => {
    const names = explicitlyNamedDigitalEmployees(text);
    return (
      (names.length > 0 && (await resolver.resolveNamedDigitalEmployees?.(workspaceId, names, text))) || []
    );
  };
  // Of several whom an earlier message has named, one may have asked something before the others could begin.
  const earlierTexts = history.flatMap((entry) => (entry.kind === "user-message" ? typedText(entry) : []));
  const named = (
    await Promise.all([
      namedIn(userText),
      ...earlierTexts
        .slice(-RECENT_MESSAGES)
        .toReversed()
        .map((text) => namedIn(text).catch(() => [])),
    ])
  ).flat();
  const targets = recentConversationParticipantTargets(calledTargets(userText, routedTargets), history);
  const known = new Map(delegates.map((delegate) => [delegateKey(delegate), delegate]));
  const earlier = targets.filter((target) => !known.has(participantTargetKey(target)));
  const resolve = (some: readonly ParticipantTarget[]) =>
    resolveParticipantTargets(engine, workspaceId, some);
  const resolved = await resolve(earlier).catch(async () =>
    (await Promise.all(earlier.map((target) => resolve([target]).catch(() => [])))).flat(),
  );
  for (const delegate of resolved) known.set(delegateKey(delegate), delegate);
  const recent = targets.flatMap((target) => known.get(participantTargetKey(target)) ?? []);
  const keys = new Set(recent.map(delegateKey));
  const added = new Map(named.map((delegate) => [delegateKey(delegate), delegate]));
  return [...recent, ...[...added.values()].filter((delegate) => !keys.has(delegateKey(delegate)))];
}

/** A delegate gets none of what the conversation's own agent is told. */
export const withSharedAnswer = (
  readers: ConversationReaders,
  delegates: readonly AgentDelegate[],
): readonly AgentDelegate[] =>
  readers === "room"
    ? delegates.map((delegate) => ({
        ...delegate,
        instructions: paragraphs(delegate.instructions, SHARED_ANSWER) ?? "",
      }))
    : delegates;

export function withWorkbenchModelFallback(
  delegates: readonly AgentDelegate[],
  model: WorkbenchModelSelection | undefined,
): readonly AgentDelegate[] {
  return model ? delegates.map((delegate) => applyAgentModelFallback(delegate, model)) : delegates;
}
