import type { Locale } from "@corvane/localization";
import { escapePattern } from "@corvane/client-sdk/text/patterns.ts";
import { messageTable } from "@corvane/localization/messageTables.ts";
import type { Page } from "playwright-core";

const ARGUMENT = /\{[^{}]*(?:\{[^{}]*\}[^{}]*)*\}/g;
/** What is left of a message without its values has to be long enough to be known by. */
const MIN_LITERAL = { "zh-CN": 3, "en-US": 10, "ja-JP": 4, "ko-KR": 4 } as const;

/** Texts that become somebody's own: what they are called stays as it was written. */
const STORED =
  /^(?:valueFlowTemplate|workItems\.defaultLabels|desktop\.digitalCompanion\.default|meetingDocument|orchestration\.suite\.example|todayHome\.companion\.try|onboarding\.option|desktop\.workbench\.offline)/;
/** What the seeds and the texts of pages have in common. */
const SEEDED = new Set([
  "项目",
  "预算",
  "小队",
  "申请",
  "验收",
  "极光",
  "文档",
  "问题",
  "完成",
  "Region",
  "Change",
]);

interface KnownTexts {
  readonly whole: ReadonlySet<string>;
  readonly withValues: readonly RegExp[];
}

/** By language: to read the messages takes longer than to look at a page. */
const known: Partial<Record<Locale, KnownTexts>> = {};

function textsOf(locale: Locale): KnownTexts {
  return (known[locale] ??= (() => {
    const [whole, withValues] = [new Set<string>(), new Set<string>()];
    const messages = Object.entries(messageTable(locale)).filter(([key]) => !STORED.test(key));
    for (const text of messages.flatMap(([, message]) => message.split("\n"))) {
      const literals = text.split(ARGUMENT);
      if (literals.length === 1) whole.add(text.trim());
      else if (literals.join("").replaceAll(/[\s\p{P}]/gu, "").length >= MIN_LITERAL[locale])
        withValues.add(literals.map((literal) => escapePattern(literal)).join(".+"));
    }
    return { whole, withValues: [...withValues].map((source) => new RegExp(`^${source}$`)) };
  })());
}

const isTextOf = (locale: Locale, line: string) =>
  textsOf(locale).whole.has(line) || textsOf(locale).withValues.some((pattern) => pattern.test(line));

/** What the window still says in the language before, also in names that only a screen reader reads. */
export async function leftovers(page: Page, before: Locale, now: Locale): Promise<string[]> {
  const [shown = "", stored = "", ...names] = await page.evaluate<string[]>(`[
    document.title + "\\n" + document.body.innerText,
    // Documents and messages stay as they were written, and a toast says once what has happened.
    [...document.querySelectorAll("[translate=no], .cvn-markdown, .cvn-pdf-text, [data-sonner-toast]")]
      .map((each) => each.innerText).join("\\n"),
    ...["aria-label", "placeholder", "title", "alt"].flatMap((name) =>
      [...document.querySelectorAll(\`[\${name}]\`)].map((each) => each.getAttribute(name))),
  ]`);
  const linesOf = (text: string) => text.split(/[\n\t]/).map((line) => line.trim());
  const own = new Set([...SEEDED, ...linesOf(stored)]);
  const lines = new Set(
    [shown, ...names].flatMap(linesOf).filter((line) => line.length > 1 && !own.has(line)),
  );
  return [...lines].filter((line) => isTextOf(before, line) && !isTextOf(now, line));
}
