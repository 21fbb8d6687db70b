import { expect, test } from "vitest";
import { asksToStop } from "./followups.ts";

test("“Stop!” is known in all languages, and nothing that says more", () => {
  const stops = ["Stop!", "stop it, please", "Please stop.", "停！", "先停一下", "やめてください", "그만해!"];
  expect(stops.filter((text) => !asksToStop(text, []))).toEqual([]);
  const others = [
    "Stop the newsletter",
    "When does the bus stop?",
    "取消明天的会议",
    "Stop after page 3",
    "",
  ];
  expect(others.filter((text) => asksToStop(text, []))).toEqual([]);
  expect(asksToStop("Stop", ["sign.png"])).toBe(false);
});
