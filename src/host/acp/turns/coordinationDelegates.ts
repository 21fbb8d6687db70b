import type { AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";

const MAXIMUM_PARTICIPANTS = 4;

/** What a delegate uses for the time of a turn. */
export interface CoordinationLease {
  close(): Promise<void>;
}

export interface PreparedCoordinationDelegates {
  readonly delegates: readonly AgentDelegate[];
  readonly participants: readonly AgentDelegate[];
  readonly leases: readonly CoordinationLease[];
}

/** The delegates with their reports, each before its own and each once. */
export function flattenPromptAgentDelegates(delegates: readonly AgentDelegate[]): AgentDelegate[] {
  const known = new Set<string>();
  const walk = (delegate: AgentDelegate): AgentDelegate[] => {
    const id = delegate.id.toLowerCase();
    if (known.has(id)) return [];
    known.add(id);
    return [delegate, ...(delegate.directReports ?? []).flatMap(walk)];
  };
  return delegates.flatMap(walk);
}

/** This turn's delegates take the places of those that earlier turns knew. */
export function alignPromptParticipants(
  delegates: readonly AgentDelegate[],
  participants: readonly AgentDelegate[],
): readonly AgentDelegate[] {
  if (delegates.length === 0) return participants;
  const aligned = new Map<string, AgentDelegate>();
  for (const participant of [...delegates, ...participants]) {
    const key = `${participant.participantType ?? "AGENT"}:${participant.id.toLowerCase()}`;
    if (!aligned.has(key)) aligned.set(key, participant);
  }
  return [...aligned.values()].slice(0, MAXIMUM_PARTICIPANTS);
}

/** The delegate without what only the host may know. */
export const toAcpAgentDelegate = (delegate: AgentDelegate): object => ({
  ...delegate,
  employeeInvocation: undefined,
  coordinationModel: undefined,
  mcpServerIds: undefined,
  directReports: delegate.directReports?.map(toAcpAgentDelegate),
});

/**
 * Gives delegates the models and connectors that they work with. There are none yet, so only those who
 * need neither can take part.
 */
export async function prepareCoordinationDelegates(
  _host: AgentExecutionHost | undefined,
  delegates: readonly AgentDelegate[],
  participants: readonly AgentDelegate[],
): Promise<PreparedCoordinationDelegates> {
  const everybody = flattenPromptAgentDelegates([...delegates, ...participants]);
  if (everybody.some(({ coordinationModel }) => coordinationModel)) {
    throw new Error("WORKBENCH_MODEL_GATEWAY_UNAVAILABLE");
  }
  if (everybody.some(({ mcpServerIds }) => mcpServerIds?.length))
    throw new Error("WORKBENCH_MCP_UNAVAILABLE");
  return { delegates, participants: alignPromptParticipants(delegates, participants), leases: [] };
}

export async function closeLeases(leases: Iterable<CoordinationLease>): Promise<void> {
  await Promise.allSettled([...leases].map((lease) => lease.close()));
}
