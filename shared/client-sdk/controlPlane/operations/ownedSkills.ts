import * as z from "zod/mini";
import type { Page } from "../../agents/directory.ts";
import {
  LIBRARY_SOURCES,
  type OwnedSkill,
  type OwnedSkillDetail,
  type SelectableSkill,
  type SkillSelectionQuery,
} from "../../agents/ownedSkills.ts";
import { invocationContextSchema } from "../../agents/schemas.ts";
import { count, normalizedUuid } from "../../validation/schemas.ts";
import { body, entityTag, operation, query, withEncodedFiles } from "../operation.ts";
import { AGENT, EMPLOYEE, worker, WORKER, workspace, WORKSPACE } from "./agents.ts";
import {
  MAX_SKILL_REQUEST_BYTES,
  SKILL_TRANSFER_TIMEOUT_MS,
  skillDescription,
  skillFileFields,
  skillName,
} from "./skills.ts";

const files = z.lazy(() => z.array(z.object(skillFileFields())));
const invocationBody = body(z.lazy(() => z.object({ invocation: invocationContextSchema })));

/** Listing needs the right to see the worker, reading files the right to use it, and writing to edit it. */
function operationsBelow(path: typeof AGENT | typeof EMPLOYEE) {
  const skills = `${path}/skills` as const;
  const one = `${skills}/{skillId}` as const;
  const skill = [...worker, "skillId", entityTag] as const;
  const about = () => ({ name: skillName, description: skillDescription });
  return {
    list: operation(`GET ${skills}`, ...worker).returns<readonly OwnedSkill[]>(),
    get: operation(`GET ${one}`, ...worker, "skillId")
      .timeout(SKILL_TRANSFER_TIMEOUT_MS)
      .returns<OwnedSkillDetail>(),
    import: operation(
      `POST ${skills}`,
      ...worker,
      withEncodedFiles(body(z.lazy(() => z.object({ ...about(), files })))),
    )
      .creates()
      .maxBody(MAX_SKILL_REQUEST_BYTES)
      .timeout(SKILL_TRANSFER_TIMEOUT_MS)
      .returns<OwnedSkill>(),
    importFromLibrary: operation(
      `POST ${skills}:import-library`,
      ...worker,
      body(
        z.lazy(() =>
          z.object({ skillId: normalizedUuid, expectedVersion: count, source: z.enum(LIBRARY_SOURCES) }),
        ),
      ),
    )
      .creates()
      .returns<OwnedSkill>(),
    update: operation(`PATCH ${one}`, ...skill, body(z.lazy(() => z.object(about())))).returns<OwnedSkill>(),
    replaceFiles: operation(
      `PUT ${one}/files`,
      ...skill,
      withEncodedFiles(
        body(
          z.lazy(() =>
            z.object({ name: z.optional(skillName), description: z.optional(skillDescription), files }),
          ),
        ),
      ),
    )
      .maxBody(MAX_SKILL_REQUEST_BYTES)
      .timeout(SKILL_TRANSFER_TIMEOUT_MS)
      .returns<OwnedSkill>(),
    upsertFile: operation(
      `POST ${one}/files`,
      ...skill,
      body(z.lazy(() => z.object(skillFileFields()))),
    ).maxBody(MAX_SKILL_REQUEST_BYTES),
    setEnabled: operation(
      `PUT ${one}/enabled`,
      ...skill,
      body(z.lazy(() => z.object({ enabled: z.boolean() }))),
    ).returns<OwnedSkill>(),
    delete: operation(`DELETE ${one}`, ...skill),
  };
}

const [agent, employee] = [operationsBelow(AGENT), operationsBelow(EMPLOYEE)];

export const ownedSkillOperations = {
  listOwnedAgentSkillsV1: agent.list,
  getOwnedAgentSkillV1: agent.get,
  importOwnedAgentSkillV1: agent.import,
  importAgentLibrarySkillV1: agent.importFromLibrary,
  updateOwnedAgentSkillV1: agent.update,
  replaceOwnedAgentSkillFilesV1: agent.replaceFiles,
  upsertOwnedAgentSkillFileV1: agent.upsertFile,
  setOwnedAgentSkillEnabledV1: agent.setEnabled,
  deleteOwnedAgentSkillV1: agent.delete,

  listDigitalEmployeeSkillsV1: employee.list,
  getOwnedDigitalEmployeeSkillV1: employee.get,
  importDigitalEmployeeSkillV1: employee.import,
  importDigitalEmployeeLibrarySkillV1: employee.importFromLibrary,
  updateOwnedDigitalEmployeeSkillV1: employee.update,
  replaceOwnedDigitalEmployeeSkillFilesV1: employee.replaceFiles,
  upsertOwnedDigitalEmployeeSkillFileV1: employee.upsertFile,
  setOwnedDigitalEmployeeSkillEnabledV1: employee.setEnabled,
  deleteOwnedDigitalEmployeeSkillV1: employee.delete,

  listInvocationSkillsV1: operation(`POST ${WORKER}/invocation-skills`, ...worker, invocationBody).returns<
    readonly OwnedSkill[]
  >(),
  getInvocationSkillV1: operation(
    `POST ${WORKER}/invocation-skills/{skillId}`,
    ...worker,
    "skillId",
    invocationBody,
  )
    .timeout(SKILL_TRANSFER_TIMEOUT_MS)
    .returns<OwnedSkillDetail>(),
  listSelectableSkillsV1: operation(
    `GET ${WORKSPACE}/selectable-skills`,
    ...workspace,
    query<SkillSelectionQuery>(),
  ).returns<Page<SelectableSkill>>(),
};
