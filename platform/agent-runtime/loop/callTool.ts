import { parseGivenJson } from "@corvane/client-sdk/validation/values.ts";
import { toolCall, toolUpdate } from "../protocol/updates.ts";
import type { ToolRequest } from "../sessions/messages.ts";
import type { Turn } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { failureReport } from "../tools/failureReport.ts";
import { Permits, RefusedTurn } from "../tools/permits.ts";
import type { SharedQuestion } from "../tools/sharedQuestion.ts";
import { ToolFailure, toToolFailure, type PreparedTool, type Tool, type ToolResult } from "../tools/tool.ts";
import { noteOthersTexts } from "./othersTexts.ts";
import { FIND_TOOLS, unwrapCall } from "../tools/toolSearch.ts";
import type { ToolSet } from "../tools/toolTable.ts";

/** Most often the answer had reached its greatest length. */
const INCOMPLETE = "The input is not complete JSON. If it was cut off, do the work in smaller parts.";

/** The transcript shows only the beginning; the model gets all of it. */
const MAX_SHOWN_LENGTH = 4_000;

const truncate = (text: string): string =>
  text.length > MAX_SHOWN_LENGTH ? `${text.slice(0, MAX_SHOWN_LENGTH).toWellFormed()}…` : text;

/** People see what the tool gets, and not what else the model has written. */
const stepOf = ({ name, kind }: Tool, { title, input }: PreparedTool) => ({ name, title, kind, input });

type Described = Pick<Tool, "name" | "description">;

/** A connector's operation, whatever name the tool has; its description begins with the connector's. */
function operationOf({ name, description }: Described): string | undefined {
  const operation = /^mcp__.+?__(.+)$/.exec(name)?.[1];
  return operation && `${/^\[.*?\]/.exec(description)?.[0] ?? ""} ${operation}`;
}

/**
 * What the conversation's list means by a name: a connector's tools have other names once another connector like it
 * has come or gone, or the application was updated, and the name may then be another's. Nothing if that isn't sure.
 */
export function findTool(
  { session }: Turn,
  callable: readonly Tool[],
  request: ToolRequest,
): Tool | undefined {
  const { name } = unwrapCall(request);
  const tool = callable.find((each) => each.name === name);
  // Those that a search has found have today's names.
  if (tool && request.name !== name) return tool;
  const listed = session.conversation.offeredTools ?? [];
  const meant = listed.find((each) => each.name === name);
  const operation = meant && operationOf(meant);
  if (operation === undefined || (tool && operationOf(tool) === operation)) return tool;
  const isMeant = (each: Described) => operationOf(each) === operation;
  const found = callable.filter(isMeant);
  return found.length === 1 && listed.filter(isMeant).length === 1 ? found[0] : undefined;
}

/** What people will see of a call before it is carried out; nothing if it can't be. */
export function describeCall(turn: Turn, { callable }: ToolSet, request: ToolRequest, translate: Translate) {
  const { input } = unwrapCall(request);
  const tool = findTool(turn, callable, request);
  try {
    return tool && stepOf(tool, tool.prepare(parseGivenJson(input || "{}"), translate));
  } catch {
    return undefined;
  }
}

/** Runs one tool call of the model, and reports it to the client from start to end. */
export async function callTool(
  turn: Turn,
  { all, callable }: ToolSet,
  request: ToolRequest,
  translate: Translate,
  question?: SharedQuestion,
): Promise<ToolResult> {
  const { session, signal } = turn;
  const { id, name, input: json } = unwrapCall(request);
  const tool = findTool(turn, callable, request);
  const input = parseGivenJson(json || "{}");
  let hasStarted = false;
  try {
    if (!tool) {
      const isKnown = !callable.some((each) => each.name === name) && all.some((each) => each.name === name);
      const names = callable.flatMap((each) => (each.connector === undefined ? [each.name] : [])).join(", ");
      const hint =
        name.startsWith("mcp__") && callable.some((each) => each.name === FIND_TOOLS)
          ? `. Look with ${FIND_TOOLS} whether its connector still has it.`
          : "";
      throw new ToolFailure(
        "TOOL_UNKNOWN",
        isKnown ? `${name} can't be used now.` : `There is no tool ${name} now. There are: ${names}${hint}`,
      );
    }
    if (input === undefined) throw new ToolFailure("TOOL_INPUT_INVALID", INCOMPLETE);
    const prepared = tool.prepare(input, translate);
    const step = stepOf(tool, prepared);
    const isTakenUp = session.conversation.isTakenUp(id);
    turn.update(toolCall(id, { status: "in_progress", isTakenUp, ...step }));
    hasStarted = true;
    // The call may just have used up the budget of a sub-agent.
    signal.throwIfAborted();
    const permits = new Permits(turn, translate, { id, ...step }, question);
    if (tool.isStep && !tool.readsFirst) await permits.check();
    const result = await prepared.run({
      turn,
      signal,
      translate,
      permits,
      report: (progress) => turn.update(toolUpdate(id, progress)),
    });
    if (tool.isStep && !permits.isChecked) throw new Error(`${name} has asked nobody.`);
    const { shown = result.text, shownInput, output, awaitsUser, resources } = result;
    turn.update(
      toolUpdate(id, {
        status: "completed",
        text: truncate(shown),
        input: shownInput,
        output,
        resources,
        awaitsUser,
        attemptId: result.attemptId,
      }),
    );
    return result;
  } catch (thrown) {
    const failure = signal.aborted ? new ToolFailure("TOOL_CANCELLED", "") : toToolFailure(thrown);
    const report = failureReport(turn, failure);
    // Without its name and input: the client would take an invalid question for one that was asked.
    const title = tool?.name ?? translate("unknownTool");
    turn.update(hasStarted ? toolUpdate(id, report) : toolCall(id, { title, kind: tool?.kind, ...report }));
    signal.throwIfAborted();
    if (thrown instanceof RefusedTurn) throw thrown;
    // A tool's output may read like anything; the prefix tells the model that there is none.
    return { text: `Failed: ${failure.message}` };
  } finally {
    if (tool) await noteOthersTexts(turn, tool);
  }
}
