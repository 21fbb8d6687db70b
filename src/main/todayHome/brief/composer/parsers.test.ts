/*
 * Tests the pure parts of the composer: reading completions, checking reviews, recognizing
 * receipts, merging cards and facts, and laying cards out. No model is asked; answers are built by
 * hand or returned by a stub. The review and layout tests draw on the facts of the shared
 * testRequest, so its keys "offer" and "atlas" and the wording of its evidence must fit the quotes
 * used here.
 */
import type { TodayBriefContentCard } from "@corvane/client-sdk/todayHome/brief/content.ts";
import { createTodayBriefPlaygroundDocument } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { joinBriefCards } from "@corvane/client-sdk/todayHome/brief/layout/joinCards.ts";
import { readableBriefSpec } from "@corvane/client-sdk/todayHome/brief/layout/readable.ts";
import { classifyTodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { expect, test } from "vitest";
import { testRequest } from "../testing/composition.ts";
import { briefFactGroups, mergeVerifiedCards } from "./cards.ts";
import { composeTodayBriefCatalogLayout } from "./catalogLayout.ts";
import { parseDemoCompletionValue } from "./completion.ts";
import { isTodayBriefExecutionReceipt } from "./receipts.ts";
import { parseTodayBriefContentReview } from "./reviews.ts";

/**
 * A chat completion with one choice. What rest holds goes into the message beside the content,
 * such as a refusal or calls of tools.
 */
const completion = (content: string, rest: object = {}, finish_reason: string | null = "stop") => ({
  choices: [{ finish_reason, message: { content, ...rest } }],
});

// The content is mostly a valid "{}", so that it is the end, the refusal or the tool call that
// gets the answer refused. Calls in the message give SCHEMA, while a finish_reason outside the
// known ones gives ENUM.
test.each<[string, object, string]>([
  ["cut off", completion("{}", {}, "length"), "TRUNCATED"],
  ["filtered", completion("{}", {}, "content_filter"), "CONTENT_FILTERED"],
  ["a refusal", completion("{}", { refusal: "No." }), "CONTENT_FILTERED"],
  ["a call of a tool", completion("{}", { tool_calls: [{}] }), "SCHEMA"],
  ["an unknown end", completion("{}", {}, "tool_calls"), "ENUM"],
  ["nothing", { choices: [] }, "SCHEMA"],
  ["more than its block", completion("```json\n{}\n``` there"), "JSON_PARSE"],
])("a completion with %s is no answer", (_name, value, code) => {
  // Caught by hand because the test looks at the code that the classifier derives, not at the
  // error itself.
  let failure;
  try {
    parseDemoCompletionValue(value);
  } catch (error) {
    failure = error;
  }
  expect(classifyTodayBriefFailure(failure).code).toBe(code);
});

// The tag in capitals, the CRLF line ends and the empty refusal must all be tolerated.
test("a fenced answer is read like a plain one", () => {
  expect(parseDemoCompletionValue(completion('```JSON\r\n{"a":1}\r\n```', { refusal: "" }))).toEqual({
    a: 1,
  });
});

const card = (id: string, title: string, ...factKeys: string[]) => ({ id, title, points: [], factKeys });

// The base issue is well grounded: "has signed" stands in the title, and "offer" is one of the
// card's facts. Each case then overrides a single field.
test("a reviewer must quote the card and its evidence word for word", () => {
  const cards = [card("a", "Norden has signed the offer", "offer")];
  const review = (issue: object) => ({
    cards: [
      {
        id: "a",
        issues: [
          {
            quote: "has signed",
            factKey: "offer",
            evidenceQuote: "Approve the offer",
            kind: "contradiction",
            explanation: "It is still open.",
            ...issue,
          },
        ],
      },
    ],
  });
  const parse = (issue: object) => parseTodayBriefContentReview(review(issue), cards, testRequest as never);
  // An empty valid list means that the issue was accepted and took the card out. Emphasis marks in
  // the evidence quote don't count against it.
  expect(parse({}).valid).toEqual([]);
  expect(parse({ evidenceQuote: "Approve **the offer**" }).valid).toEqual([]);
  // "signed it" isn't in the title, "atlas" isn't a fact of this card, and "approved" isn't found
  // in the evidence.
  for (const issue of [{ quote: "signed it" }, { factKey: "atlas" }, { evidenceQuote: "approved" }])
    expect(() => parse(issue)).toThrow(expect.objectContaining({ stage: "semantic-review-evidence" }));
});

// In the third text the second clause keeps 15 characters once the words about runs are gone, more
// than the 12 allowed for a name, so it is a result. The fourth names no automation at all.
// "Without errors" must not count as a failure.
test.each([
  ["天气自动化连续两天运行成功。", true],
  ["The weather automation ran successfully twice.", true],
  ["报表自动化运行成功，生成了包含 32 家客户的名单和逐项说明。", false],
  ["客户验收任务已完成。", false],
  ["The scheduled job failed twice today.", false],
  ["日报自动化今天运行失败。", false],
  ["The scheduled job ran twice without errors.", true],
  ["The invoice automation found three unpaid invoices of Norden and Ferrum.", false],
])("%s", (text, isReceipt) => expect(isTodayBriefExecutionReceipt(text)).toBe(isReceipt));

test("cards and facts are merged by what they are about", () => {
  const merged = mergeVerifiedCards([
    card("weather", "Old", "a", "b"),
    card("weather", "Rain", "c"),
    card("new", "New", "b", "a"),
  ]);
  // "Old" is gone: "Rain" has its id, and "New" has its facts a and b in the other order. "New"
  // comes first although it was given last.
  expect(merged.map(({ id, title }) => [id, title])).toEqual([
    ["new", "New"],
    ["weather", "Rain"],
  ]);
  const fact = (key: string, ...sources: string[]) => ({
    key,
    kind: "news" as const,
    text: key,
    evidence: sources.map((sourceId) => ({ sourceId, quote: key })),
  });
  // a and b share no source, but c cites both s1 and s2 and so ties them into one group. d stands
  // alone with s3.
  const groups = briefFactGroups([fact("a", "s1"), fact("b", "s2"), fact("c", "s2", "s1"), fact("d", "s3")]);
  expect(groups.map((group) => group.map(({ key }) => key))).toEqual([["b", "a", "c"], ["d"]]);
});

const request = { ...testRequest, sourceSignature: "" } as never;
const documentOf = (one: TodayBriefContentCard) =>
  createTodayBriefPlaygroundDocument({ version: 1, content: [one], spec: readableBriefSpec([one]) }, request);

// Both documents are built the same way and so use the same element ids. The second one's get a
// prefix, without which its text would overwrite the first one's.
test("joined cards keep their own elements", () => {
  const one = { ...card("a", "A", "offer"), summary: "One" };
  const two = { ...card("b", "B", "atlas"), summary: "Two" };
  const { spec, content } = joinBriefCards([documentOf(one), documentOf(two)], request).playground;
  expect(content.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(spec.elements["brief-node-0"]?.props["text"]).toBe("One");
  expect(spec.elements["joined-brief-node-0"]?.props["text"]).toBe("Two");
});

test("a layout that leaves content out is refused twice, and then all of it is shown", async () => {
  const document = documentOf({ ...card("a", "A", "offer"), summary: "All of it" });
  // Binds the title alone, so the card's summary would never be shown.
  const bare = { root: "card", elements: { card: { type: "Card", props: { title: { $brief: "title" } } } } };
  const prompts: string[] = [];
  const reports: string[] = [];
  const { catalogLayout } = await composeTodayBriefCatalogLayout(
    document,
    testRequest.facts as never,
    async (prompt) => {
      prompts.push(prompt);
      return JSON.stringify({ version: 1, cards: [{ id: "a", spec: bare }] });
    },
    ({ result }) => reports.push(result),
  );
  // The second prompt differs by its "repair" key. The stub gives the same bad layout both times,
  // which forces the fallback.
  expect(prompts.map((prompt) => "repair" in JSON.parse(prompt))).toEqual([false, true]);
  expect(reports).toEqual(["invalid-layout", "invalid-layout", "content-preserving-fallback"]);
  expect(catalogLayout?.cards[0]?.spec.elements["summary"]?.props).toMatchObject({
    text: { $brief: "summary" },
  });
});
