/*
 * Runs the composition against scripted model answers and checks which cards come out, which
 * stages are asked and which failures are met. A helper repeats the call on one execution until
 * the edition is complete or its round is over, collecting the deferrals on the way. On top of it
 * the tests cover the normal growth of an edition, a restart after an answer that never came, and
 * wrong answers for a single card.
 */
import type { TodayBriefPlaygroundDocument } from "@corvane/client-sdk/todayHome/brief/document.ts";
import { TodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { expect, test } from "vitest";
import { scriptBrief, type ScriptStage } from "../testing/briefScript.ts";
import { scriptedModel, testExecution, testRequest } from "../testing/composition.ts";
import { composeTodayBriefPlayground } from "./composeEdition.ts";

type Script = ReturnType<typeof scriptBrief>;

const titlesOf = ({ playground }: TodayBriefPlaygroundDocument) =>
  playground.content.map(({ title }) => title);

/** Composes as the page does: call after call, while cards are put off. */
async function composeEdition(script: Script, execution = testExecution(), request: object = testRequest) {
  const failures: unknown[] = [];
  // The limit turns a composition that keeps putting cards off into a failed test instead of an
  // endless loop.
  for (let call = 0; call < 20; call += 1) {
    try {
      const document = await composeTodayBriefPlayground({
        request,
        model: scriptedModel(script.answer),
        execution: execution.open(),
      });
      const isComplete = document.analysis.cards.length >= execution.state.limits.minimumCards;
      // An edition can end with fewer cards than the minimum: a round that was closed in the
      // current attempt has nothing more to try, so calling again would not help.
      const round = execution.state.checkpoints["card-round"]?.value as { attempt: number } | undefined;
      if (isComplete || round?.attempt === execution.state.attempts) return { document, failures };
    } catch (failure) {
      failures.push(failure);
      // Only the deferral reason allows another call; any other failure fails the test at once.
      if (!(failure instanceof TodayBriefFailure) || failure.details["reason"] !== "CARD_DEFERRED")
        throw failure;
    }
  }
  throw new Error("The edition was never finished.");
}

test("an edition grows by a card with each call, and what is finished is paid for once", async () => {
  const script = scriptBrief();
  const { document } = await composeEdition(script);
  expect(titlesOf(document)).toEqual([
    "Approve the offer for Norden until Friday",
    "The beta of Atlas is delayed to 12 May.",
  ]);
  expect(document.analysis.cards[0]).toMatchObject({ sourceIds: ["external-todo:1"], factKeys: ["offer"] });
  const card = ["summary", "editorial", "review", "layout", "layout-review"];
  // Five stages for each of two cards make ten calls. A finished card that was written or laid out
  // again would add more.
  expect(script.stages()).toEqual([...card, ...card]);
});

test.each<ScriptStage>(["summary", "editorial", "review", "layout", "layout-review"])(
  "killed while the %s is asked, the next start pays for no finished stage again",
  async (stage) => {
    const execution = testExecution(1);
    // The answer never comes: the process is gone.
    const killed = scriptBrief({ [stage]: () => new Promise<never>(() => {}) });
    const reached = Promise.withResolvers<void>();
    // Not awaited, because this promise can't settle while the scripted answer is pending.
    void composeTodayBriefPlayground({
      request: testRequest,
      model: scriptedModel((messages) => {
        // The script has to be asked first, since that is what adds the stage to its list; then
        // the last entry tells whether the stage under test is reached.
        const said = killed.answer(messages);
        if (killed.stages().at(-1) === stage) reached.resolve();
        return said;
      }),
      execution: execution.open(),
    });
    await reached.promise;
    // A fresh script lists only what the second start asks for, while the execution carries the
    // checkpoints over.
    const next = scriptBrief();
    const { document } = await composeEdition(next, execution);
    expect(titlesOf(document)).toHaveLength(1);
    // The last stage was asked but never answered, so it may be asked again. Killed at "review",
    // the finished ones are "summary" and "editorial", and neither may appear in the second list.
    const finished = killed.stages().slice(0, -1);
    // A layout is finished when it has been checked.
    const paid = stage === "layout-review" ? finished.filter((each) => each !== "layout") : finished;
    expect(next.stages().filter((each) => paid.includes(each))).toEqual([]);
  },
);

// Each row has a name, the answers that differ from the usual script, and the failure code
// expected for the first card. No code means that the correction succeeds and the card is kept.
test.each<[string, Parameters<typeof scriptBrief>[0], string | undefined]>([
  [
    "an answer that is no JSON",
    { summary: ({ isRepair }, usual) => (isRepair ? usual() : "Here you are: {") },
    undefined,
  ],
  [
    "cut off",
    {
      // The JSON itself is complete; only the finish reason marks the answer as cut off.
      layout: ({ isRepair }, usual) =>
        isRepair ? usual() : { content: JSON.stringify(usual()), finishReason: "length" },
    },
    undefined,
  ],
  [
    "an unknown fact once",
    {
      summary: ({ isRepair }, usual) =>
        isRepair ? usual() : { cards: [{ id: "a", title: "A", points: [], factKeys: ["made-up"] }] },
    },
    undefined,
  ],
  [
    "an unknown fact twice",
    { summary: () => ({ cards: [{ id: "a", title: "A", points: [], factKeys: ["made-up"] }] }) },
    "SEMANTIC_MISMATCH",
  ],
  [
    "what the evidence doesn't say",
    {
      // Raises an issue for each card in each review, also after a correction, so the card can't
      // pass.
      review: ({ material }) => ({
        cards: (material["cards"] as { id: string; title: string }[]).map(({ id, title }) => ({
          id,
          issues: [
            {
              quote: title,
              factKey: "offer",
              evidenceQuote: "Norden",
              kind: "unsupported",
              explanation: "It says something else.",
            },
          ],
        })),
      }),
    },
    "SEMANTIC_MISMATCH",
  ],
  [
    "a filtered answer",
    { summary: () => ({ content: "", finishReason: "content_filter" }) },
    "CONTENT_FILTERED",
  ],
  ["no topic", { summary: () => ({ cards: [] }) }, "NO_NEW_TOPIC"],
  [
    "a busy provider",
    { editorial: () => "?", review: () => ({ content: "", failure: { status: 503, code: "busy" } }) },
    "UPSTREAM_5XX",
  ],
])("%s costs at most its own card", async (_name, answers, code) => {
  const usual = scriptBrief();
  const wrong = scriptBrief(answers);
  // Only the first card's material gets the wrong answers.
  const script = {
    ...usual,
    // Material that mentions Norden goes to the wrong script and the rest to the usual one, so a
    // failure of the second card would show that the trouble had spread.
    answer: (messages: Parameters<Script["answer"]>[0]) =>
      (messages.some(({ content }) => content.includes("Norden")) ? wrong : usual).answer(messages),
  };
  const execution = testExecution();
  const { document, failures } = await composeEdition(script, execution);
  // One entry at most: the failed card is met once and not tried again within the same round.
  expect(failures.map((failure) => (failure as TodayBriefFailure).code)).toEqual(code ? [code] : []);
  const titles = titlesOf(document);
  expect(titles).toContain("The beta of Atlas is delayed to 12 May.");
  // The first card is in the edition exactly when no failure was expected.
  expect(titles.some((title) => title.includes("Norden"))).toBe(code === undefined);
  const repairs = execution.commands.filter((command) => command.startsWith("repair"));
  // One correction for each card.
  expect(repairs.length).toBeLessThanOrEqual(2);
});
