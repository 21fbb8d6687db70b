/*
 * Puts a step of the agent's to the turn's checkStep and returns the verdict. The tool call is
 * parsed, worded in the prompt's language and passed on as a name and a text to hold against the
 * rules.
 */
import { CHECK_STEP_METHOD } from "@corvane/client-sdk/governance/stepChecks.ts";
import { textForRules } from "@corvane/client-sdk/toolCalls/stepFiles.ts";
import { stepText } from "@corvane/client-sdk/toolCalls/stepText.ts";
import { createTranslator, matchLocale } from "@corvane/localization";
import { refuse } from "../readers.ts";
import { parseToolCall } from "../updates/toolCalls.ts";
import { failsWith } from "./failures.ts";
import type { ReverseRequest } from "./request.ts";

const UNAVAILABLE = "WORKBENCH_STEP_CHECK_UNAVAILABLE";

/** An agent that nobody watches takes no step that administrators forbid. */
export const receiveStepCheckRequest: ReverseRequest = {
  method: CHECK_STEP_METHOD,
  usersOwn: { tells: "nothing", changes: false },
  refusals: { invalid: UNAVAILABLE, foreign: UNAVAILABLE, late: UNAVAILABLE },
  serve({ turn, params }) {
    const { checkStep } = turn.context;
    // Without a checker there is no verdict, and the request is refused instead of being answered
    // as if the step were allowed.
    if (!checkStep) return refuse(UNAVAILABLE);
    const call = parseToolCall(params["toolCall"], true);
    const locale = matchLocale(turn.promptLocale ? [turn.promptLocale] : []);
    const { target, files } = stepText(call, createTranslator(locale), locale);
    // A call without a name is still checked, under the name "unknown".
    return checkStep({ action: call.name ?? "unknown", target: textForRules(target, files) });
  },
  failure: failsWith(UNAVAILABLE),
};
