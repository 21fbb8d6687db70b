import type { SkillFileInput } from "@corvane/client-sdk/skills/files.ts";
import type { SkillFileRecord } from "@corvane/client-sdk/skills/records.ts";
import type { WorkspaceCaller } from "../module.ts";
import { serviceKey } from "../services.ts";
import type { WorkspaceScope } from "../storage/records.ts";
import type { Author, StoredSkill } from "./store.ts";

export interface WorkerSkill extends StoredSkill {
  readonly agentId: string;
  readonly fileCount: number;
  readonly totalBytes: number;
}

export interface WorkerSkillWithFiles extends WorkerSkill {
  readonly files: readonly SkillFileRecord[];
}

export interface WorkerSkillContent {
  readonly name: string;
  readonly description: string;
  readonly files: readonly SkillFileInput[];
}

type Change = { readonly [Name in keyof WorkerSkillContent]?: WorkerSkillContent[Name] | undefined } & {
  readonly enabled?: boolean | undefined;
};

/**
 * The private skills of agents and digital employees. The caller checks the rights to the worker; this
 * checks names, files and tags, with codes that begin "AGENT_SKILL_". Every method joins the caller's
 * transaction. An execution gets the enabled ones among its worker's `skillIds`.
 */
export interface WorkerSkills {
  list(scope: WorkspaceScope, workerId: string): WorkerSkill[];
  get(scope: WorkspaceScope, workerId: string, skillId: string): WorkerSkillWithFiles;
  create(author: Author, workerId: string, content: WorkerSkillContent): WorkerSkill;
  /** Copies one of the author's personal skills or a hub skill; the copy has `sourceSkillId`. */
  copyFromLibrary(author: Author, workerId: string, skillId: string, expectedVersion: number): WorkerSkill;
  /** With `files`, they replace all that the skill has. */
  update(author: Author, workerId: string, skillId: string, tag: string, change: Change): WorkerSkill;
  upsertFile(
    author: Author,
    workerId: string,
    skillId: string,
    tag: string,
    file: SkillFileInput,
  ): SkillFileRecord;
  remove(scope: WorkspaceScope, workerId: string, skillId: string, tag: string | null): void;
  /** What `copyFromLibrary` may copy. */
  library(author: Author, layer: "PERSONAL" | "WORKSPACE"): StoredSkill[];
  /** The ids of the skills that a member has switched on, for an assistant that works for them in the cloud. */
  ofMember(author: Author): string[];
}

export const workerSkills = serviceKey<WorkerSkills>("workerSkills");

/** Provided by the domain that owns workers: whether the caller may export this worker's skills. */
export const workerSkillExporters =
  serviceKey<(caller: WorkspaceCaller, workerId: string) => boolean>("workerSkillExporters");
