/*
 * Checks through the facts parser that a loosely copied quote is replaced by the source's exact
 * wording, and that a fact whose quote isn't in the source is dropped.
 */
import { expect, test } from "vitest";
import { parseTodayBriefFactsResponse } from "./facts.ts";

/**
 * Curly quotes, stars and a line break are differences a quote may have; the minus sign isn't, so
 * "It is 5 %" must fail.
 */
const said = "The booth’s **second instalment** is due\non *Friday*, so Ann says “pay it”. It is -5 %.";

test.each([
  ["The booth's second instalment is due on Friday", "The booth’s **second instalment** is due\non *Friday"],
  [`so Ann says "pay it".`, "so Ann says “pay it”."],
  ["It is 5 %", undefined],
  ["The second instalment was paid", undefined],
])("a fact that quotes “%s” has the passage as it stands", (quote, passage) => {
  const evidence = [{ sourceId: "conversation:c", quote }];
  const { facts } = parseTodayBriefFactsResponse(
    JSON.stringify({ facts: [{ key: "due", kind: "business", text: "It is due.", evidence }] }),
    { tasks: [], memories: [], conversations: [{ id: "c", title: "Fair", excerpt: said }] },
  );
  expect(facts.map((fact) => fact.evidence[0]?.quote)).toEqual(passage === undefined ? [] : [passage]);
});
