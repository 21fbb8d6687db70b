/*
 * Lets an agent use the home tools by handing its call to the tool service of the session's host.
 * The serve step checks the request's keys, then that the host has such a service and the turn a
 * token, and then the tool's name and input, before anything is invoked. The service gets a
 * confirm callback for asking the user. A failure is put into words by todayHomeToolErrorMessage.
 */
import {
  isTodayHomeToolName,
  normalizeTodayHomeToolName,
  CORVANE_TODAY_HOME_TOOL_METHOD,
} from "@corvane/client-sdk/todayHome/agentTools/names.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { hasOnlyKeys, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { refuse } from "../readers.ts";
import { confirmIn } from "./confirmation.ts";
import { boundedAgentRunError, errorAnswer } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const MISMATCH = "WORKBENCH_ACP_SESSION_MISMATCH";
const INVALID = "WORKBENCH_ACP_TODAY_HOME_INVALID";
const MAX_INPUT_LENGTH = 8000;
/**
 * Anchored at both ends, so TODAY_HOME_TOOL_UNAVAILABLE passes, but TODAY_HOME_X: failed doesn't,
 * as the colon and the space don't fit.
 */
const OWN_CODE = /^(?:TODAY_HOME|TODAY_BRIEF|TODAY_REMINDER|OSTREL_KELT)_[A-Z0-9_]+$/;

/** Other codes would tell the agent about the host. */
export function todayHomeToolErrorMessage(failure: unknown): string {
  const message = failureText(failure);
  return OWN_CODE.test(message) ? message : "首页工具调用失败";
}

export const receiveTodayHomeToolRequest: ReverseRequest = {
  method: CORVANE_TODAY_HOME_TOOL_METHOD,
  async usersOwn({ name }) {
    const { usersOwnOfHomeTool } = await import("@corvane/client-sdk/todayHome/agentTools/executor.ts");
    return usersOwnOfHomeTool(normalizeTodayHomeToolName(name));
  },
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
    // The length is that of the input as JSON, braces and quotes included: 8000 passes, 8001 is
    // refused.
    if (!isTodayHomeToolName(name) || !isRecord(input) || JSON.stringify(input).length > MAX_INPUT_LENGTH)
      return refuse(INVALID);
    // Names are normalized before they are compared, so another spelling of the same tool still
    // matches.
    const confirm = confirmIn(call, name, input, (each) => normalizeTodayHomeToolName(each) === name);
    return tool.invokeForModel(host.workspaceId, name, input, host.cwd, token, confirm);
  },
  failure: (failure) =>
    errorAnswer(todayHomeToolErrorMessage(failure), { details: boundedAgentRunError(failure) }),
};
