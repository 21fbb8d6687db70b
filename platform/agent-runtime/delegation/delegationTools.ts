/*
 * Builds the tools by which an agent hands work to others, and picks which of them a turn gets:
 * one tool without a role, another for the leader of a squad, a third for other roles. The two
 * dispatch tools share one path: they resolve the members, run them in parallel or in sequence,
 * and join the outcomes into one text. Members are compared as objects of the roster along that
 * path, not by id. The role's count of dispatched tasks outlives a single call, so the limits of a
 * team apply to all its calls together.
 */
import * as z from "zod/mini";
import { RISK_LEVELS, type RiskLevel } from "@corvane/client-sdk/agents/workers.ts";
import { earlierLine } from "@corvane/client-sdk/text/earlierTexts.ts";
import { isSameId } from "@corvane/client-sdk/validation/values.ts";
import type { Turn } from "../sessions/turn.ts";
import { choice, flag, list, optional, record, text } from "../tools/input.ts";
import { defineTool, ToolFailure, type Tool, type ToolContext, type ToolResult } from "../tools/tool.ts";
import type { Assignment, Role } from "./assignment.ts";
import {
  describeOutcome,
  listed,
  pauseForQuestions,
  runAssignment,
  runReported,
  type Finished,
} from "./runAssignment.ts";

const agentId = () => text("The agentId from your list.");
const task = () =>
  text(
    "The whole task, with all that it needs to know: of this conversation, it sees only what people have written.",
  );
const invalid = (message: string) => new ToolFailure("TOOL_INPUT_INVALID", message);
const overLimit = (message: string) => new ToolFailure("TOOL_DELEGATION_LIMIT", message);

/**
 * Takes an id or an exact name, since a model may write either. The first match in roster order
 * wins. It returns the roster's own object, which the check for duplicates, the sorting and the
 * search for skipped members rely on.
 */
function findDelegate({ roster }: Turn, given: string) {
  const found = roster.find(({ id, name }) => isSameId(id, given.trim()) || name === given.trim());
  if (!found) throw invalid(`${given} is not on your list.`);
  return found;
}

const agentRun = defineTool({
  name: "agent_run",
  kind: "other",
  // In mode PLAN the delegate only plans too.
  isReadOnly: true,
  description:
    "Gives a task to one of the agents, digital employees or squads in this conversation, and returns its answer.",
  fields: {
    agentId: agentId(),
    task: task(),
    formal: optional(
      flag(
        "Run it as a recorded execution, in a folder of its own. Only when the user asks for that, as with /formal.",
      ),
    ),
  },
  title: (_, translate) => translate("dispatch"),
  async run(input, { turn, translate, report }) {
    const delegate = findDelegate(turn, input.agentId);
    report({
      input: { agentId: delegate.id, agentName: delegate.name, task: input.task },
      resources: listed(delegate, "running"),
    });
    const assignment = { delegate, task: input.task, isFormal: input.formal };
    // A run that throws has no outcome to report, so its entry is set to stopped here; otherwise
    // it would stay at running.
    const outcome = await runAssignment(turn, assignment, translate).catch((failure: unknown) => {
      report({ resources: listed(delegate, "stopped") });
      throw failure;
    });
    report({ resources: listed(delegate, outcome.status) });
    // The status is reported first, as nothing after the throw would run. A single failed delegate
    // fails the whole call, whereas the dispatch tools put a failed outcome into their text beside
    // the others.
    if (outcome.status === "failed") throw new ToolFailure("TOOL_DELEGATE_FAILED", outcome.text);
    return {
      text: describeOutcome({ assignment, outcome }),
      shown: "",
      attemptId: outcome.status === "completed" ? outcome.attemptId : undefined,
      end: pauseForQuestions(turn, [{ assignment, outcome }], translate),
    };
  },
});

const assignmentsField = () =>
  list(record({ agentId: agentId(), task: task() }), "One task for each member.", z.minLength(1));

/**
 * Resolves every member before anything is reported or started, so one unknown or repeated member
 * rejects the whole call.
 */
