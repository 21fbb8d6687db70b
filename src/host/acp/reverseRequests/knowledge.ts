/*
 * Puts a question to the host's knowledge tool for the session's owner and, if one is named, for a
 * delegate of the turn. Keys, name, locale and host are checked first, then the worker, then the
 * input. Who reads the conversation decides which of the tool's two methods is asked.
 */
import { KNOWLEDGE_TOOL_METHOD, KNOWLEDGE_TOOL_NAMES } from "@corvane/client-sdk/knowledge/tools.ts";
import { hasOnlyKeys, isOneOf, isRecord } from "@corvane/client-sdk/validation/values.ts";
import { delegateWorkerId } from "@corvane/client-sdk/workbench/delegates.ts";
import { supportedLocales } from "@corvane/localization/locales.ts";
import { readProtocolIdentifier, refuse } from "../readers.ts";
import { errorAnswer } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";
import { readersOf } from "./usersOwn.ts";

const FAILED = "KNOWLEDGE_QUERY_FAILED";

/** The delegate of the turn in whose name the agent asks. */
function readWorker({ turn, params: { workerId } }: ToolCall): string | undefined {
  if (workerId === undefined) return undefined;
  const id = readProtocolIdentifier(workerId, 36, "invalidInput");
  // Only delegates of the current prompt count, so an id that was good in an earlier turn can be
  // refused in this one.
  return turn.promptDelegates.some((delegate) => delegateWorkerId(delegate) === id)
    ? id
    : refuse("accessDenied");
}

/** A question to the workspace's knowledge centre. Why one failed is not the agent's to know. */
export const receiveKnowledgeToolRequest: ReverseRequest = {
  method: KNOWLEDGE_TOOL_METHOD,
  // Where others read, it finds only what is published for everybody.
  usersOwn: { tells: "nothing", changes: false },
  refusals: { invalid: FAILED, foreign: FAILED, late: FAILED },
  serve(call) {
    const { session, params, signal } = call;
    const { owner, knowledgeTool: tool, workspaceId } = session.agentExecutionHost ?? {};
    const { name, input, locale } = params;
    const isAllowed =
      hasOnlyKeys(params, ["sessionId", "name", "input", "locale", "workerId"]) &&
      isOneOf(name, KNOWLEDGE_TOOL_NAMES) &&
      (locale === undefined || isOneOf(locale, supportedLocales));
    if (!isAllowed || !owner || !tool || workspaceId === undefined) return refuse("accessDenied");
    const workerId = readWorker(call);
    if (!isRecord(input)) return refuse("invalidInput");
    // Only the exact answer "user" leads to the full search. Any other kind of reader gets the
    // open one, which is the narrower choice.
    const ask = readersOf(call) === "user" ? "invoke" : "invokeOpenly";
    return tool[ask](workspaceId, owner.actorId, name, input, locale, workerId, signal);
  },
  // Ignores the failure, so the codes refused above look the same to the agent as an error of the
  // tool.
  failure: () => errorAnswer(FAILED),
};
