import type { UsersOwn } from "@corvane/client-sdk/toolCalls/usersOwn.ts";
import type { ToolFailureCode } from "@corvane/client-sdk/workbench/toolFailures.ts";
import type { ConversationReaders } from "../../../main/agentRuntime/executionHost.ts";
import type { ToolCall } from "./request.ts";
import { errorAnswer } from "./failures.ts";

type Place = Pick<ToolCall, "session" | "turn">;

/** A conversation that goes on in a messaging service may have been opened before it did. */
export function readersOf({ session, turn }: Place): ConversationReaders {
  const readers = session.agentExecutionHost?.readers ?? "user";
  return readers === "user" && turn.context.assistantConversation ? "phone" : readers;
}

/** Somebody who is never asked may still watch; an automation has nobody. */
export const isUnattended = ({ turn }: Pick<Place, "turn">): boolean =>
  turn.context.automationRunId !== undefined;

const ADVICE = {
  TOOL_OTHERS_READ:
    "Others read this conversation, so nothing that is the user's own is told or looked up here. Say so plainly, and that they can ask in a conversation of their own.",
  TOOL_ONLY_IN_APP:
    "This is told in the application only, not on phones or in messaging services. Say so plainly.",
  TOOL_UNATTENDED:
    "Nothing was done: nobody watches an automation, so it changes nothing that is the user's own, even if its instructions want it. Say so plainly in your answer, and go on with the rest.",
} satisfies Partial<Record<ToolFailureCode, string>>;

function refusalCode({ tells, changes }: UsersOwn, place: Place): keyof typeof ADVICE | undefined {
  const readers = readersOf(place);
  if (readers === "room" && tells !== "nothing") return "TOOL_OTHERS_READ";
  if (readers !== "user" && tells === "private") return "TOOL_ONLY_IN_APP";
  return changes && isUnattended(place) ? "TOOL_UNATTENDED" : undefined;
}

/** The error response if the tool would tell others of the user's own, or change it while nobody watches. */
export function refuseUsersOwn(own: UsersOwn, place: Place): object | undefined {
  const code = refusalCode(own, place);
  return code && errorAnswer(code, { details: ADVICE[code] });
}
