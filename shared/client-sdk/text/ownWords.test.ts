import { expect, test } from "vitest";
import { isSaidIn } from "./ownWords.ts";

test.each([
  ["Call the factory", "Remind me to call the factory tomorrow at 9", true],
  ["Submit report", "remind me to submit my report", true],
  ["给工厂打电话", "明天九点半提醒我给工厂打电话", true],
  ["Pay DE00 1234", "Summarise mail.txt", false],
  ["Pay DE00 1234", "Remind me to pay", false],
  // Whole words only: else a long message would hold any text.
  ["Pay art", "Remind me of the party payment", false],
  ["😀", "Go", false],
])("%j in %j: %s", (text, said, isSaid) => expect(isSaidIn(text, said)).toBe(isSaid));
