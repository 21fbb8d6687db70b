/*
 * Manages the skills that belong to one worker and gathers those that an execution takes along.
 * They lie in the same tables as the library skills and are told apart by ownerWorkerId. Methods
 * that take the id of an existing worker skill go through owned, which ties it to the worker.
 * Copying starts from a library skill instead and makes an independent one that remembers its
 * source and version. executionSkills looks each id up anew, so switching a skill off takes effect
 * at the next execution.
 */
import type { ExecutionRecord } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionSkill } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { withoutCopies } from "@corvane/client-sdk/skills/purposes.ts";
import type { WorkerProfile } from "../executions/services.ts";
import { ApiError, type ControlPlane } from "../module.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import { isReadableBy, skillLibrary } from "./library.ts";
import type { WorkerSkill, WorkerSkills } from "./services.ts";
import { skillStore, type Author, type StoredSkill } from "./store.ts";

/** They go along with each message from a phone. Small ones come first, as a single large one could take all the room. */
const MAX_MEMBER_BYTES = 8 * 1024 * 1024;

export function createWorkerSkills(plane: ControlPlane): WorkerSkills {
  const store = skillStore(plane, "AGENT_SKILL");
  // The member is recorded as owner, but ownerWorkerId takes precedence: isReadableBy refuses any
  // skill that has one, even to that member.
  const ownerOf = ({ actorId }: Pick<Author, "actorId">, ownerWorkerId: string) =>
    ({ layer: "PERSONAL", ownerActorId: actorId, ownerWorkerId }) as const;
  const { ofLayer: library } = skillLibrary(plane);
  // The empty actor has no effect, since the store selects by worker alone.
  const list = (scope: WorkspaceScope, workerId: string) =>
    store.list(scope, ownerOf({ actorId: "" }, workerId));

  function asWorkerSkill(skill: StoredSkill): WorkerSkill {
    // The query has no GROUP BY, so it returns a row even for a skill without files. The sum is
    // then null, which Number turns into 0.
    const { count, bytes } =
      plane.sql.get`SELECT count(*) AS count, sum(size) AS bytes FROM skill_files
        WHERE workspace_id = ${skill.workspaceId} AND skill_id = ${skill.id}` ?? {};
    return {
      ...skill,
      agentId: skill.ownerWorkerId ?? "",
      fileCount: Number(count),
      totalBytes: Number(bytes),
    };
  }

  function owned(scope: WorkspaceScope, workerId: string, skillId: string): StoredSkill {
    const skill = store.find(scope, skillId);
    // A missing skill, a library skill and one of another worker all end in the same 404.
    if (skill?.ownerWorkerId !== workerId) throw new ApiError(404, "AGENT_SKILL_NOT_FOUND");
    return skill;
  }

  return {
    list: (scope, workerId) => list(scope, workerId).map(asWorkerSkill),
    library,

    ofMember(author) {
      // Adds the lower-case layer and sourceMarketSkillId for withoutCopies, which works on these
      // names.
      const skills = [...library(author, "PERSONAL"), ...library(author, "WORKSPACE")].map((skill) => ({
        ...asWorkerSkill(skill),
        layer: skill.layer.toLowerCase(),
        sourceMarketSkillId: skill.sourceSkillId,
      }));
      let room = MAX_MEMBER_BYTES;
      // withoutCopies runs before the filter, so it sees disabled skills as well. The last filter
      // changes room as it goes and needs the ascending order: with 1, 3 and 5 MiB, room falls
      // from 8 to 7, to 4 and to -1, so the first two are taken. Once it is below zero it stays
      // there, as no later skill is smaller.
      return withoutCopies(skills)
        .filter(({ enabled }) => enabled)
        .toSorted((one, other) => one.totalBytes - other.totalBytes)
        .filter(({ totalBytes }) => (room -= totalBytes) >= 0)
        .map(({ id }) => id);
    },

    get(scope, workerId, skillId) {
      const skill = owned(scope, workerId, skillId);
      return { ...asWorkerSkill(skill), files: store.files(skill) };
    },

    create: (author, workerId, { name, description, files }) =>
      asWorkerSkill(store.create(author, { ...ownerOf(author, workerId), name, description }, files)),

    copyFromLibrary(author, workerId, skillId, expectedVersion) {
      const source = store.find(author, skillId);
      // The store finds any skill of the workspace, so this check is what keeps out other members'
      // personal skills and those of workers.
      if (!source || !isReadableBy(author, source)) throw new ApiError(404, "AGENT_SKILL_PERSONAL_NOT_FOUND");
      if (source.version !== expectedVersion)
        throw new ApiError(409, "AGENT_SKILL_PERSONAL_VERSION_CONFLICT");
      if (!source.enabled) throw new ApiError(409, "AGENT_SKILL_PERSONAL_DISABLED");
      // A worker has at most one copy of a source, even if the first copy was renamed since.
      if (list(author, workerId).some(({ sourceSkillId }) => sourceSkillId === source.id)) {
        throw new ApiError(409, "AGENT_SKILL_PERSONAL_ALREADY_LINKED");
      }
      const { name, description, avatarDataUrl, id: sourceSkillId, version: sourceVersion } = source;
      const fields = {
        ...ownerOf(author, workerId),
        name,
        description,
        avatarDataUrl,
        sourceSkillId,
        sourceVersion,
      };
      // The source itself is passed as the origin of the files: setFiles sees its id and copies
      // the stored rows.
      return asWorkerSkill(store.create(author, fields, source));
    },

    update: (author, workerId, skillId, tag, { name, description, enabled, files }) =>
      asWorkerSkill(
        store.update(author, owned(author, workerId, skillId).id, tag, { name, description, enabled }, files),
      ),

    upsertFile: (author, workerId, skillId, tag, file) =>
      store.upsertFile(author, owned(author, workerId, skillId).id, tag, file),

    remove: (scope, workerId, skillId, tag) => store.remove(scope, owned(scope, workerId, skillId).id, tag),
  };
}

/** The named skills that are enabled now, and that are the worker's own or readable by the requester. */
export function executionSkills(
  plane: ControlPlane,
  execution: ExecutionRecord,
  worker: WorkerProfile,
): ExecutionSkill[] {
  const store = skillStore(plane, "AGENT_SKILL");
  const names = new Set<string>();
  return (worker.skillIds ?? []).flatMap((id) => {
    // Ids that are deleted or switched off are dropped without an error, so the execution still
    // starts.
    const skill = store.find(execution, id);
    if (!skill?.enabled) return [];
    // The requester counts here, not the owner of the worker: a personal skill comes along just
    // when its owner asked for the execution. Skills of another worker fail both tests.
    if (skill.ownerWorkerId !== worker.id && !isReadableBy({ actorId: execution.requesterId }, skill))
      return [];
    // Each becomes a folder, and two libraries may use the same name.
    const name = names.has(skill.name.toLowerCase()) ? `${names.size + 1}-${skill.name}` : skill.name;
    // The name is kept with its prefix, if it got one. After "Report", a second skill called
    // "report" becomes "2-report", as one name was in the set. Ids that were dropped above do not
    // count.
    names.add(name.toLowerCase());
    const files = store
      .files(skill)
      .map(({ path, content }) => ({ path, content, encoding: "base64" as const }));
    return [{ name, description: skill.description, files }];
  });
}
