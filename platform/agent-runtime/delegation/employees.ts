/*
 * Prepares and judges the work of digital employees through calls to the host, and defines the
 * tools that create one or start an orchestration. Around a run, the context is fetched for the
 * task, readers are held back as far as needed, and the answer is evaluated. These three steps
 * apply only to a digital employee on a host with the matching capability; otherwise they let the
 * run go on unchanged. Starting an orchestration takes two calls, a preview and the run itself,
 * with the user's permission between them.
 */
import type { REPLY_PURPOSES } from "@corvane/client-sdk/agents/activity.ts";
import { randomUUID } from "node:crypto";
import * as z from "zod/mini";
import { MAX_AGENT_PROMPT_LENGTH, MAX_EMPLOYEE_BRIEF_LENGTH } from "@corvane/client-sdk/agents/limits.ts";
import { readEmployeeReplyEvaluation, rejectionReasons } from "@corvane/client-sdk/agents/replyEvaluation.ts";
import { isFilledText, ownValue, toPlainText } from "@corvane/client-sdk/validation/values.ts";
import {
  delegateWorkerId,
  CORVANE_CREATE_DIGITAL_EMPLOYEE_METHOD,
  CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD,
  CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD,
  withAskedBefore,
} from "@corvane/client-sdk/workbench/delegates.ts";
import {
  employeeOrchestrationMethod,
  employeeOrchestrationPreviewSchema,
  previewEmployeeOrchestrationMethod,
} from "@corvane/client-sdk/workbench/employeeOrchestrations.ts";
import type { Turn } from "../sessions/turn.ts";
import { callHost } from "../tools/callHost.ts";
import { fileEntry } from "../tools/files/places.ts";
import { list, optional, record, text } from "../tools/input.ts";
import { defineTool, ToolFailure } from "../tools/tool.ts";
import type { Assignment } from "./assignment.ts";
import { noteOnCopies } from "./deliveredFiles.ts";

/**
 * With z.lazy, this schema and those below are built on first use rather than on import.
 */
const contextSchema = z.lazy(() => z.object({ renderedContext: z.string() }));
const gateSchema = z.lazy(() => z.object({ gateId: z.string() }));
/**
 * The evaluation stays unknown here, so an unexpected form of it doesn't make the verdict itself
 * unreadable.
 */
const verdictSchema = z.lazy(() =>
  z.object({ passed: z.boolean(), replyEvaluation: z.optional(z.unknown()) }),
);
const employeeSchema = z.lazy(() => z.object({ id: z.string(), name: z.string(), roleTitle: z.string() }));

const serves = ({ delegate }: Assignment, { session }: Turn, capability: string) =>
  delegate.workerKind === "DIGITAL_EMPLOYEE" && session.hasCapability(capability);

/**
 * The task of a resumed assignment is only the reply to a question, so the original goes before
 * it: "Draft the letter" and "In French" become one text of two paragraphs.
 */
const wholeTask = ({ task, resumes }: Assignment) => (resumes ? `${resumes.task}\n\n${task}` : task);

/** A digital employee's role, memory and the knowledge that fits the task, fetched anew for each task. */
export async function loadEmployeeContext(turn: Turn, assignment: Assignment): Promise<string | undefined> {
  if (!serves(assignment, turn, "digitalEmployeeContext")) return undefined;
  // An agent may only write that it is to answer the user's question.
  const before = turn.session.root.conversation.told.askedBefore(!assignment.isHandOver);
  const brief = withAskedBefore(wholeTask(assignment), before);
  // A brief that is too long keeps its beginning and loses its end.
  const params = {
    employeeId: delegateWorkerId(assignment.delegate),
    taskBrief: toPlainText(brief.slice(0, MAX_EMPLOYEE_BRIEF_LENGTH), " "),
  };
  return (await callHost({ turn }, CORVANE_PREPARE_EMPLOYEE_CONTEXT_METHOD, params, contextSchema))
    .renderedContext;
}

/** How far people may read what it says before it has been evaluated. */
export function readableBeforehand(turn: Turn, assignment: Assignment): "all" | "withoutKeys" | "nothing" {
  if (!serves(assignment, turn, "employeeReplyEvaluation")) return "all";
  // Only an explicit false loosens this. When the setting is undefined, nothing may be read
  // beforehand.
  return assignment.delegate.repliesAreJudged === false ? "withoutKeys" : "nothing";
}

/** Why the answer may not be given as the employee's, or nothing when it may. */
export async function evaluateReply(
  turn: Turn,
  assignment: Assignment,
  answer: string,
  evidence: string,
  purpose: (typeof REPLY_PURPOSES)[number] = "FINAL_REPLY",
): Promise<string | undefined> {
  if (!serves(assignment, turn, "employeeReplyEvaluation")) return undefined;
  const { delegate } = assignment;
  const method = CORVANE_EMPLOYEE_REPLY_EVALUATION_METHOD;
  // Keeps the end: with a limit of 10, a text of 12 characters loses its first 2. For a resumed
  // task, the latest reply thus survives the cut. The evidence below is cut the other way and
  // keeps its beginning.
  const bounded = (whole: string) => whole.slice(-MAX_AGENT_PROMPT_LENGTH);
  const query = bounded(wholeTask(assignment));
  // A new key for each evaluation, even when the same answer is evaluated again.
  const opening = { action: "prepare", employeeId: delegateWorkerId(delegate), turnKey: randomUUID(), query };
  // Prepare has to come first, since verify needs the gateId it returns. A failure of either call
  // reaches the caller and doesn't count as a pass.
  const { gateId } = await callHost({ turn }, method, opening, gateSchema);
  const reply = {
    action: "verify",
    gateId,
    answer: bounded(answer),
    evidence: evidence.slice(0, MAX_AGENT_PROMPT_LENGTH),
    purpose,
  };
  const { passed, replyEvaluation } = await callHost({ turn }, method, reply, verdictSchema);
  if (passed) return undefined;
  // A refusal without readable details still goes through rejectionReasons, with an empty list of
  // failed dimensions.
  return rejectionReasons(readEmployeeReplyEvaluation(replyEvaluation) ?? { failedDimensions: [] });
}

