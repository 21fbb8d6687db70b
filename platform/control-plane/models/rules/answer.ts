import type { Locale } from "@corvane/localization/locales.ts";
import { modelProvidersExample } from "../providers.ts";
import type { Conversation } from "./conversation.ts";
import { asCode } from "./files.ts";
import { NotDone, tasks, type Steps } from "./tasks.ts";
import { exampleList, speak, type Say, type TextKey } from "./texts.ts";
import type { Toolbox, ToolCall, ToolKind } from "./toolbox.ts";
import { languageOf, understand } from "./understand.ts";

/** Where a real model is set up, and what is wrong there. */
export interface ModelSetup {
  readonly file: string;
  readonly fault?: string | undefined;
}

/** What the rules say and whether that is what was asked for, or the tool that they need first. */
export type RulesAnswer =
  | { readonly text: string; readonly outcome: "done" | "failed" | "unknown" }
  | { readonly call: ToolCall };

function connecting({ file, fault }: ModelSetup, say: Say): string {
  const how = say("connect", { file: asCode(file), example: asCode(modelProvidersExample, "json") });
  return fault === undefined ? how : `${how}\n\n${say("fault", { fault })}`;
}

/** A tool has failed; the text is what it said. */
class ToolFailure extends Error {}

const FAILED = /^(?:failed|error): ?/i;

/** What a command says may begin in any way; only that it wasn't run is a failure. */
function failureIn(result: string, kind: ToolKind): string | undefined {
  if (!FAILED.test(result)) return undefined;
  const reason = result.replace(FAILED, "");
  return kind !== "run" || REFUSED.test(reason) || NEVER_ASKED.test(reason) ? reason : undefined;
}

const NEVER_ASKED = /user's permission.* never asked/i;
const REFUSED = /^the user (?:didn't|doesn't|did not|does not) allow/i;

/** What tools say when they fail, and what the user hears of it. */
const failures: readonly (readonly [RegExp, TextKey])[] = [
  [NEVER_ASKED, "neverAsked"],
  [REFUSED, "refused"],
  [/^There is no (?<name>.+?)\.?$/i, "missing"],
  [/^(?<name>.+?):? (?:ENOENT|not found)/i, "missing"],
  [/^(?<name>.+?) is (?:no text file|a picture)/i, "notText"],
];

function explain(reason: string, say: Say): string {
  for (const [expression, key] of failures) {
    const found = expression.exec(reason);
    if (found) return say(key, found.groups);
  }
  return say("failed", { reason });
}

/** Leads a task through what the tools have given, up to the next tool or the end. */
function follow(steps: Steps, { results }: Conversation, toolbox: Toolbox, say: Say): RulesAnswer {
  try {
    let step = steps.next();
    for (const result of results) {
      if (step.done) break;
      const failure = failureIn(result, step.value.kind);
      step = failure === undefined ? steps.next(result) : steps.throw(new ToolFailure(failure));
    }
    if (step.done) return { text: step.value, outcome: "done" };
    const call = toolbox.find(step.value.kind, step.value.values);
    if (!call) throw new NotDone(say("noTool"));
    return { call };
  } catch (failure) {
    if (failure instanceof NotDone) return { text: failure.message, outcome: "failed" };
    if (failure instanceof ToolFailure) return { text: explain(failure.message, say), outcome: "failed" };
    throw failure;
  }
}

/** Answers the last message of a conversation by rules alone. */
export function answerByRules(
  conversation: Conversation,
  toolbox: Toolbox,
  setup: ModelSetup,
  usual: Locale,
): RulesAnswer {
  const { message, recentFile, locale: spoken = usual } = conversation;
  const understood = understand(message, spoken);
  if (!understood) {
    const locale = languageOf(message) ?? spoken;
    return { text: speak(locale)("unknown", { examples: exampleList(locale, 4) }), outcome: "unknown" };
  }
  const { intent, locale, values } = understood;
  const say = speak(locale);
  const answer = tasks[intent]({ values, say, locale, recentFile, connecting: connecting(setup, say) });
  return typeof answer === "string"
    ? { text: answer, outcome: "done" }
    : follow(answer, conversation, toolbox, say);
}
