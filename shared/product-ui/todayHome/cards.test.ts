/*
 * Checks the order of cards on the home page and the prompt for a card that has little to go on.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { orderTodayHomeCards, todayHomeCreativePreparePrompt } from "./cards.ts";

const card = (matterKey: string, priorityTopicIds: readonly string[] = []) => ({
  editionId: "e",
  matterKey,
  facet: "",
  priorityTopicIds,
});

test("hidden cards are left out, and those of the member's topics come first, by the order of the topics", () => {
  // The hidden card belongs to the first topic, so it would lead the list if it weren't left out.
  const cards = [card("a"), card("b"), card("c", ["2"]), card("d"), card("hidden", ["1"])];
  const preferences = {
    hidden: [{ editionId: "e", matterKey: "hidden", facet: "" }],
    priorityTopics: [
      { id: "1", originMatterKey: "d" },
      { id: "2", originMatterKey: "x" },
    ],
  };
  const shown = orderTodayHomeCards(cards, preferences).map(({ matterKey }) => matterKey);
  // d is where topic 1 began, c names topic 2, and a and b have no topic and keep their order.
  expect(shown).toEqual(["d", "c", "a", "b"]);
});

test("a card without a next step asks for a plan about its title", () => {
  const prompt = todayHomeCreativePreparePrompt({ title: "the budget" }, createTranslator("en-US"));
  expect(prompt).toBe("Plan how to do this: the budget. The goal is “the budget”; I need “the budget”.");
});
