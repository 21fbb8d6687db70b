/*
 * Turns squads into delegates that answer in the squad's name but run as its leader. A squad's
 * active members are read at the squad's version, the available ones become direct reports, and
 * one routing record is shared by the leader and all of them. That record's version is used again
 * after the turn to count the squad's use, so the resolved delegates must be passed on with it.
 */
import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { parseAgent, type Agent } from "@corvane/client-sdk/agents/workers.ts";
import {
  isActiveWorkbenchSquadMembership,
  isAvailableWorkbenchSquadMember,
  normalizeSquadRoutingStrategy,
  type Squad,
} from "@corvane/client-sdk/squads/records.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { SquadRouting } from "@corvane/client-sdk/workbench/delegates.ts";
import type { AgentDelegate } from "../../agentRuntime/delegates.ts";
import { strongEtag, type AgentServiceScope, type AgentsContext } from "../context.ts";
import {
  denyMissing,
  isActiveAndNamed,
  loadModelCatalogue,
  MAX_TEAM_SIZE,
  requireDelegateIds,
  scopeDenied,
  snapshotWorker,
  teamLimit,
  type ModelCatalogue,
  type SnapshotSources,
} from "./snapshots.ts";

function squadInstructions(squad: Squad, { leaderName, strategy }: SquadRouting, leaderInstructions: string) {
  const [name, own, leaders] = [
    squad.name.trim(),
    trimText(squad.instructions),
    trimText(leaderInstructions),
  ];
  // The first two blocks are always present and tell the model whom it stands for. The squad's and
  // the leader's own instructions follow only if there is text in them.
  return [
    `已冻结的小队配置事实：小队「${name}」的负责人是「${leaderName}」。这是当前会话的权威身份信息；当用户询问负责人是谁、成员构成或小队身份时，必须直接依据此事实回答，不得声称资料未说明或没有负责人。`,
    `你代表小队「${name}」承接当前会话。你是小队负责人「${leaderName}」，需要协作时按小队当前的 ${strategy} 路由策略组织成员执行。先判断任务能否由负责人直接完成：简单问答、身份说明或用户明确要求不调度成员时，由负责人在自身权限内直接回答，不需要成员回执，不得声称成员已经执行。需要成员协作时，按冻结策略分配任务；能力匹配只选择最匹配的一名成员，顺序或并行策略按冻结目录执行，最后由负责人核验并汇总。`,
    own && `小队指令：\n${own}`,
    leaders && `负责人指令：\n${leaders}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}

/**
 * The task within the squad comes before the worker's general one, and equal texts appear once.
 * "Figures" with "Figures" gives one line, "Figures" with "Sales" gives two.
 */
const responsibilitiesOf = (inSquad: string, { responsibilities }: Agent) =>
  [...new Set([inSquad.trim(), responsibilities.trim()])].filter(Boolean).join("\n");

/** Freezes mentioned squads for one turn. Members come from the squad, not from the caller's own directory. */
export function squadSnapshots({ client, target }: AgentsContext, sources: SnapshotSources) {
  async function snapshotSquad(
    scope: AgentServiceScope,
    catalogue: ModelCatalogue,
    squad: Squad,
  ): Promise<AgentDelegate> {
    if (!isActiveAndNamed(squad) || squad.archivedAt) throw scopeDenied();
    const { id: squadId, version: squadVersion, leaderId } = squad;
    const memberships = squad.members.filter(isActiveWorkbenchSquadMembership);
    // The leader has to be an active member too. Being named as leader in the squad's record isn't
    // enough.
    if (!memberships.some(({ workerId }) => isSameId(workerId, leaderId)))
      throw new Error("WORKBENCH_SQUAD_LEADER_UNAVAILABLE");
    // The extra one is the leader, so 21 active memberships pass and 22 throw.
    if (memberships.length > MAX_TEAM_SIZE + 1) throw teamLimit();

    const path = [scope.tenantId, scope.workspaceId, squadId] as const;
    // Members are read through the squad and at its version. If one of them is missing, the whole
    // squad is denied.
    const team = await Promise.all(
      memberships.map(async ({ workerId, responsibility }) => {
        const read = client.getWorkbenchSquadMemberV1(
          ...path,
          workerId,
          strongEtag(squadVersion),
          scope.bearer,
        );
        return { worker: parseAgent(await read.catch(denyMissing)), responsibility };
      }),
    );
    const leader = team.find(({ worker }) => isSameId(worker.id, leaderId))?.worker;
    if (!leader || !isActiveAndNamed(leader)) throw scopeDenied();
    // Members who aren't available are left out without an error, unlike the leader. Comparing by
    // reference works because the leader was taken from this same list.
    const members = team.filter(({ worker }) => worker !== leader && isAvailableWorkbenchSquadMember(worker));
    // Holds only the members that remain, so memberIds and the direct reports name the same
    // workers.
    const squadRouting: SquadRouting = {
      squadId,
      leaderId,
      leaderName: leader.name.trim(),
      strategy: normalizeSquadRoutingStrategy(squad.routingStrategy),
      squadVersion,
      routingPolicyVersion: squad.routingPolicyVersion,
      memberIds: members.map(({ worker }) => worker.id),
    };

    // Skills are looked up under the squad's invocation, not under that of an employee.
    const snapshot = (worker: Agent) =>
      snapshotWorker(sources, scope, catalogue, worker, { squadId, squadVersion });
    // The leader stands first, and Promise.all keeps the order, so the first result is the
    // leader's and the rest are the members'. Their responsibilities replace those in the plain
    // snapshot.
    const [lead, ...directReports] = await Promise.all([
      snapshot(leader),
      ...members.map(async ({ worker, responsibility }) => ({
        ...(await snapshot(worker)),
        responsibilities: responsibilitiesOf(responsibility, worker),
        squadRouting,
      })),
    ]);
    // The leader speaks for the squad and needs a model for it. Members without one are accepted.
    if (!lead.coordinationModel) throw new Error("WORKBENCH_MODEL_CONFIGURATION_REQUIRED");
    // The leader's snapshot comes first in the spread, so the squad's id, name, description and
    // instructions replace the leader's. Its id lives on as executionTargetId.
    return {
      ...lead,
      id: squadId,
      name: squad.name,
      participantType: "SQUAD",
      executionTargetId: leader.id,
      description: squad.description,
      instructions: squadInstructions(squad, squadRouting, lead.instructions ?? ""),
      roleTitle: leader.roleTitle ? `小队负责人 · ${leader.roleTitle}` : "小队负责人",
      ...(directReports.length > 0 && { directReports }),
      squadRouting,
    };
  }

  return {
    async resolveSquads(workspaceId: string, squadIds: readonly string[]): Promise<AgentDelegate[]> {
      requireDelegateIds(squadIds);
      const scope = await target(workspaceId);
      const { path, bearer } = scope;
      const squads = await Promise.all(
        squadIds.map((id) => client.getSquadV1(...path, id, bearer).catch(denyMissing)),
      );
      // Permission is checked for all squads before the catalogue or any member is read, and one
      // squad without USE rejects the whole call.
      if (squads.some(({ allowedActions }) => !allowedActions.includes("USE"))) throw scopeDenied();
      const catalogue = await loadModelCatalogue(client, scope);
      return Promise.all(squads.map((squad) => snapshotSquad(scope, catalogue, squad)));
    },

    async recordConversationUse(workspaceId: string, delegates: readonly AgentDelegate[]): Promise<void> {
      // Delegates of other kinds are skipped, so the mixed list of a turn can be passed in as it
      // is. They are handled one by one: a failure ends the loop, and squads before it have
      // already been recorded.
      for (const { id, participantType, squadRouting } of delegates) {
        if (participantType !== "SQUAD") continue;
        if (!squadRouting) throw scopeDenied();
        const { path, bearer } = await target(workspaceId, id);
        // Sends the version that the snapshot was made from, not the squad's current one.
        await client.recordSquadConversationUseV1(...path, strongEtag(squadRouting.squadVersion), bearer);
      }
    },
  };
}
