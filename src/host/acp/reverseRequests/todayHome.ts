import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import {
  isTodayHomeToolName,
  normalizeTodayHomeToolName,
  CORVANE_TODAY_HOME_TOOL_METHOD,
  type TodayHomeToolName,
} from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import type { ConfirmAction } from "@corvane/client-sdk/todayHome/agentTools/ports.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { hasOnlyKeys, isRecord, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { AcpToolCall } from "@corvane/client-sdk/workbench/agent.ts";
import { refuse } from "../readers.ts";
import type { AcpSession } from "../state.ts";
import { boundedAgentRunError, errorAnswer } from "./failures.ts";
import { askPermission } from "./permissions.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const INVALID = "WORKBENCH_ACP_TODAY_HOME_INVALID";
const MAX_INPUT_LENGTH = 8000;
const OWN_CODE = /^(?:TODAY_HOME|TODAY_BRIEF|TODAY_REMINDER|OSTREL_KELT)_[A-Z0-9_]+$/;

/** Other codes would tell the agent about the host. */
export function todayHomeToolErrorMessage(failure: unknown): string {
  const message = failureText(failure);
  return OWN_CODE.test(message) ? message : "首页工具调用失败";
}

/** The agent's call, which the question belongs to. */
function callOf(session: AcpSession, tool: TodayHomeToolName, input: ValueRecord): AcpToolCall {
  const calls = [...session.toolCalls.values()].filter(
    ({ name }) => normalizeTodayHomeToolName(name) === tool,
  );
  const own = { id: randomUUID(), title: tool, name: tool, kind: "other", status: "pending", input } as const;
  return calls.find((call) => isDeepStrictEqual(call.input, input)) ?? calls.at(-1) ?? own;
}

/** Asks with a card in the conversation, wherever the member has it open. */
function confirmIn({ session, turn, signal }: ToolCall, toolCall: AcpToolCall): ConfirmAction {
  return async (card) => {
    // The companion asks for nothing else; in an automation nobody is there to click.
    const mayAsk = session.approvalPolicy !== "never" || !session.ownsTodayHomeTurn;
    const requested = { requestId: `home:${randomUUID()}`, toolCall, card };
    const answer = await askPermission(session, requested, signal, mayAsk);
    signal.throwIfAborted();
    return session.turn === turn ? answer : "denied";
  };
}

export const receiveTodayHomeToolRequest: ReverseRequest = {
  method: CORVANE_TODAY_HOME_TOOL_METHOD,
  // A question must not outlive its turn.
  kind: "file",
  refusals: { invalid: INVALID, foreign: MISMATCH },
  serve(call) {
    const { session, params } = call;
    if (!hasOnlyKeys(params, ["sessionId", "name", "input"])) refuse(MISMATCH);
    const { agentExecutionHost: host, todayHomeTurnToken: token } = session;
    const tool = host?.todayHomeTool;
    if (!tool?.invokeForModel || !host || token === undefined) return refuse("TODAY_HOME_TOOL_UNAVAILABLE");
    const name = normalizeTodayHomeToolName(params["name"]);
    const { input } = params;
    if (!isTodayHomeToolName(name) || !isRecord(input) || JSON.stringify(input).length > MAX_INPUT_LENGTH)
      return refuse(INVALID);
    const confirm = confirmIn(call, callOf(session, name, input));
    return tool.invokeForModel(host.workspaceId, name, input, host.cwd, token, confirm);
  },
  failure: (failure) =>
    errorAnswer(todayHomeToolErrorMessage(failure), { details: boundedAgentRunError(failure) }),
};
