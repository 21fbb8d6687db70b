/*
 * Carries out squad commands as calls to the workspace API and the agents service, with one
 * handler for each command type. Input is parsed before the first write that depends on it, and
 * commands on an existing squad send the version they were based on as a tag. Creating a squad or
 * an agent takes several writes in a fixed order, and nothing is rolled back when a later one
 * fails.
 */
import { DEFAULT_AGENT_CONCURRENCY_LIMIT } from "@corvane/client-sdk/agents/limits.ts";
import { ControlPlaneFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import type { SquadHumanMemberChange } from "@corvane/client-sdk/controlPlane/operations/squads.ts";
import type { WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import type {
  SquadCommand,
  SquadCommandResult,
  SquadCommands,
  SquadCommandType,
  SquadInput,
} from "@corvane/client-sdk/squads/commands.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopAgentsService } from "../agents/service.ts";
import {
  parseGeneratedLeader,
  parseGeneration,
  parseMembership,
  parseSettings,
  requireId,
  requireIds,
} from "./schemas.ts";

export const versionTag = (version: number): string =>
  strongVersion(version, "DESKTOP_SQUAD_VERSION_INVALID");

/**
 * Mapped over the command types, so a new type without a handler, or a handler with the wrong
 * result, doesn't compile.
 */
type Handlers = {
  readonly [Type in SquadCommandType]: (command: SquadCommand<Type>) => Promise<SquadCommandResult<Type>>;
};

export function squadCommandHandlers(
  api: WorkspaceApi,
  agents: DesktopAgentsService,
  workspaceId: string,
): Handlers {
  // Every command on an existing squad has these two fields, so the shape of ARCHIVE serves for
  // all of them.
  const target = ({ squadId, version }: SquadCommands["ARCHIVE"]) =>
    [requireId(squadId), versionTag(version)] as const;
  // Without an avatar nothing is uploaded and the empty value is passed on.
  const uploadAvatar = async ({ avatar }: SquadInput) =>
    avatar && agents.uploadAvatarObject(workspaceId, avatar);

  async function setHuman(squadId: string, actorId: string, tag: string, change: SquadHumanMemberChange) {
    try {
      await api.setSquadHumanMemberV1(squadId, actorId, tag, change);
    } catch (cause) {
      // Only a failure that carries a status gets the squad's own error code, with the original
      // kept as its cause. Others are rethrown unchanged.
      const isRefusal = cause instanceof ControlPlaneFailure && cause.status !== undefined;
      throw isRefusal ? new Error("DESKTOP_SQUAD_HUMAN_MEMBER_FAILED", { cause }) : cause;
    }
  }

  return {
    /** A step that fails leaves the squad with the members that it has by then. */
    async CREATE({ input, memberIds, humanMemberIds }) {
      const settings = parseSettings(input);
      // The leader is already part of the settings, so it is not added again as a worker. It
      // doesn't count as a member below either: a list with just the leader and no people is
      // refused before anything is created.
      const workerIds = requireIds(memberIds).filter((id) => !isSameId(id, settings.leaderId));
      const actorIds = requireIds(humanMemberIds);
      if (workerIds.length + actorIds.length === 0) throw new Error("SQUAD_MEMBER_REQUIRED");
      const { permissionGrants } = input;
      // Explicit grants make the squad private, whatever visibility the input asks for.
      const visibility = permissionGrants ? "PRIVATE" : settings.visibility;
      const avatarObjectId = await uploadAvatar(input);
      const created = await api.createSquadV1({ ...settings, visibility, avatarObjectId });
      const id = requireId(created.id);
      if (permissionGrants) await agents.savePermissions(workspaceId, "SQUAD", id, 0, permissionGrants);
      // Counts along with the squad, relying on each member write to raise its version by one.
      // Created at 1, with two workers and one person, the tags are for 1, 2 and 3. The writes
      // must therefore stay in sequence; in parallel their tags would not match.
      let { version } = created;
      const member = { role: "MEMBER", status: "ACTIVE" } as const;
      for (const workerId of workerIds)
        await api.setSquadMemberV1(id, workerId, versionTag(version++), member);
      for (const actorId of actorIds)
        await setHuman(id, actorId, versionTag(version++), { status: "ACTIVE", responsibility: "" });
      return id;
    },

    async UPDATE(command) {
      const squad = target(command);
      const settings = parseSettings(command.input);
      const avatarObjectId = await uploadAvatar(command.input);
      // A missing organization is sent as an explicit removal, so a caller that wants to keep it
      // must include it in every update.
      const organization = settings.organizationId === undefined && { clearOrganization: true };
      await api.updateSquadV1(...squad, { ...settings, ...organization, avatarObjectId });
    },

    async SET_MEMBER(command) {
      const [squadId, tag] = target(command);
      const agentId = requireId(command.agentId);
      // Any role other than "LEADER" becomes an ordinary member.
      const role = command.role === "LEADER" ? "LEADER" : "MEMBER";
      await api.setSquadMemberV1(squadId, agentId, tag, { role, ...parseMembership(command) });
    },

    async SET_HUMAN_MEMBER(command) {
      const [squadId, tag] = target(command);
      await setHuman(squadId, requireId(command.actorId), tag, parseMembership(command));
    },

    async CREATE_AGENT(command) {
      const [squadId, tag] = target(command);
      // Checked first, so that a mistake in it leaves no agent behind.
      const membership = parseMembership({ status: "ACTIVE", responsibility: command.responsibility });
      const agentId = await agents.create(workspaceId, command.input);
      await api.setSquadMemberV1(squadId, agentId, tag, { role: "MEMBER", ...membership });
      // By now the agent exists and is in the squad, so a failed upload is reported as a flag
      // instead of an error. The first failure skips the remaining drafts; those already uploaded
      // stay.
      try {
        for (const { name, description, files } of command.skillDrafts)
          await agents.uploadOwnedSkill(workspaceId, agentId, name, description, files);
      } catch {
        return { agentId, skillUploadFailed: true };
      }
      return { agentId, skillUploadFailed: false };
    },

    // `async` matters in these three: an invalid id or version throws inside `target` and so
    // reaches the caller as a rejected promise.
    ARCHIVE: async (command) => api.archiveSquadV1(...target(command)),
    RESTORE: async (command) => api.restoreSquadV1(...target(command)),
    DELETE: async (command) => api.deleteSquadV1(...target(command)),

    async GENERATE_LEADER(command) {
      const request = {
        mode: command.mode,
        memberIds: requireIds(command.memberIds),
        ...parseGeneration(command),
      };
      return { ok: true, leader: await api.generateSquadLeaderV1(request) };
    },

    async CREATE_GENERATED_LEADER(command) {
      // Takes the organization out, so that it isn't passed on when the agent is created.
      const { organizationId: _unused, ...leader } = parseGeneratedLeader(command);
      const id = await agents.create(workspaceId, {
        ...leader,
        provider: "CV_AGENT",
        visibility: "PRIVATE",
        concurrencyLimit: DEFAULT_AGENT_CONCURRENCY_LIMIT,
      });
      return { ok: true, agent: { id, name: leader.name } };
    },
  };
}
