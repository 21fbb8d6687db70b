import { expect, test } from "vitest";
import { findSlashCommandInvocations } from "./slashCommands.ts";

const commands = ["review", "review-pr"].map((name) => ({ name, description: "", source: "skill" }) as const);

test.each([
  [
    "/Review-PR now /review",
    [
      [0, 10],
      [15, 7],
    ],
  ],
  ["x/review-pr /review-pr2", []],
])("%s", (text, found) => {
  expect(findSlashCommandInvocations(text, commands).map(({ start, length }) => [start, length])).toEqual(
    found,
  );
});
