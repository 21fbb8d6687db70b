/*
 * Creates, copies and updates workers, and reads and replaces the permissions on a resource. An
 * edit is validated and split into a profile and a configuration; a picture is uploaded first and
 * then named in the record by its object id. Agents get their picture before they are created,
 * digital employees afterwards, in a separate update whose failure is just logged. An update reads
 * the current record first, because the new configuration is built with the stored one.
 */
import type { AgentAvatarInput, AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import {
  parseRuduzororPermissionGrants,
  parseRuduzororPermissionPolicy,
  type PermissionGrant,
  type ResourceKind,
} from "@corvane/client-sdk/agents/permissions.ts";
import type { AgentRecord } from "@corvane/client-sdk/agents/workers.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { line } from "@corvane/client-sdk/validation/schemas.ts";
import { uploadAvatar } from "../files/avatarUpload.ts";
import { buildConfiguration, validateMutation } from "./configuration.ts";
import {
  problemCode,
  requireUuid,
  strongEtag,
  withProblemCode,
  type AgentServiceScope,
  type AgentsContext,
} from "./context.ts";

/**
 * Limits the upload alone. The update that attaches the picture afterwards doesn't get this
 * signal.
 */
const digitalEmployeeAvatarUploadTimeoutMs = 5000;
const AVATAR_CODES = {
  prefix: "DESKTOP_AGENT_AVATAR",
  grantCodes: {
    uploadId: "DESKTOP_AGENT_AVATAR_UPLOAD_ID_INVALID",
    uploadUri: "DESKTOP_AGENT_AVATAR_UPLOAD_URI_INVALID",
  },
};

export const preserveUpdateProblem = <Result>(operation: () => Promise<Result>) =>
  withProblemCode(problemCode, "AGENT_UPDATE_FAILED", operation);

/** Never the failure's message, which may quote what was sent. */
function reportDigitalEmployeeEnhancementFailure(
  phase: string,
  failure: unknown,
  workspaceId: string,
  agentId: string,
): void {
  const errorName = failure instanceof Error ? failure.name : undefined;
  console.warn("DIGITAL_EMPLOYEE_POST_CREATE_ENHANCEMENT_FAILED", { phase, workspaceId, agentId, errorName });
}

/**
 * The part of the body that create and update share. An organization is passed on for a digital
 * employee; for other workers it stays undefined even if the edit holds one.
 */
function profileOf(edit: AgentMutation) {
  const { name, categoryId, roleTitle, responsibilities, supervisorWorkerId, delegationPolicy } = edit;
  return {
    name,
    organizationId: edit.workerKind === "DIGITAL_EMPLOYEE" ? edit.organizationId : undefined,
    categoryId,
    roleTitle,
    responsibilities,
    supervisorWorkerId,
    delegationPolicy,
    directReportWorkerIds: edit.directReportWorkerIds,
  };
}

export function agentMutations(context: AgentsContext) {
  const { client, target, baseUrl, fetchImpl } = context;

  async function storeAvatar(
    scope: AgentServiceScope,
    avatar: AgentAvatarInput,
    deadline?: AbortSignal,
  ): Promise<string> {
    const { objectId } = await uploadAvatar(
      { ...scope, baseUrl, fetchImpl, ...AVATAR_CODES },
      avatar,
      deadline,
    );
    // The id comes from an answer, so it is parsed here, where a bad one fails under its own code
    // and not in the later write of the worker.
    return parse(line(200), objectId, "DESKTOP_AGENT_AVATAR_OBJECT_ID_INVALID");
  }

  /** The employee exists by now, and stays without a picture if this fails. */
  async function addEmployeeAvatar(
    scope: AgentServiceScope,
    { id, version }: AgentRecord,
    avatar: AgentAvatarInput,
  ) {
    const { tenantId, workspaceId, bearer } = scope;
    try {
      const avatarObjectId = await storeAvatar(
        scope,
        avatar,
        AbortSignal.timeout(digitalEmployeeAvatarUploadTimeoutMs),
      );
      // The tag comes from the record that creation returned, so no second read is needed.
      await client.updateDigitalEmployeeV1(
        tenantId,
        workspaceId,
        id,
        strongEtag(version),
        { avatarObjectId },
        bearer,
      );
    } catch (failure) {
      reportDigitalEmployeeEnhancementFailure("avatar", failure, workspaceId, id);
    }
  }

  async function savePermissions(
    workspaceId: string,
    kind: ResourceKind,
    resourceId: string,
    expectedVersion: number,
    grants: readonly PermissionGrant[],
  ) {
    const { path, bearer } = await target(workspaceId);
    // Parsed in both directions: the grants before they are sent, and the policy before it is
    // returned.
    const body = { grants: parseRuduzororPermissionGrants(grants) };
    return parseRuduzororPermissionPolicy(
      await client.replaceRuduzororResourcePermissionsV1(
        ...path,
        kind,
        resourceId,
        `"${expectedVersion}"`,
        body,
        bearer,
      ),
    );
  }

  return {
    savePermissions,

    async loadPermissions(workspaceId: string, kind: ResourceKind, resourceId: string) {
      const { path, bearer } = await target(workspaceId);
      return parseRuduzororPermissionPolicy(
        await client.getRuduzororResourcePermissionsV1(...path, kind, resourceId, bearer),
      );
    },

    // Unlike the picture of a new employee, this upload gets no deadline, and its failure reaches
    // the caller.
    uploadAvatarObject: async (workspaceId: string, avatar: AgentAvatarInput): Promise<string> =>
      storeAvatar(await context.scope(workspaceId), avatar),

    async create(workspaceId: string, mutation: AgentMutation): Promise<string> {
      const scope = await target(workspaceId);
      const edit = validateMutation(mutation);
      const { workerKind = "AGENT", avatar, permissionGrants } = edit;
      const isEmployee = workerKind === "DIGITAL_EMPLOYEE";
      // With grants, the record starts as PRIVATE whatever the edit says, so the edit's visibility
      // doesn't apply in the time before the grants are saved. Properties are evaluated in order:
      // an edit that `buildConfiguration` refuses fails before a picture is uploaded.
      const body = {
        ...profileOf(edit),
        workerKind,
        configuration: buildConfiguration(permissionGrants ? { ...edit, visibility: "PRIVATE" } : edit),
        avatarObjectId: avatar && !isEmployee ? await storeAvatar(scope, avatar) : undefined,
      };
      const created = await (isEmployee ? client.createDigitalEmployeeV1 : client.createAgentV1)(
        ...scope.path,
        body,
        scope.bearer,
      );
      // Checked before the id goes into the permission and picture requests below.
      requireUuid(created.id);
      // Version 0 is expected because no policy has been saved for the new record yet. A failure
      // here rejects the whole call, whereas a failed employee picture doesn't.
      if (permissionGrants) await savePermissions(workspaceId, workerKind, created.id, 0, permissionGrants);
      if (avatar && isEmployee) await addEmployeeAvatar(scope, created, avatar);
      return created.id;
    },

    /** A failure while the skills are copied leaves the copy with those that it has by then. */
    async duplicate(workspaceId: string, agentId: string): Promise<string> {
      const { tenantId, path, bearer } = await target(workspaceId, agentId);
      const [source, listed] = await Promise.all([
        client.getAgentV1(...path, bearer),
        client.listOwnedAgentSkillsV1(...path, bearer),
      ]);
      // Names the version just read, so the template refers to that state of the source and not
      // simply to the latest.
      const template = { sourceAgentId: source.id, sourceVersion: source.version };
      const { id } = await client.createAgentFromTemplateV1(tenantId, workspaceId, template, bearer);
      requireUuid(id);
      const copy = [tenantId, workspaceId, id] as const;
      // The list supplies the ids; each skill is then read singly, since the import needs the
      // contents of its files. All of these reads must succeed before the first import starts.
      const skills = await Promise.all(
        listed.map((skill) => client.getOwnedAgentSkillV1(...path, skill.id, bearer)),
      );
      for (const { name, description, enabled, ...skill } of skills) {
        const files = skill.files.map(({ path: file, content, mediaType }) => ({
          path: file,
          content,
          mediaType,
        }));
        const imported = await client.importOwnedAgentSkillV1(...copy, { name, description, files }, bearer);
        // The import body has no `enabled` field, so a skill that is off in the source takes a
        // second call, tagged with the version that the import returned.
        if (!enabled) {
          await client.setOwnedAgentSkillEnabledV1(
            ...copy,
            imported.id,
            strongEtag(imported.version),
            { enabled },
            bearer,
          );
        }
      }
      return id;
    },

    async update(workspaceId: string, workerId: string, expectedVersion: number, mutation: AgentMutation) {
      const scope = await target(workspaceId, workerId);
      const { path, bearer } = scope;
      const tag = strongEtag(expectedVersion);
      const edit = validateMutation(mutation);
      const isEmployee = edit.workerKind === "DIGITAL_EMPLOYEE";
      // Read for the configuration that the edit is combined with, and for the name and version
      // that a configuration-only edit sends.
      const current = await (isEmployee ? client.getDigitalEmployeeV1 : client.getAgentV1)(...path, bearer);
      const avatarObjectId = edit.avatar && (await storeAvatar(scope, edit.avatar));
      const write = isEmployee ? client.updateDigitalEmployeeV1 : client.updateAgentV1;
      // The read and the upload above stay outside this wrapper, so their failures keep their own
      // codes.
      const { version } = await preserveUpdateProblem(() => {
        const configuration = buildConfiguration(edit, current.configuration);
        // Leaves the rest of the profile out of the body: the stored name goes back unchanged with
        // the new configuration, under the version just read.
        if (isEmployee && edit.mutationScope === "CONFIGURATION") {
          return write(...path, strongEtag(current.version), { name: current.name, configuration }, bearer);
        }
        // Absent fields differ in meaning. An agent's edit without a category clears it, and an
        // employee's without an organization clears that, but a supervisor or a picture goes only
        // on an explicit flag. A new picture overrides `clearAvatar`, so the body never asks for
        // both.
        const cleared = {
          clearAvatar: !avatarObjectId && edit.clearAvatar === true,
          clearOrganization: isEmployee && edit.organizationId === undefined,
          clearCategory: !isEmployee && edit.categoryId === undefined,
          clearSupervisor: edit.supervisorWorkerId === undefined && edit.clearSupervisor === true,
        };
        return write(...path, tag, { ...profileOf(edit), ...cleared, avatarObjectId, configuration }, bearer);
      });
      return { version };
    },
  };
}
