import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import { DEVELOPMENT_PATCH_NAME } from "@corvane/client-sdk/quickCreate/development.ts";
import { otherSkillFiles } from "@corvane/client-sdk/skills/files.ts";
import { ONLY_LAST_MESSAGE } from "@corvane/client-sdk/workbench/promptContext.ts";
import { pathToFileURL } from "node:url";
import {
  DEFAULT_EXECUTION_TIMEOUT_MS,
  GO_ON,
  type ExecutionAssignment,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { variablesOf } from "./commandVariables.ts";
import type { EarlierChanges } from "./earlierChanges.ts";
import { safeName, SKILLS_FOLDER, type ExecutionFolder } from "./folder.ts";
import { MAX_OUTPUT_FILES } from "./outputs.ts";
import { REPOSITORY_FOLDER, type Repository } from "./repository.ts";

const earlierPatches = ({ unfitting = [] }: EarlierChanges): string =>
  [
    `The changes of the earlier ${DEVELOPMENT_PATCH_NAME} are already in these files, and the new patch will include them.`,
    ...(unfitting.length > 0
      ? [
          `Only those of ${unfitting.join(", ")} among the inputs didn't fit beside the others: take them over by hand, or say what is missing.`,
        ]
      : []),
  ].join(" ");

const TASK_RULES = `You work on this task in the background, in a folder of its own. When you finish, every file that you \
made or changed there is delivered to the user, those beyond the first ${MAX_OUTPUT_FILES} in an archive. \
${ONLY_LAST_MESSAGE} Keep scratch files in .tmp/. If you can't do the task, say why and end your answer with the line \
"CORVANE_RESULT: BLOCKED".`;

/** Of each skill, as all of them stand in every request to the model. The rest is beside them on disk. */
const MAX_NAMED_SKILL_FILES = 20;

function instructionsOf(assignment: ExecutionAssignment, repository: Repository | undefined): string {
  const { instructions, skills } = assignment;
  const listed = skills.map(({ name, description, files }) => {
    const others = otherSkillFiles(
      files.map(({ path }) => path),
      MAX_NAMED_SKILL_FILES,
    );
    return `- ${SKILLS_FOLDER}/${safeName(name)}/SKILL.md: ${description}${others && ` (with ${others})`}`;
  });
  const skillRules =
    listed.length > 0 &&
    `Your skills. Read the one that fits, with those files beside it that bear on the task, and follow it:\n${listed.join("\n")}`;
  const repositoryRules =
    repository &&
    `${REPOSITORY_FOLDER}/ holds the files of the repository "${repository.name}", based on commit ${repository.baseCommit}, without its history. Make your changes there; they are delivered as ${DEVELOPMENT_PATCH_NAME}. ${
      repository.earlierChanges
        ? earlierPatches(repository.earlierChanges)
        : `If an earlier patch of that name is among the inputs, apply the newest one first to go on from it.`
    }`;
  const variables = variablesOf(assignment).instructions;
  return [instructions, variables, TASK_RULES, skillRules, repositoryRules].filter(Boolean).join("\n\n");
}

/** A session that starts over gets the earlier answers, so that the requester isn't asked twice. */
const taskText = ({ prompt, answers }: ExecutionAssignment): string =>
  [
    prompt,
    ...answers.map(({ prompt: asked, response }) => `You asked: ${asked}\nThe answer: ${response}`),
  ].join("\n\n");

/** Older control planes send none. */
const userTextOf = ({ userText, answers }: ExecutionAssignment): string =>
  [userText, ...answers.map((answer) => answer.userText)].filter(Boolean).join("\n");

const requesterOf = ({
  locale,
  requesterName,
  aboutMe,
  enterpriseContext,
}: ExecutionAssignment): RequesterContext => ({
  locale,
  displayName: requesterName,
  aboutMe,
  enterpriseContext,
});

/** The parameters of `session/prompt`, without the session. */
export function promptFor(
  assignment: ExecutionAssignment,
  { inputs, repository }: ExecutionFolder,
  isResumed: boolean,
  elapsedMs = 0,
) {
  const { leaseId, approvalPolicy, resume, isUnwatched, timeoutMs } = assignment;
  const files = inputs
    .filter(({ isNew, fileId }) => (isNew || !isResumed) && fileId !== repository?.fileId)
    .map(({ path, fileName, mediaType }) => ({
      type: "resource_link",
      name: fileName,
      uri: pathToFileURL(path).href,
      mimeType: mediaType,
    }));
  const text = isResumed ? (resume?.response ?? GO_ON) : taskText(assignment);
  return {
    prompt: [{ type: "text", text }, ...files],
    _meta: {
      corvane: {
        turnId: leaseId,
        approval: approvalPolicy,
        checksSteps: true,
        unwatched: isUnwatched,
        timeLimitMs: Math.max(0, (timeoutMs ?? DEFAULT_EXECUTION_TIMEOUT_MS) - elapsedMs),
        userText: isResumed ? resume?.userText : userTextOf(assignment),
        requester: requesterOf(assignment),
        instructions: instructionsOf(assignment, repository),
      },
    },
  };
}
