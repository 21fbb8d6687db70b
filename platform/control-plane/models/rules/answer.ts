import type { Locale } from "@corvane/localization/locales.ts";
import type { Conversation } from "./conversation.ts";
import { NotDone, ToolFailure, type Steps } from "./tasks/task.ts";
import { tasks } from "./tasks/tasks.ts";
import { exampleList, speak, type Say, type TextKey } from "./texts.ts";
import type { Toolbox, ToolCall, ToolKind } from "./toolbox.ts";
import { languageOf, understand, type Wish } from "./understand.ts";

/** What the rules say and whether that is what was asked for, or the tool that they need first. */
export type RulesAnswer =
  | { readonly text: string; readonly outcome: "done" | "failed" | "unknown" }
  | { readonly call: ToolCall };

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

/** What the user hears when a task ends early; what isn't theirs to hear goes on. */
function reasonOf(failure: unknown, say: Say): string {
  if (failure instanceof NotDone) return failure.message;
  if (failure instanceof ToolFailure) return explain(failure.message, say);
  throw failure;
}

/** Does one thing after the other. What was done before a failure is told too. */
function* serialized(wishes: readonly Wish[], recent: string | undefined): Steps {
  const said: string[] = [];
  let recentFile = recent;
  for (const { intent, locale, values, loose } of wishes) {
    const say = speak(locale);
    try {
      const answer = tasks[intent]({ values, loose, say, locale, recentFile });
      said.push(typeof answer === "string" ? answer : yield* answer);
    } catch (failure) {
      throw new NotDone([...said, reasonOf(failure, say)].join("\n\n"));
    }
    recentFile = values["file"] ?? recentFile;
  }
  return said.join("\n\n");
}

/** Leads the tasks through what the tools have given, up to the next tool or the end. */
function follow(steps: Steps, results: readonly string[], toolbox: Toolbox, say: Say): RulesAnswer {
  try {
    let step = steps.next();
    for (const result of results) {
      if (step.done) break;
      const failure = failureIn(result, step.value.kind);
      step = failure === undefined ? steps.next(result) : steps.throw(new ToolFailure(failure));
    }
    if (step.done) return { text: step.value, outcome: "done" };
    const call = toolbox.find(step.value.kind, step.value.values);
    if (call) return { call };
    throw steps.throw(new NotDone(say("noTool")));
  } catch (failure) {
    return { text: reasonOf(failure, say), outcome: "failed" };
  }
}

/** Answers the last message of a conversation by rules alone. */
export function answerByRules(
  { message, results, recentFile, locale: spoken }: Conversation,
  toolbox: Toolbox,
  usual: Locale,
): RulesAnswer {
  const wishes = understand(message, spoken ?? usual);
  const locale = wishes[0]?.locale ?? languageOf(message) ?? spoken ?? usual;
  const say = speak(locale);
  return wishes.length
    ? follow(serialized(wishes, recentFile), results, toolbox, say)
    : { text: say("unknown", { examples: exampleList(locale, 4) }), outcome: "unknown" };
}
