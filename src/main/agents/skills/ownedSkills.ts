/*
 * Builds the functions that load, import, upload, change and delete the skills owned by one agent
 * or digital employee. Each of them first resolves its ids through `target`, which yields the
 * leading path arguments and the bearer, then checks its input and calls the client. Where both
 * worker kinds share a function, `skillOperations` picks the matching client methods. `write`
 * stores a returned skill in the shared cache, while the changes that bypass it invalidate or
 * forget cached entries once the call has succeeded. Changes to an existing skill carry the
 * version the caller expects as an ETag.
 */
import type { agentsRequests } from "../../../shared/agents/requests.ts";
import type { NamedInput } from "../../../shared/ipc/contract.ts";
import type {
  LibrarySource,
  OwnedSkill,
  SkillSelectionQuery,
} from "@corvane/client-sdk/agents/ownedSkills.ts";
import { skillSelectionQuerySchema } from "@corvane/client-sdk/agents/schemas.ts";
import type { WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import { parse } from "@corvane/client-sdk/validation/parse.ts";
import { boundedString, filled } from "@corvane/client-sdk/validation/schemas.ts";
import { prepareDesktopSkillFileMutation } from "../../skills/bundles/prepare.ts";
import type { SkillBundles } from "../../skills/ports.ts";
import { requireUuid, requireVersion, strongEtag, withProblemCode, type AgentsContext } from "../context.ts";

type Files = readonly SkillFileInput[];

/**
 * Gives both worker kinds the same eight keys, so callers need not branch; a kind other than
 * "AGENT" takes the digital employee methods. The methods are taken off the client, so they no
 * longer run with it as `this` and must not depend on that.
 */
export const skillOperations = (client: ControlPlaneClient, kind: WorkerKind) =>
  kind === "AGENT"
    ? {
        list: client.listOwnedAgentSkillsV1,
        get: client.getOwnedAgentSkillV1,
        importFromLibrary: client.importAgentLibrarySkillV1,
        update: client.updateOwnedAgentSkillV1,
        replaceFiles: client.replaceOwnedAgentSkillFilesV1,
        upsertFile: client.upsertOwnedAgentSkillFileV1,
        setEnabled: client.setOwnedAgentSkillEnabledV1,
        delete: client.deleteOwnedAgentSkillV1,
      }
    : {
        list: client.listDigitalEmployeeSkillsV1,
        get: client.getOwnedDigitalEmployeeSkillV1,
        importFromLibrary: client.importDigitalEmployeeLibrarySkillV1,
        update: client.updateOwnedDigitalEmployeeSkillV1,
        replaceFiles: client.replaceOwnedDigitalEmployeeSkillFilesV1,
        upsertFile: client.upsertOwnedDigitalEmployeeSkillFileV1,
        setEnabled: client.setOwnedDigitalEmployeeSkillEnabledV1,
        delete: client.deleteOwnedDigitalEmployeeSkillV1,
      };

/**
 * The pattern is anchored at the start and stops at the first character outside A-Z, 0-9 and
 * underscore. A text of "AGENT_SKILL_LOCKED: try later" gives "AGENT_SKILL_LOCKED", while a text
 * that starts with any other word gives undefined, and the general code stands beside it for that
 * case.
 */
const preserveAgentSkillProblem = <Result>(operation: () => Promise<Result>) =>
  withProblemCode(
    (failure) =>
      /^(?:AGENT_SKILL|DESKTOP_AGENT_SKILL|DESKTOP_SKILL)_[A-Z0-9_]+$/.exec(failureText(failure))?.[0],
    "AGENT_SKILL_OPERATION_FAILED",
    operation,
  );

/**
 * The code begins with DESKTOP_AGENT_SKILL_, a prefix that `preserveAgentSkillProblem` matches, so
 * a name may be checked inside a wrapped operation as well as before it.
 */
const checkedName = (name: string) => parse(filled(120), name, "DESKTOP_AGENT_SKILL_NAME_INVALID");
const checkedDescription = (text: string) =>
  parse(boundedString(2000), text, "DESKTOP_AGENT_SKILL_DESCRIPTION_INVALID");

/**
 * The returned functions close over one context and one bundler. They keep no state of their own,
 * and what they share between calls is the cache.
 */
export function ownedSkills({ client, target, cache }: AgentsContext, bundles: SkillBundles) {
  /** The next page load shows the result, even if the control plane's list does not yet. */
  async function write(workspaceId: string, workerId: string, operation: () => Promise<OwnedSkill>) {
    // A rejected operation leaves here by throwing, so the cache keeps what it held before.
    const skill = await preserveAgentSkillProblem(operation);
    cache.rememberOwnedSkill(workspaceId, workerId, skill);
    return skill;
  }

  // Prepares a change to an existing skill: `skill` is the path with the ETag as its last element,
  // in the order the client methods take them, and `path` stays available for reads, which take no
  // version. `as const` keeps the result a tuple, which can be spread into a fixed parameter list.
  async function skillTarget(
    workspaceId: string,
    workerId: string,
    skillId: string,
    expectedVersion: number,
  ) {
    const { path, bearer } = await target(workspaceId, workerId, skillId);
    return { path, skill: [...path, strongEtag(expectedVersion)] as const, bearer };
  }

  // The first call fixes the worker kind and the second does the import, so the entries below
  // share one body. Callers that name no source import from "PERSONAL".
  const importFromLibrary =
    (kind: WorkerKind) =>
    async (
      workspaceId: string,
      workerId: string,
      skillId: string,
      expectedVersion: number,
      source: LibrarySource = "PERSONAL",
    ) => {
      const { path, bearer } = await target(workspaceId, workerId);
      // The id names a skill in the library, not one the worker already owns, so it is not part of
      // the target and needs its own check. For the same reason its version travels in the body
      // beside it and not as an ETag.
      requireUuid(skillId);
      requireVersion(expectedVersion);
      const { importFromLibrary: send } = skillOperations(client, kind);
      // The returned skill goes to the cache, but callers of the import receive nothing.
      await write(workspaceId, workerId, () => send(...path, { skillId, expectedVersion, source }, bearer));
    };

  return {
    importAgentLibrarySkill: importFromLibrary("AGENT"),
    addPersonalSkillToDigitalEmployee: importFromLibrary("DIGITAL_EMPLOYEE"),
    /** The agent gets a copy that names its source, since others must not read a personal skill through it. */
    linkPersonalSkillToAgent: importFromLibrary("AGENT"),

    async loadPersonalSkillPage(workspaceId: string, query: SkillSelectionQuery) {
      const { path, bearer } = await target(workspaceId);
      // The parsed query is sent, not the one handed in, so whatever the schema settles reaches
      // the control plane.
      const checked = parse(skillSelectionQuerySchema, query, "DESKTOP_AGENT_SKILL_QUERY_INVALID");
      return client.listSelectableSkillsV1(...path, checked, bearer);
    },

    async loadOwnedSkill(workspaceId: string, workerId: string, skillId: string, kind: WorkerKind = "AGENT") {
      const { tenantId, path, bearer } = await target(workspaceId, workerId, skillId);
      // A digital employee costs one more request: its allowed actions are read first, and without
      // "UPDATE" the skill is never requested. For an agent the skill is fetched directly.
      if (kind === "DIGITAL_EMPLOYEE") {
        const { allowedActions } = await client.getDigitalEmployeeV1(tenantId, workspaceId, workerId, bearer);
        if (!allowedActions.includes("UPDATE")) throw new Error("AGENT_SKILL_ACCESS_DENIED");
      }
      return skillOperations(client, kind).get(...path, bearer);
    },

    async uploadOwnedSkill(
      workspaceId: string,
      agentId: string,
      name: string,
      description: string,
      files: Files,
    ) {
      const { path, bearer } = await target(workspaceId, agentId);
      // Called for its refusal alone, so a bad description fails before any file is bundled.
      checkedDescription(description);
      // The name check and the bundling run inside the operation, so their failures pass through
      // `preserveAgentSkillProblem` just like those of the request.
      return write(workspaceId, agentId, async () =>
        client.importOwnedAgentSkillV1(
          ...path,
          { name: checkedName(name), description, ...(await bundles.fromOwnedUpload(files)) },
          bearer,
        ),
      );
    },

    async uploadDigitalEmployeeSkill(
      workspaceId: string,
      employeeId: string,
      name: string,
      description: string,
      files: Files,
    ) {
      const { path, bearer } = await target(workspaceId, employeeId);
      // Properties are evaluated in order: the description is checked before the files are
      // bundled, the name after. Standing last, the given name also wins over a `name` that the
      // bundle might carry.
      const skill = {
        description: checkedDescription(description),
        ...(await bundles.fromOwnedUpload(files)),
        name: checkedName(name),
      };
      await client.importDigitalEmployeeSkillV1(...path, skill, bearer);
      // No skill is remembered on this path, so the workspace's loads are invalidated instead, and
      // only after the import has succeeded.
      cache.invalidateLoads(workspaceId);
    },

    async updateOwnedSkill(
      workspaceId: string,
      workerId: string,
      skillId: string,
      expectedVersion: number,
      name: string,
      description: string,
      kind: WorkerKind = "AGENT",
    ) {
      const { skill, bearer } = await skillTarget(workspaceId, workerId, skillId, expectedVersion);
      // Both texts are checked before `write` starts, so a refused one sends no change.
      const change = { description: checkedDescription(description), name: checkedName(name) };
      await write(workspaceId, workerId, () =>
        skillOperations(client, kind).update(...skill, change, bearer),
      );
    },

    async replaceOwnedSkillFiles({
      workspaceId,
      agentId,
      skillId,
      expectedVersion,
      files,
      name,
      description,
      resourceKind,
    }: NamedInput<typeof agentsRequests, "replaceOwnedSkillFiles">) {
      const { skill, bearer } = await skillTarget(workspaceId, agentId, skillId, expectedVersion);
      // An undefined name or description means that the caller does not change it. It is passed on
      // as undefined, since running it through the check would treat it as a text.
      const change = {
        description: description === undefined ? undefined : checkedDescription(description),
        name: name === undefined ? undefined : checkedName(name),
        ...(await bundles.fromOwnedUpload(files)),
      };
      await write(workspaceId, agentId, () =>
        skillOperations(client, resourceKind).replaceFiles(...skill, change, bearer),
      );
    },

    async upsertOwnedSkillFile({
      workspaceId,
      agentId,
      skillId,
      expectedVersion,
      path,
      content,
      mediaType,
      resourceKind,
    }: NamedInput<typeof agentsRequests, "upsertOwnedSkillFile">) {
      // `path` in the input is the path of the file, so the one that leads to the skill is renamed
      // to `owner`.
      const {
        path: owner,
        skill,
        bearer,
      } = await skillTarget(workspaceId, agentId, skillId, expectedVersion);
      const operations = skillOperations(client, resourceKind);
      // The change is prepared against the skill's current files, so they must be read first. The
      // update still carries the version the caller expects, not one taken from this read, so a
      // skill that has moved on is not silently taken as the caller's base.
      await preserveAgentSkillProblem(async () => {
        const { files } = await operations.get(...owner, bearer);
        const file = await prepareDesktopSkillFileMutation(path, content, mediaType, files);
        return operations.upsertFile(...skill, file, bearer);
      });
      // The answer is not put in the cache here, so cached loads of the workspace are invalidated.
      cache.invalidateLoads(workspaceId);
    },

    async setOwnedSkillEnabled(
      workspaceId: string,
      workerId: string,
      skillId: string,
      expectedVersion: number,
      enabled: boolean,
      kind: WorkerKind = "AGENT",
    ) {
      const { skill, bearer } = await skillTarget(workspaceId, workerId, skillId, expectedVersion);
      await write(workspaceId, workerId, () =>
        skillOperations(client, kind).setEnabled(...skill, { enabled }, bearer),
      );
    },

    async deleteOwnedSkill(
      workspaceId: string,
      workerId: string,
      skillId: string,
      expectedVersion: number,
      kind: WorkerKind = "AGENT",
    ) {
      const { skill, bearer } = await skillTarget(workspaceId, workerId, skillId, expectedVersion);
      // The cached skill is forgotten only after the delete has resolved; a failed delete leaves
      // it visible.
      await preserveAgentSkillProblem(() => skillOperations(client, kind).delete(...skill, bearer));
      cache.forgetOwnedSkill(workspaceId, workerId, skillId);
    },
  };
}
