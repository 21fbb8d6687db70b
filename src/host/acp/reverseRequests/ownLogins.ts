/*
 * Asks the user before an agent uses their own logins where a room reads along. Other readers, or
 * params that say it is already allowed, need no question and get an empty answer at once.
 * Otherwise one card is shown per turn, and its promise is shared by the turn's calls.
 */
import { approvalCard } from "@corvane/client-sdk/executions/approvalCard.ts";
import { OWN_LOGINS_ACTION } from "@corvane/client-sdk/executions/records.ts";
import { OWN_LOGINS_DENIED, OWN_LOGINS_METHOD } from "@corvane/client-sdk/toolCalls/ownLogins.ts";
import type { ToolFailureCode } from "@corvane/client-sdk/workbench/toolFailures.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import type { AcpTurn } from "../state.ts";
import { confirmIn } from "./confirmation.ts";
import { errorAnswer } from "./failures.ts";
import type { ReverseRequest, ToolCall } from "./request.ts";
import { readersOf } from "./usersOwn.ts";

const DENIED = "TOOL_PERMISSION_DENIED" satisfies ToolFailureCode;

/** One for all calls of a turn. */
const answers = new WeakMap<AcpTurn, Promise<boolean>>();

async function ask(call: ToolCall): Promise<boolean> {
  const locale = matchLocale(call.turn.promptLocale ? [call.turn.promptLocale] : []);
  const card = approvalCard({ action: OWN_LOGINS_ACTION, target: "" }, createTranslator(locale), locale);
  const confirm = confirmIn(call, OWN_LOGINS_ACTION, {}, () => true);
  // Anything but "allowed" is a no, also when there is no way to ask.
  return (await confirm?.(card)) === "allowed";
}

/** In a conversation of their own, the user alone reads what their connectors say. */
export const receiveOwnLoginsRequest: ReverseRequest = {
  method: OWN_LOGINS_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  refusals: { invalid: DENIED, foreign: DENIED, late: DENIED },
  async serve(call) {
    const { turn, params } = call;
    // The card of the call itself has named the readers.
    if (readersOf(call) !== "room" || params["isAllowed"] === true) return {};
    const answer = answers.get(turn) ?? ask(call);
    // Stored before it is awaited, so that a second call finds the open question instead of
    // showing another card. A no also stands for the rest of the turn.
    answers.set(turn, answer);
    if (!(await answer)) throw new Error(OWN_LOGINS_DENIED);
    return {};
  },
  failure: () => errorAnswer(DENIED, { details: OWN_LOGINS_DENIED }),
};