const orchestrationSchema = z.lazy(() =>
  z.object({
    status: z.string(),
    result: z.string(),
    /** Paths in the conversation's folder. */
    files: z.optional(z.array(z.string())),
    /** How many more it has made, which are too large or couldn't be fetched. */
    leftOut: z.optional(z.number()),
  }),
);

/**
 * The form is checked before the user is asked, so nobody has to permit a run that would lack its
 * fields.
 */
export const startOrchestration = defineTool({
  name: "start_orchestration",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  description:
    "Has a digital employee run one of the workspace's orchestrations, and returns its result. The employee takes part in the conversation; the orchestration is mentioned in the user's message, or is the employee's own.",
  fields: {
    employeeId: text("The digital employee's id; your own name if you are one."),
    orchestrationId: text("The orchestration's id."),
    input: text("What the orchestration is given to work on."),
    fields: optional(
      list(
        record({ name: text("The field's name."), value: text("Its value.") }),
        "The fields of its form. A refusal says which it needs.",
      ),
    ),
  },
  title: (_input, translate) => translate("startOrchestration"),
  async run(request, context) {
    const { roster, session } = context.turn;
    // An employee doesn't know its id.
    const own = session.role?.delegate;
    // For an employee, its own id replaces whatever the model wrote.
    const employeeId = own?.workerKind === "DIGITAL_EMPLOYEE" ? own.id : request.employeeId;
    // Puts itself first, as the roster may not contain it. The result only supplies a name to
    // show: an id that isn't found goes to the host all the same.
    const employee = [...(own ? [own] : []), ...roster].find(({ id }) => id === employeeId);
    const { orchestrationId } = request;
    // If a field is given twice, the last value wins.
    const fields = Object.fromEntries((request.fields ?? []).map((field) => [field.name, field.value]));
    const {
      name,
      snapshotId,
      contents,
      requiredFields = [],
      requiresFiles = false,
    } = await callHost(
      context,
      previewEmployeeOrchestrationMethod,
      { employeeId, orchestrationId },
      employeeOrchestrationPreviewSchema,
    );
    if (requiresFiles)
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        "Its form needs files, which only the user can give: tell them to mention the orchestration itself in a message.",
      );
    // A field that is given but not filled counts as missing. If a form requires "topic" and
    // "length" and only "topic" is filled, the refusal lists "length" with all that the preview
    // says of it.
    const missing = requiredFields.filter((field) => !isFilledText(ownValue(fields, field.name)));
    if (missing.length > 0)
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        `Its form needs these fields, too. Call it again with them, and ask the user for what you don't know: ${JSON.stringify(missing)}`,
      );
    // People see the names of the employee and the orchestration here, while the calls to the host
    // use the ids.
    context.permits.show(async () => ({
      employeeId: employee?.name ?? employeeId,
      orchestrationId: name,
      ...(request.fields?.length && { fields }),
      contents,
    }));
    await context.permits.require("action");
    // The order of the spread matters: fields as an object replaces the list from the request, and
    // the resolved employeeId replaces the given one. The snapshotId ties the run to the preview
    // that was shown.
    const {
      status,
      result,
      files = [],
      leftOut = 0,
    } = await callHost(
      context,
      employeeOrchestrationMethod,
      { ...request, fields, employeeId, snapshotId },
      orchestrationSchema,
    );
    // Paths for which fileEntry returns nothing are dropped. If none remain, neither the note on
    // copies nor the resources are added.
    const made = files.flatMap((file) => fileEntry(file, "generated") ?? []);
    const remarks = [
      made.length > 0 && (await noteOnCopies(context.turn, files, context.signal)),
      leftOut > 0 &&
        `Files of it that can't go with your answer: ${leftOut}. Say so, and that they are found at its run in the application.`,
    ];
    // The status and the remarks go only to the model; the user is shown the bare result.
    return {
      text: [`${status}\n${result}`, ...remarks.filter(Boolean)].join("\n\n"),
      shown: result,
      ...(made.length > 0 && { resources: { files: made } }),
    };
  },
});

export const createDigitalEmployee = defineTool({
  name: "create_digital_employee",
  kind: "other",
  isReadOnly: false,
  description:
    "Creates a digital employee in the workspace, when the user asks for one. Write all fields in the user's language.",
  fields: {
    name: text("Its name, at most 100 characters."),
    roleTitle: text("Its job title, at most 100 characters."),
    responsibilities: text("What it is responsible for, in a few sentences."),
    instructions: text("How it works: goals, steps, rules and the form of its results."),
  },
  title: ({ name, roleTitle }, translate) => translate("createEmployee", { name, roleTitle }),
  async run(job, context) {
    // Has to come before the call below, which creates the employee.
    await context.permits.require("action");
    // Both texts below use the name and title the host returns, not those the model gave.
    const { name, roleTitle } = await callHost(
      context,
      CORVANE_CREATE_DIGITAL_EMPLOYEE_METHOD,
      job,
      employeeSchema,
    );
    return {
      text: `${name} is created. The user finds it among the digital employees, and gives it work by mentioning it.`,
      shown: `${name} · ${roleTitle}`,
    };
  },
});
