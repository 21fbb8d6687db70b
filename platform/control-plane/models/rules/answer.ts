import { languageOf, type ParsedIntent } from "@corvane/client-sdk/spokenRequests/phraseReader.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { Conversation } from "./conversation.ts";
import { setUpOfficePlatform } from "./tasks/home.ts";
import type { Intent } from "./phrases/phrases.ts";
import { NotDone, ToolFailure, type Steps } from "./tasks/task.ts";
import { tasks } from "./tasks/tasks.ts";
import { exampleList, createTranslator, type Translate, type TextKey } from "./texts.ts";
import type { Toolbox, ToolCall, ToolKind } from "./toolbox.ts";
import { understand } from "./understand.ts";

/** The reply and whether it fulfils the request, or the tool call that is needed first. */
export type RulesAnswer =
  | { readonly text: string; readonly outcome: "done" | "failed" | "unknown" }
  | { readonly call: ToolCall };

const FAILED = /^(?:failed|error): ?/i;

/** A command's output may start with anything; only a command that was not run is a failure. */
function failureIn(result: string, kind: ToolKind): string | undefined {
  if (!FAILED.test(result)) return undefined;
  const reason = result.replace(FAILED, "");
  return kind !== "run" || REFUSED.test(reason) || NEVER_ASKED.test(reason) ? reason : undefined;
}

const NEVER_ASKED = /user's permission.* never asked/i;
const REFUSED = /^the user (?:didn't|doesn't|did not|does not) allow/i;

/** Tool errors, and the messages that the user sees for them. */
const failures: readonly (readonly [RegExp, TextKey])[] = [
  [NEVER_ASKED, "neverAsked"],
  [REFUSED, "refused"],
  [/DIGITAL_COMPANION_MEMORY_INVALID/, "notMemorable"],
  [/TODAY_REMINDER_TIME_PAST/, "timeIsOver"],
  [/can't be used now\.$/, "noTool"],
  [/^There is no (?<name>.+?)\.?$/i, "missing"],
  [/^(?<name>.+?):? (?:ENOENT|not found)/i, "missing"],
  [/^(?<name>.+?) is (?:no text file|a picture)/i, "notText"],
];

function explain(reason: string, translate: Translate): string {
  for (const [expression, key] of failures) {
    const found = expression.exec(reason);
    if (found) return translate(key, found.groups);
  }
  return translate("failed", { reason });
}

/** The message that the user sees when a task ends early; other errors are rethrown. */
function reasonOf(failure: unknown, translate: Translate): string {
  if (failure instanceof NotDone) return failure.message;
  if (failure instanceof ToolFailure) return explain(failure.message, translate);
  throw failure;
}

/** Runs the intents in order. Results from before a failure are reported too. */
function* serialized(intents: readonly ParsedIntent<Intent>[], recent: string | undefined): Steps {
  const replies: string[] = [];
  let recentFile = recent;
  for (const { intent, locale, values, loose } of intents) {
    const translate = createTranslator(locale);
    try {
      const answer = tasks[intent]({ values, loose, translate, locale, recentFile });
      replies.push(typeof answer === "string" ? answer : yield* answer);
    } catch (failure) {
      throw new NotDone([...replies, reasonOf(failure, translate)].join("\n\n"));
    }
    recentFile = values["file"] ?? recentFile;
  }
  return replies.join("\n\n");
}

/** Replays the tool results into the tasks, up to the next tool call or the end. */
function follow(
  steps: Steps,
  results: readonly string[],
  toolbox: Toolbox,
  translate: Translate,
): RulesAnswer {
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
    throw steps.throw(new NotDone(translate("noTool")));
  } catch (failure) {
    return { text: reasonOf(failure, translate), outcome: "failed" };
  }
}

/** Answers the last message of a conversation by rules alone. */
export function answerByRules(
  { message, messageBefore, results, recentFile, setupApplication, locale: spoken }: Conversation,
  toolbox: Toolbox,
  usual: Locale,
): RulesAnswer {
  const intents = understand(message, spoken ?? usual, messageBefore);
  const locale = intents[0]?.locale ?? languageOf(message) ?? spoken ?? usual;
  const translate = createTranslator(locale);
  if (setupApplication !== undefined)
    return follow(setUpOfficePlatform(setupApplication, translate), results, toolbox, translate);
  return intents.length
    ? follow(serialized(intents, recentFile), results, toolbox, translate)
    : { text: translate("unknown", { examples: exampleList(locale, 4) }), outcome: "unknown" };
}
