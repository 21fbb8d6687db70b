import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import { SAY_IF_BLOCKED } from "@corvane/client-sdk/automations/prompt.ts";
import { DEVELOPMENT_PATCH_NAME, REPOSITORY_FOLDER } from "@corvane/client-sdk/quickCreate/development.ts";
import { otherSkillFiles, SKILL_MANIFEST } from "@corvane/client-sdk/skills/files.ts";
import { skillPurposes } from "@corvane/client-sdk/skills/purposes.ts";
import { withBackground } from "@corvane/client-sdk/workbench/promptContext.ts";
import path from "node:path";
import { pathToFileURL } from "node:url";
import {
  DEFAULT_EXECUTION_TIMEOUT_MS,
  GO_ON,
  type ExecutionAssignment,
} from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { variablesOf } from "./commandVariables.ts";
import type { EarlierChanges } from "./earlierChanges.ts";
import { INPUTS_FOLDER, safeName, SKILLS_FOLDER, type ExecutionFolder } from "./folder.ts";
import { MAX_OUTPUT_FILES } from "./outputs.ts";
import type { Repository } from "./repository.ts";

const earlierPatches = ({ digests, unfitting = [] }: EarlierChanges): string[] => [
  ...(Object.keys(digests).length > 0
    ? [
        `The changes of the earlier ${DEVELOPMENT_PATCH_NAME} are already in these files, and the new patch will include them.`,
      ]
    : []),
  ...(unfitting.length > 0
    ? [
        `The changes of ${unfitting.join(", ")} among the inputs didn't fit and aren't in these files: take them over by hand, or say what is missing.`,
      ]
    : []),
];

function repositoryRules({ name, baseCommit, earlierChanges, newerPackage }: Repository): string {
  return [
    `${REPOSITORY_FOLDER}/ holds the files of the repository "${name}", based on commit ${baseCommit}, without its history. Make your changes there; they are delivered as ${DEVELOPMENT_PATCH_NAME}.`,
    ...(newerPackage === undefined
      ? earlierPatches(earlierChanges ?? { digests: {} })
      : [
          `Its user has attached it anew since you began. Go on in these files as they are: the patch will hold only your own changes, for the newer files. Don't take those over. To look something up in them, read ${INPUTS_FOLDER}/${path.basename(newerPackage)}, where "workspace" names the SHA-256 of each file, and "contents" has it in Base64.`,
        ]),
  ].join(" ");
}

const TASK_RULES = `You work on this task in the background, in a folder of its own. When you finish, every file that you \
made or changed there is delivered to the user, those beyond the first ${MAX_OUTPUT_FILES} in an archive. \
Keep scratch files in .tmp/.`;

/** Of each skill, as all of them stand in every request to the model. The rest is beside them on disk. */
const MAX_NAMED_SKILL_FILES = 20;

/** The same for all who ask the agent: providers then have it in their caches. */
function instructionsOf({ instructions, skills }: ExecutionAssignment): string {
  const purposes = skillPurposes(
    skills.map(({ name, description }) => ({
      name: `${SKILLS_FOLDER}/${safeName(name)}/${SKILL_MANIFEST}`,
      description,
    })),
  );
  const listed = skills.map(({ files }, index) => {
    const others = otherSkillFiles(
      files.map(({ path }) => path),
      MAX_NAMED_SKILL_FILES,
    );
    return `- ${purposes[index]}${others && ` (with ${others})`}`;
  });
  const skillRules =
    listed.length > 0 &&
    `Your skills. Read the one that fits, with those files beside it that bear on the task, and follow it:\n${listed.join("\n")}`;
  const told = [instructions, TASK_RULES].filter(Boolean).join("\n\n");
  // An automation's instructions say it already.
  const rules = told.includes(SAY_IF_BLOCKED) ? told : `${told} ${SAY_IF_BLOCKED}`;
  return [rules, skillRules].filter(Boolean).join("\n\n");
}

/** What differs from run to run, or with whoever asks. */
const ownRules = (assignment: ExecutionAssignment, repository: Repository | undefined): string =>
  [variablesOf(assignment).instructions, repository && repositoryRules(repository)]
    .filter(Boolean)
    .join("\n\n");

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
  const given = inputs.filter(({ isNew, fileId }) => (isNew || !isResumed) && fileId !== repository?.fileId);
  // Several agents may have changed a file of the repository.
  const files = [...new Map(given.map((input) => [input.path, input])).values()].map((input) => ({
    type: "resource_link",
    name: input.fileName,
    uri: pathToFileURL(input.path).href,
    mimeType: input.mediaType,
  }));
  const text = isResumed ? (resume?.response ?? GO_ON) : taskText(assignment);
  return {
    prompt: [{ type: "text", text: withBackground(ownRules(assignment, repository), text) }, ...files],
    _meta: {
      corvane: {
        turnId: leaseId,
        approval: approvalPolicy,
        checksSteps: true,
        unwatched: isUnwatched,
        takesUpCalls: isResumed && resume?.takesUpCalls,
        timeLimitMs: Math.max(0, (timeoutMs ?? DEFAULT_EXECUTION_TIMEOUT_MS) - elapsedMs),
        userText: isResumed ? resume?.userText : userTextOf(assignment),
        writtenAt: isResumed ? resume?.writtenAt : assignment.writtenAt,
        requester: requesterOf(assignment),
        instructions: instructionsOf(assignment),
      },
    },
  };
}
