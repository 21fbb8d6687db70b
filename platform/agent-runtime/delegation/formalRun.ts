import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { randomUUID } from "node:crypto";
import * as z from "zod/mini";
import { MAX_AGENT_ATTACHMENTS, MAX_AGENT_PROMPT_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { runNotesIn } from "@corvane/client-sdk/automations/prompt.ts";
import { humanQuestionsSchema } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { waitedNote } from "@corvane/client-sdk/schedules/waited.ts";
import { toPlainText } from "@corvane/client-sdk/validation/values.ts";
import {
  delegateActor,
  DELEGATION_BACKGROUND_MARKER,
  WRITTEN_BY_AGENT,
  CORVANE_RUN_AGENT_METHOD,
} from "@corvane/client-sdk/workbench/delegates.ts";
import { meetingContextIn, outdatedAttachmentsIn } from "@corvane/client-sdk/workbench/mediaTools.ts";
import { agentText, withActor, type MessagePhase } from "../protocol/updates.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { callHost } from "../tools/callHost.ts";
import { chosenSkillTexts } from "../tools/skills/hostSkills.ts";
import { ToolFailure } from "../tools/tool.ts";
import { noteOnCopies } from "./deliveredFiles.ts";
import { giveNotice, hasFiles } from "./notices.ts";
import { openQuestion, type Assignment, type Outcome, type PausedAssignment } from "./assignment.ts";

const resultSchema = z.lazy(() =>
  z.object({
    attemptId: z.string(),
    output: z.string(),
    awaitingUserInput: z.optional(z.boolean()),
    humanRequestId: z.optional(z.string()),
    wasAnsweredElsewhere: z.optional(z.boolean()),
    questions: z.optional(humanQuestionsSchema),
    saidBefore: z.optional(z.string()),
    files: z.optional(z.array(z.string())),
    usage: z.optional(
      z.object({
        inputTokens: z.number(),
        cacheReadTokens: z.optional(z.number()),
        outputTokens: z.number(),
        toolCalls: z.number(),
      }),
    ),
  }),
);

/** The attempt cannot go on: it has expired or was cancelled, or the worker has been changed since. */
const RESUME_LOST = new Set<unknown>([
  "WORKBENCH_AGENT_RUNTIME_RESUME_INVALID",
  "DESKTOP_AGENT_HUMAN_REQUEST_INVALID",
]);

/** So that a prompt that is cut off still says who has written it. */
const MAX_TASK_LENGTH =
  MAX_AGENT_PROMPT_LENGTH - DELEGATION_BACKGROUND_MARKER.length - WRITTEN_BY_AGENT.length;

/** Otherwise it would take its own empty folder for the user's, and report that there is nothing. */
const ELSEWHERE =
  "You work in a new folder of your own. The user's folder is another one, which you can't see: of its files you have only what is attached to this task. An attached file may be older than the one there. If you need others, ask the user to attach them.";

/** Whoever adds up the files has to know that some are missing. */
const filesNote = (all: number) =>
  all > MAX_AGENT_ATTACHMENTS &&
  `The user has attached ${all} files in the conversation. You get at most the latest ${MAX_AGENT_ATTACHMENTS}, so say in your answer how many are missing.`;

/** Asked what "this" says, it would take any of the conversation's files for it. Rooms and phones tell by themselves. */
const sentNote = ({ attachments, prompt }: Turn) =>
  attachments.length > 0 &&
  !prompt.isUnwatched &&
  `Of the attached files, only these came with the user's latest request (of several with one name, the last): ${JSON.stringify(attachments.slice(-MAX_AGENT_ATTACHMENTS).map(({ name }) => name))}`;

/** The task comes first: its beginning is the run's title. An execution knows only the leader of a squad. */
function promptOf(
  { delegate, task, background, resumes, isHandOver }: Assignment,
  missesFiles: boolean,
  attachedFiles: number,
): string {
  const work = resumes ? `${resumes.task}\n\nYou asked: ${resumes.question}\nThe answer: ${task}` : task;
  const squad =
    delegate.participantType === "SQUAD" &&
    `${delegate.instructions}\n\nIn this run you cannot pass work on to members: do it yourself.`;
  // A question that is repeated is an agent's too.
  const isByAgent = !isHandOver || resumes !== undefined;
  const context = [
    isByAgent && WRITTEN_BY_AGENT,
    missesFiles && ELSEWHERE,
    filesNote(attachedFiles),
    background,
    squad,
  ]
    .filter(Boolean)
    .join("\n\n");
  return context
    ? shortenText(work, MAX_TASK_LENGTH, { locale: "en-US" }) + DELEGATION_BACKGROUND_MARKER + context
    : work;
}

/** Runs as an execution of the local host program. The host shows its work and its answer. */
export async function runFormally(
  turn: Turn,
  given: Assignment,
  translate: Translate,
  signal: AbortSignal,
  remarks: string[],
): Promise<Outcome> {
  const { delegate, task, resumes } = given;
  const before = given.isHandOver ? turn.session.conversation.told.background() : given.background;
  const { text: message } = turn.prompt;
  // Without them, it says that it can't read them.
  const skills = given.isHandOver ? await chosenSkillTexts(turn, signal).catch(() => []) : [];
  const background = [
    ...skills,
    runNotesIn(message),
    waitedNote(turn.prompt.writtenAt, Date.now()),
    before,
    before && sentNote(turn),
    outdatedAttachmentsIn(message),
    meetingContextIn(message),
  ]
    .filter(Boolean)
    .join("\n\n");
  const assignment = { ...given, background };
  const { id: agentId, provider, model, runtimeId, modelFallback, configurationVersion } = delegate;
  const binding = { agentId, provider, model, runtimeId, modelFallback, configurationVersion };
  function run(text: string, waiting?: PausedAssignment) {
    const prompt = toPlainText(shortenText(text, MAX_AGENT_PROMPT_LENGTH, { locale: "en-US" }), " ");
    return callHost(
      { turn, signal },
      CORVANE_RUN_AGENT_METHOD,
      { ...binding, prompt, resumeAttemptId: waiting?.attemptId, humanRequestId: waiting?.humanRequestId },
      resultSchema,
    );
  }
  const missesFiles = await hasFiles(turn.session);
  if (missesFiles && resumes?.attemptId === undefined)
    giveNotice(turn, delegate, "worksElsewhere", translate);
  const { attachments } = turn.session.conversation;
  const attachedFiles = new Set([...attachments.keys(), ...turn.attachments.map(({ uri }) => uri)]).size;
  if (attachedFiles > MAX_AGENT_ATTACHMENTS && resumes?.attemptId === undefined)
    giveNotice(turn, delegate, "getsLatestFiles", translate, {
      all: String(attachedFiles),
      given: String(MAX_AGENT_ATTACHMENTS),
    });
  const result = await (resumes?.attemptId === undefined
    ? run(promptOf(assignment, missesFiles, attachedFiles))
    : run(task, resumes).catch((failure: unknown) => {
        if (!(failure instanceof ToolFailure) || !RESUME_LOST.has(failure.hostCode)) throw failure;
        return run(promptOf(assignment, missesFiles, attachedFiles));
      }));
  const {
    attemptId,
    output,
    awaitingUserInput,
    humanRequestId,
    questions,
    saidBefore,
    files = [],
    usage,
  } = result;
  const say = (text: string, phase: MessagePhase) =>
    turn.update(withActor(agentText(randomUUID(), text, phase), delegateActor(delegate)));
  if (result.wasAnsweredElsewhere) say(translate("answeredElsewhere"), "final_answer");
  // The host withdraws what a run has said that pauses.
  if (saidBefore) {
    say(saidBefore, "commentary");
    remarks.push(saidBefore);
  }
  for (const budget of turn.session.role?.budgets ?? []) budget.charge(usage ?? {}, delegate.prices);
  return awaitingUserInput
    ? {
        status: "asked",
        attemptId,
        humanRequestId,
        questions: questions ?? [openQuestion(output)],
        actor: delegateActor(delegate),
      }
    : {
        status: "completed",
        attemptId,
        text: [output, await noteOnCopies(turn, files, signal)].filter(Boolean).join("\n\n"),
      };
}
