/*
 * Answers an agent's request for the current state of one delegate of the running turn. The turn's
 * own copy is matched first, then the same id, name and version must be found in what the
 * executor, or the delegate's squad, reports now. The match is prepared anew, its leases and
 * directory entries pass to the turn, and its runtimes and servers go back as the reply. Since
 * these steps await, the turn is compared once more before anything is added to it.
 */
import {
  employeeMcpErrorKey,
  mcpRuntimeCredentialErrorCode,
} from "@corvane/client-sdk/connectors/failures.ts";
import { createTranslator } from "@corvane/localization";
import { matchLocale } from "@corvane/localization/locales.ts";
import {
  CORVANE_REFRESH_AGENT_DELEGATE_METHOD,
  type SquadRouting,
} from "@corvane/client-sdk/workbench/delegates.ts";
import { applyAgentModelFallback, type AgentDelegate } from "../../../main/agentRuntime/delegates.ts";
import type { AgentExecutionHost } from "../../../main/agentRuntime/executionHost.ts";
import { protocolInteger, readProtocolIdentifier, readProtocolString, refuse } from "../readers.ts";
import { failsWith } from "../reverseRequests/failures.ts";
import type { ReverseRequest, ToolCall } from "../reverseRequests/request.ts";
import {
  closeLeases,
  flattenPromptAgentDelegates,
  prepareCoordinationDelegates,
  toAcpAgentDelegate,
} from "../turns/coordinationDelegates.ts";
import { BINDING_MISMATCH } from "./runAgent.ts";

const INVALID = "WORKBENCH_ACP_AGENT_DELEGATE_REFRESH_INVALID";
const UNAVAILABLE = "WORKBENCH_AGENT_DELEGATE_REFRESH_UNAVAILABLE";
const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";

const ROUTING_FACTS = ["squadId", "squadVersion", "routingPolicyVersion", "leaderId"] as const;

/** A member is verified through its squad, never through the caller's own directory. */
async function resolveMembers({ executor, workspaceId }: AgentExecutionHost, routing: SquadRouting) {
  const resolveSquads = executor?.resolveSquads ?? refuse(UNAVAILABLE);
  const [squad, ...others] = await resolveSquads(workspaceId, [routing.squadId]);
  // Exactly one squad with unchanged routing facts passes: if `routingPolicyVersion` went from 1
  // to 2, even an unchanged member is refused.
  const isSame =
    others.length === 0 &&
    squad?.id === routing.squadId &&
    squad.participantType === "SQUAD" &&
    ROUTING_FACTS.every((fact) => squad.squadRouting?.[fact] === routing[fact]);
  return isSame ? (squad.directReports ?? []) : refuse(BINDING_MISMATCH);
}

async function serve({ session, turn, params }: ToolCall): Promise<object> {
  const host = session.agentExecutionHost;
  if (!host?.executor?.resolve) return refuse(UNAVAILABLE);
  const id = readProtocolIdentifier(params["agentId"], 128, INVALID);
  const name = readProtocolString(params["name"], 100, INVALID).trim();
  const configurationVersion = protocolInteger(params["configurationVersion"], 0, Infinity, INVALID);
  // A changed name or version is as much a mismatch as another id, both for the turn's copy and
  // for the fresh candidates.
  const isMeant = (delegate: AgentDelegate) =>
    delegate.id === id && delegate.name === name && delegate.configurationVersion === configurationVersion;

  const frozen = turn.promptDelegates.find(isMeant);
  if (!frozen || frozen.participantType === "SQUAD") return refuse(BINDING_MISMATCH);
  const candidates = frozen.squadRouting
    ? await resolveMembers(host, frozen.squadRouting)
    : await host.executor.resolve(host.workspaceId, [id], frozen.employeeInvocation);
  // The fallback comes from the turn's copy, not from the fresh record, so a refresh doesn't lose
  // it.
  const current = applyAgentModelFallback(
    candidates.find(isMeant) ?? refuse(BINDING_MISMATCH),
    frozen.modelFallback,
  );

  const { delegates, leases } = await prepareCoordinationDelegates(host, [current], [], {
    resolveSquadMemberMcp: true,
    automationRunId: turn.context.automationRunId,
  });
  const [prepared] = delegates;
  // The session may have moved on to another turn during the awaits. The leases don't belong to
  // the turn yet, so they have to be closed here before the refusal.
  if (!prepared || session.turn !== turn) {
    await closeLeases(leases);
    return refuse(prepared ? MISMATCH : INVALID);
  }
  for (const lease of leases) turn.promptCoordinationLeases.add(lease);
  const directory = [...turn.promptDelegates, ...flattenPromptAgentDelegates([prepared])];
  // A Map keeps the last value of a repeated id but its first position, so the refreshed copy
  // replaces the old one in place and new ids go to the end.
  turn.promptDelegates = [...new Map(directory.map((delegate) => [delegate.id, delegate])).values()];
  const {
    executionRuntime,
    coordinationRuntime,
    mcpServers,
    delegationLimits,
    directReports = [],
  } = toAcpAgentDelegate(prepared);
  return {
    id,
    name,
    configurationVersion,
    executionRuntime,
    coordinationRuntime,
    mcpServers,
    directReports,
    delegationLimits,
  };
}

/** Checks a report or member against the control plane again, right before work is dispatched to it. */
export const receiveAgentDelegateRefreshRequest: ReverseRequest = {
  method: CORVANE_REFRESH_AGENT_DELEGATE_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  holdsTurn: true,
  unanswered: "WORKBENCH_AGENT_DELEGATE_REFRESH_FAILED",
  refusals: { invalid: INVALID, foreign: MISMATCH },
  serve,
  failure(failure, locale) {
    // Only credential failures are worded in the user's locale; without one, the empty list leaves
    // the choice to `matchLocale`.
    const message = mcpRuntimeCredentialErrorCode(failure)
      ? createTranslator(matchLocale(locale ? [locale] : []))(employeeMcpErrorKey(failure))
      : "直属下级目录刷新失败";
    return failsWith(message)(failure);
  },
};