function readAssignments({ turn, report }: ToolContext, given: readonly { agentId: string; task: string }[]) {
  const assignments = given.map((each) => ({ delegate: findDelegate(turn, each.agentId), task: each.task }));
  // Compares resolved delegates, not the given texts: one member given once by id and once by name
  // makes two assignments but a set of one, and is refused.
  if (new Set(assignments.map(({ delegate }) => delegate)).size < assignments.length)
    throw invalid("Give each member one task.");
  const members = assignments.map(({ delegate, task }) => ({
    agentId: delegate.id,
    agentName: delegate.name,
    task,
  }));
  report({ input: { members }, squadRouting: turn.session.role?.delegate.squadRouting });
  return assignments;
}

async function runParallel(
  { turn, translate }: ToolContext,
  assignments: readonly Assignment[],
  maxParallel: number,
) {
  const finished: Finished[] = [];
  // One iterator shared by all workers, so each assignment is handed out once. With five
  // assignments and a maximum of two, the workers take 0 and 1, and whichever finishes first takes
  // 2.
  const queue = assignments.entries();
  async function work() {
    // Storing by index keeps the results in the order of the assignments, whatever order they
    // finish in.
    for (const [index, assignment] of queue) finished[index] = await runReported(turn, assignment, translate);
  }
  // The slice only sets how many workers start; they take their work from the queue, not from the
  // slice. Infinity starts one for each assignment.
  await Promise.all(assignments.slice(0, maxParallel).map(work));
  return finished;
}

/** Each member builds on those before it, so the chain stops at one that does not finish. */
async function runSequence({ turn, translate }: ToolContext, assignments: readonly Assignment[]) {
  // Roster order decides, not the order the model wrote. Sorting a copy leaves the caller's list
  // as it was.
  const position = ({ delegate }: Assignment) => turn.roster.indexOf(delegate);
  const finished: Finished[] = [];
  for (const assignment of assignments.toSorted((one, other) => position(one) - position(other))) {
    const before = finished
      .map((each) => earlierLine(each.assignment.delegate.name, describeOutcome(each)))
      .join("\n");
    // Stays an empty string for the first member, who has nobody before it.
    const background = before && `The results of those who worked before you:\n\n${before}`;
    finished.push(await runReported(turn, { ...assignment, background }, translate));
    // A member that asks a question stops the chain just as a failed one does; its outcome is
    // already in the list.
    if (finished.at(-1)?.outcome.status !== "completed") break;
  }
  return finished;
}

function resultOf(
  { turn, translate }: ToolContext,
  assignments: readonly Assignment[],
  finished: readonly Finished[],
): ToolResult {
  // After a chain has stopped, the rest are named so that the model knows they haven't worked. If
  // the second of three asks a question, the text holds two outcomes and one "[not started]" line.
  const skipped = assignments
    .filter(({ delegate }) => !finished.some(({ assignment }) => assignment.delegate === delegate))
    .map(({ delegate }) => `[not started] @${delegate.name}`);
  return {
    text: [...finished.map(describeOutcome), ...skipped].join("\n\n"),
    shown: "",
    end: pauseForQuestions(turn, finished, translate),
  };
}

const squadDispatch = defineTool({
  name: "squad_dispatch",
  kind: "other",
  isReadOnly: true,
  description:
    "Gives tasks to members of your squad by its routing strategy, and returns their results. CAPABILITY_MATCH takes one member, SEQUENTIAL runs them in the order of your list, PARALLEL all at once.",
  fields: { assignments: assignmentsField() },
  title: (_, translate) => translate("dispatch"),
  async run(input, context) {
    const strategy = context.turn.session.role?.delegate.squadRouting?.strategy;
    // Checked ahead of readAssignments, so a refused call reports no members.
    if (strategy === "CAPABILITY_MATCH" && input.assignments.length > 1)
      throw invalid("This squad gives a task to the one member who fits best.");
    const assignments = readAssignments(context, input.assignments);
    // Any strategy but PARALLEL runs in sequence, a missing one too. For CAPABILITY_MATCH that is
    // a sequence of at most one.
    const running =
      strategy === "PARALLEL"
        ? runParallel(context, assignments, Infinity)
        : runSequence(context, assignments);
    return resultOf(context, assignments, await running);
  },
});

