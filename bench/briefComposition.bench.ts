/**
 * An edition of five cards from 30 long sources, composed through the control plane against a provider that answers in
 * one second: how much of the time between its first and last model call is our own work.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { TodayBriefPlaygroundDocument } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { scriptBrief } from "../src/main/todayHome/brief/testing/briefScript.ts";
import { report } from "./report.ts";
import { startBriefWorkspace } from "./support/briefWorkspace.ts";

const SOURCES = 30;
const ANSWER_MS = 1000;
const MAX_OWN_SHARE = 5;

const brief = await startBriefWorkspace();
const { client, service, provider, state, workspaceId, actorId, accessToken } = brief;

const script = scriptBrief();
let calls = 0;
let answering = 0;
let first = 0;
let last = 0;
// Stands in for the model and keeps the times. The first call sets first, and each call that ends
// moves last, so the span between them leaves out the work before the first call and after the
// last answer.
provider.answer = async (messages) => {
  const startedAt = performance.now();
  first ||= startedAt;
  const answer = await script.answer(messages);
  await delay(ANSWER_MS);
  last = performance.now();
  calls += 1;
  // Includes the time the script takes to make up its answer, which therefore is not charged to
  // the composition. The sum can be subtracted from the total only as long as the calls do not
  // overlap.
  answering += last - startedAt;
  return answer;
};

const { locale } = state;
const localDate = "2026-05-04";
const opened = await client.openTodayBriefExecutionV1(
  workspaceId,
  { kind: "morning", localDate, locale, desktopId: "bench" },
  accessToken,
);
if (opened.outcome !== "opened") throw new Error(opened.outcome);

const numbers = Array.from({ length: SOURCES }, (_value, index) => index);
/**
 * The same sentence opens a conversation's excerpt and serves as the fact's text and quote, so
 * every quote is found word for word in the source it names.
 */
const statement = (index: number) =>
  `Project ${index} has finished its review and goes to the customer on Friday.`;
/**
 * All material comes with the request, facts included. The repeated sentence makes each of the 30
 * excerpts long.
 */
const request = {
  locale,
  kind: "morning",
  localDate,
  generatedAt: new Date().toISOString(),
  execution: opened.ref,
  input: {
    tasks: [],
    memories: [],
    conversations: numbers.map((index) => ({
      id: `${index}`,
      title: `Project ${index}`,
      excerpt: `${statement(index)}\n${"项目的讨论记录，以及 all that was said about the plan. ".repeat(200)}`,
    })),
  },
  facts: {
    facts: numbers.map((index) => ({
      key: `project-${index}`,
      kind: "business",
      text: statement(index),
      evidence: [{ sourceId: `conversation:${index}`, quote: statement(index) }],
    })),
  },
};

// The same request is sent again until the edition has the fewest cards its limits allow. Each
// pass has to add at least one card; otherwise the error ends what would be an endless loop.
for (let cards = 0; cards < opened.state.limits.minimumCards;) {
  const document = (await service.composeHarness(
    workspaceId,
    request,
    actorId,
  )) as TodayBriefPlaygroundDocument;
  const { length } = document.analysis.cards;
  if (length <= cards) throw new Error(`${length} cards`);
  cards = length;
}
const total = last - first;
console.log(`${calls} model calls in ${(total / 1000).toFixed(1)} s`);
report("our own share of a brief's composition", (100 * (total - answering)) / total, "%", MAX_OWN_SHARE);

await brief.close();
