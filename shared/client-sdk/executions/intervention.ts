/*
 * Finds the question in what a stuck agent wrote, and the answers that it offers. A JSON object
 * with a `question` is preferred, bare or in a code fence; otherwise the prose is searched for a
 * list under a heading about options. The limits on length and number hold for both ways.
 */
import { isFilledText, isRecord, isString, parseJson } from "../validation/values.ts";
import type { ExecutionTexts } from "./failures.ts";

const MAX_SOURCE_LENGTH = 8000;
const MAX_PROMPT_LENGTH = 4000;
const MAX_SUGGESTIONS = 6;
const MAX_SUGGESTION_LENGTH = 200;

const RUNTIME_MARKS = /<!--\s*CORVANE_[A-Z_]+\s*-->|^[^\S\n]*CORVANE_RESULT:.*$/gm;
const OPTIONS_HEADING = /(?:选项|选择|方案|options?|choose|choices?|選択肢|선택).{0,40}[:：]\**$/i;
const SETTLED_HEADING = /已选择|已排除|不可用|already|ruled out|unavailable/i;
const OPTION_LINE = /^\s*(?:[-*•]\s+|(?:\d{1,2}|[A-Z])(?:[.)]\s+|[、）]\s*))(.+)$/;

export interface InterventionPrompt {
  readonly prompt: string;
  readonly suggestions: readonly string[];
}

/**
 * Duplicates go before the count is cut, so they take no place among the six. An option that is
 * too long is dropped, since a shortened one would be a different answer.
 */
const toSuggestions = (options: readonly string[]) =>
  [...new Set(options.map((option) => option.replaceAll("**", "").trim()))]
    .filter(({ length }) => length > 0 && length <= MAX_SUGGESTION_LENGTH)
    .slice(0, MAX_SUGGESTIONS);

export function structuredInterventionQuestion(text: string): InterventionPrompt | undefined {
  // The whole text is tried before its fenced blocks, and the first candidate with a filled
  // question wins.
  const fenced = Array.from(text.matchAll(/```(?:json)?([^]*?)```/gi), ([, content = ""]) => content);
  for (const candidate of [text, ...fenced]) {
    const value = parseJson(candidate.trim());
    if (!isRecord(value) || !isFilledText(value["question"])) continue;
    const options: unknown[] = Array.isArray(value["options"]) ? value["options"] : [];
    return {
      prompt: value["question"].trim().slice(0, MAX_PROMPT_LENGTH),
      suggestions: toSuggestions(
        options.map((each) => (isRecord(each) ? each["label"] : each)).filter(isString),
      ),
    };
  }
  return undefined;
}

/** What an agent that got stuck asks for, with the answers that it listed. */
export function interventionPrompt(execution: ExecutionTexts): InterventionPrompt | undefined {
  if (execution.state.toUpperCase() !== "AWAITING_INTERVENTION") return undefined;
  // The longest text is taken as the fullest; of equally long ones the first stays.
  const text = [execution.failureSafeMessage, execution.resultSummary, execution.progressSummary]
    .map((each = "") => each.trim())
    .reduce((longest, each) => (each.length > longest.length ? each : longest))
    .replace(RUNTIME_MARKS, "")
    .trim()
    .slice(0, MAX_SOURCE_LENGTH);
  if (text === "") return undefined;
  const structured = structuredInterventionQuestion(text);
  if (structured) return structured;

  const lines = text.split(/\r?\n/);
  // The last heading counts, as earlier lists may be about something else. A line that speaks of
  // settled or unavailable options is no heading.
  const heading = lines.findLastIndex(
    (line) => OPTIONS_HEADING.test(line.trim()) && !SETTLED_HEADING.test(line),
  );
  const after = heading < 0 ? [] : lines.slice(heading + 1);
  const end = after.findIndex((line) => line.trim() !== "" && !OPTION_LINE.test(line));
  const listed = end < 0 ? after : after.slice(0, end);
  const suggestions = toSuggestions(listed.map((line) => OPTION_LINE.exec(line)?.[1] ?? ""));
  // Cuts the heading and its list out of the prompt. For "Which region?", "Options:", "- EU", "-
  // US", "Thanks" the heading is 1 and two lines are listed, so three lines go and the first and
  // last remain.
  const kept = suggestions.length > 0 ? lines.toSpliced(heading, listed.length + 1) : lines;
  // If nothing but the list was there, the prompt falls back to the whole text.
  return { prompt: (kept.join("\n").trim() || text).slice(0, MAX_PROMPT_LENGTH), suggestions };
}