/** The limits of every supervisor above hold too. Returns what the strictest of them allow. */
function checkLimits({ budgets, depth, dispatched }: Role, count: number, risk: RiskLevel) {
  for (const { limits, depth: above } of budgets) {
    // Depth counts from the supervisor who set the budget. At depth 3, a budget set at depth 1 has
    // used 2: a maxDepth of 2 refuses, 3 allows.
    if (depth - above >= limits.maxDepth)
      throw overLimit("Work may not be passed on any further. Do it yourself.");
    // With a maxFanout of 5 and 3 given out, 3 more make 6 and are refused, and the message offers
    // 2. A refused call adds nothing to the count.
    if (dispatched + count > limits.maxFanout)
      throw overLimit(`You may give out ${limits.maxFanout - dispatched} more tasks for this work.`);
    // Risks compare by their position in RISK_LEVELS, so that list must stay ordered from low to
    // high.
    if (RISK_LEVELS.indexOf(risk) > RISK_LEVELS.indexOf(limits.maxRiskLevel))
      throw overLimit(`Work with a risk above ${limits.maxRiskLevel} may not be passed on. Tell the user.`);
  }
  const modes = new Set(budgets.map(({ limits }) => limits.dispatchMode));
  // One budget is enough to impose its mode, and SHADOW outweighs CONFIRM because the caller looks
  // at it first. Any risk but LOW needs confirmation in every mode. Parallel limits of 4 and 2
  // give 2.
  return {
    onlyProposes: modes.has("SHADOW"),
    needsConfirmation: modes.has("CONFIRM") || risk !== "LOW",
    maxParallel: Math.min(...budgets.map(({ limits }) => limits.maxParallel)),
  };
}

const teamDispatch = defineTool({
  name: "team_dispatch",
  kind: "other",
  isReadOnly: true,
  readsFirst: true,
  description: "Gives tasks to your direct reports, who work side by side, and returns their results.",
  fields: {
    assignments: assignmentsField(),
    risk: optional(
      choice(RISK_LEVELS, "LOW for reading and drafting; higher the harder the effects are to undo."),
    ),
  },
  title: (_, translate) => translate("dispatch"),
  async run({ risk = "LOW", ...input }, context) {
    const { turn, permits, translate } = context;
    // The cast holds because delegationTools offers this tool only to a turn with a role.
    const role = turn.session.role as Role;
    const assignments = readAssignments(context, input.assignments);
    const { onlyProposes, needsConfirmation, maxParallel } = checkLimits(role, assignments.length, risk);
    // Returns before the count is raised, so proposals use up none of the fanout, though they had
    // to pass the limits.
    if (onlyProposes) {
      await permits.check();
      return {
        text: "Your dispatches are only recorded as proposals: nobody has worked. Tell the user, and do what you can yourself.",
        shown: translate("dispatchProposed"),
      };
    }
    const tasks = assignments.map(
      ({ delegate, task }) => `${translate("delegate", { name: delegate.name })}: ${task}`,
    );
    if (needsConfirmation)
      await permits.require("action", undefined, tasks.join("\n"), () => ({ assignments: tasks }));
    else await permits.check();
    // Counted after permission and before the work starts, so a call made in the meantime already
    // sees these tasks. Members that fail still count.
    role.dispatched += assignments.length;
    return resultOf(context, assignments, await runParallel(context, assignments, maxParallel));
  },
});

/**
 * An agent with a role never gets agent_run, which checks no budgets.
 */
export function delegationTools({ session: { role } }: Turn): readonly Tool[] {
  if (!role) return [agentRun];
  return [role.delegate.participantType === "SQUAD" ? squadDispatch : teamDispatch];
}
