/*
 * Serves the skills that belong to one worker, for agents and digital employees alike, and lists
 * the library skills that a caller can pick from. One set of handlers is built per worker kind: a
 * handler has the worker checked for the action first, then calls the `workerSkills` service with
 * the id of the worker that was found. The skills live in that service, and `viewOf` shapes a
 * worker's skills before they go out. The module also answers who may export a worker's skills,
 * and removes the skills of a deleted worker.
 */
import type { OwnedSkill, OwnedSkillDetail } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { WorkerAction, WorkerKind } from "@corvane/client-sdk/agents/workers.ts";
import { ownedSkillOperations } from "@corvane/client-sdk/controlPlane/operations/ownedSkills.ts";
import type { SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import { ApiError, controlPlaneModule } from "../module.ts";
import { provide } from "../services.ts";
import {
  workerSkillExporters,
  workerSkills,
  type WorkerSkill,
  type WorkerSkillContent,
  type WorkerSkills,
} from "../skills/services.ts";
import { mayManage, requireInvokable, requireWorker } from "./access.ts";
import { pageOf } from "./directory.ts";
import { workerRemovalObservers, type Member } from "./services.ts";
import { findWorker, foldText, type Worker } from "./store.ts";

/**
 * The arguments that open a call to a worker handler, in this order. Handlers destructure them by
 * position and skip the tenant and workspace ids, because the member or the worker serves as the
 * scope.
 */
type Target = [member: Member, tenantId: string, workspaceId: string, workerId: string];
type SkillWrite<Body> = [...Target, skillId: string, tag: string, body: Body];

function viewOf(skill: WorkerSkill): OwnedSkill {
  const {
    id,
    agentId,
    name,
    description,
    version,
    enabled,
    sourceSkillId,
    fileCount,
    totalBytes,
    updatedAt,
  } = skill;
  // A missing or empty `sourceSkillId` counts as an upload, so the source and the id can't
  // disagree.
  const source = sourceSkillId ? "LIBRARY" : "UPLOAD";
  return {
    id,
    agentId,
    name,
    description,
    version,
    enabled,
    source,
    sourceSkillId,
    avatarDataUrl: skill.avatarDataUrl,
    fileCount,
    totalBytes,
    updatedAt,
  };
}

export const ownedSkills = controlPlaneModule({
  name: "ownedSkills",
  dependsOn: ["agents", "skills"],
  operations: ownedSkillOperations,
  provides: [
    provide(workerSkillExporters, (plane) => (caller, id) => {
      // A worker that can't be found for the caller is refused like one that they may not manage.
      const worker = findWorker(plane, caller, id);
      return worker !== undefined && mayManage(plane, caller, worker);
    }),
    provide(workerRemovalObservers, (plane) => (scope, workerId, change) => {
      if (change !== "DELETED") return;
      const skills = plane.service(workerSkills);
      // Null takes the place of the tag that the `delete` handler passes on: here no caller has
      // named a version.
      for (const { id } of skills.list(scope, workerId)) skills.remove(scope, workerId, id, null);
    }),
  ],
  handlers: (plane) => {
    const skills = plane.service(workerSkills);
    const listOf = (worker: Worker) => skills.list(worker, worker.id).map(viewOf);

    /** Those who only use a worker read what it would read for them: its enabled skills. */
    function detailOf(member: Member, worker: Worker, skillId: string): OwnedSkillDetail {
      // Skill ids are lowercased here and in the writes below, so "AB12" and "ab12" name the same
      // skill.
      const skill = skills.get(worker, worker.id, skillId.toLowerCase());
      // The skill is fetched first, because its `enabled` flag decides whether the member has to
      // manage the worker.
      if (!skill.enabled && !mayManage(plane, member, worker))
        throw new ApiError(403, "AGENT_SKILL_ACCESS_DENIED");
      return { ...viewOf(skill), files: skill.files };
    }

    // Binds the handlers to one kind, which `require` hands on with every check, so both sets of
    // operations run the same code.
    function handlersFor(kind: WorkerKind) {
      const require = (member: Member, id: string, action: WorkerAction) => {
        try {
          return requireWorker(plane, member, id, action, kind);
        } catch (failure) {
          // A 403 from the worker check gets the code of the skill operations; other failures,
          // such as a 404, pass through unchanged.
          const isDenied = failure instanceof ApiError && failure.status === 403;
          throw isDenied ? new ApiError(403, "AGENT_SKILL_ACCESS_DENIED") : failure;
        }
      };
      // Every write below goes through this check, and takes the id from the worker that was found
      // rather than from the request.
      const edited = (member: Member, id: string) => require(member, id, "UPDATE").id;
      return {
        list: (...[member, , , id]: Target) => listOf(require(member, id, "VIEW")),
        get: (...[member, , , id, skillId]: [...Target, string]) => {
          const worker = require(member, id, "VIEW");
          // Seeing a worker is enough to list its skills but not to open one: those who don't
          // manage it must also be allowed to use it.
          if (!mayManage(plane, member, worker)) require(member, id, "USE");
          return detailOf(member, worker, skillId);
        },
        import: (...[member, , , id, content]: [...Target, WorkerSkillContent]) =>
          viewOf(skills.create(member, edited(member, id), content)),
        importFromLibrary: (
          ...[member, , , id, from]: [...Target, { skillId: string; expectedVersion: number }]
        ) => viewOf(skills.copyFromLibrary(member, edited(member, id), from.skillId, from.expectedVersion)),
        // Serves three operations of each kind: editing, replacing the files, and switching on or
        // off. They differ in the `change` that they carry.
        update: (
          ...[member, , , id, skillId, tag, change]: SkillWrite<Parameters<WorkerSkills["update"]>[4]>
        ) => viewOf(skills.update(member, edited(member, id), skillId.toLowerCase(), tag, change)),
        // `void` drops what the service returns, so none of it reaches the response.
        upsertFile: (...[member, , , id, skillId, tag, file]: SkillWrite<SkillFileInput>) =>
          void skills.upsertFile(member, edited(member, id), skillId.toLowerCase(), tag, file),
        delete: (...[member, , , id, skillId, tag]: [...Target, string, string]) =>
          skills.remove(member, edited(member, id), skillId.toLowerCase(), tag),
      };
    }

    const [agent, employee] = [handlersFor("AGENT"), handlersFor("DIGITAL_EMPLOYEE")];
    return {
      listOwnedAgentSkillsV1: agent.list,
      getOwnedAgentSkillV1: agent.get,
      importOwnedAgentSkillV1: agent.import,
      importAgentLibrarySkillV1: agent.importFromLibrary,
      updateOwnedAgentSkillV1: agent.update,
      replaceOwnedAgentSkillFilesV1: agent.update,
      upsertOwnedAgentSkillFileV1: agent.upsertFile,
      setOwnedAgentSkillEnabledV1: agent.update,
      deleteOwnedAgentSkillV1: agent.delete,

      listDigitalEmployeeSkillsV1: employee.list,
      getOwnedDigitalEmployeeSkillV1: employee.get,
      importDigitalEmployeeSkillV1: employee.import,
      importDigitalEmployeeLibrarySkillV1: employee.importFromLibrary,
      updateOwnedDigitalEmployeeSkillV1: employee.update,
      replaceOwnedDigitalEmployeeSkillFilesV1: employee.update,
      upsertOwnedDigitalEmployeeSkillFileV1: employee.upsertFile,
      setOwnedDigitalEmployeeSkillEnabledV1: employee.update,
      deleteOwnedDigitalEmployeeSkillV1: employee.delete,

      // Every mention reads this list, and shows no pictures.
      listInvocationSkillsV1: (caller, _tenant, _workspace, id, { invocation }) =>
        listOf(requireInvokable(plane, caller, id, invocation)).map((skill) => ({
          ...skill,
          avatarDataUrl: undefined,
        })),
      // Access is settled by `requireInvokable` instead of `require`, so its errors keep their own
      // codes. `detailOf` still refuses a disabled skill to those who don't manage the worker.
      getInvocationSkillV1: (caller, _tenant, _workspace, id, skillId, { invocation }) =>
        detailOf(caller, requireInvokable(plane, caller, id, invocation), skillId),

      listSelectableSkillsV1(caller, _tenant, _workspace, query) {
        // Anything but "SKILLHUB", a missing source included, falls back to "PERSONAL". What
        // callers name "SKILLHUB" is "WORKSPACE" to the library.
        const source = query.source === "SKILLHUB" ? "SKILLHUB" : "PERSONAL";
        const text = foldText(query.query ?? "");
        // Both sides of the comparison go through `foldText`, or they would not match reliably.
        // Filtering comes before `pageOf`, so disabled and unmatched skills take up no room on a
        // page.
        const found = skills
          .library(caller, source === "SKILLHUB" ? "WORKSPACE" : "PERSONAL")
          .filter(
            ({ enabled, name, description }) => enabled && foldText(`${name}\n${description}`).includes(text),
          )
          .map(
            ({ id, name, description, version, avatarDataUrl }) =>
              ({ id, name, description, version, source, avatarDataUrl }) as const,
          );
        return pageOf(found, query);
      },
    };
  },
});
