/*
 * Ends a goal with an outcome and a summary, without asking for checks. The outcome is mapped to
 * the turn's disposition, and the summary becomes the closing words.
 */
import type { GoalDisposition } from "../sessions/turn.ts";
import { choice, text } from "./input.ts";
import { defineTool } from "./tool.ts";

const DISPOSITIONS: Readonly<Record<"reached" | "blocked" | "waiting", GoalDisposition>> = {
  reached: "complete",
  blocked: "blocked",
  waiting: "waiting",
};

/** Only for goals: they go on until the agent says that they are at an end. */
export const finishGoal = defineTool({
  name: "finish_goal",
  kind: "think",
  isReading: true,
  description: "Ends your work on the goal. Check first that all of it is done.",
  fields: {
    outcome: choice(
      ["reached", "blocked", "waiting"],
      "Reached; blocked when you can't go on; waiting when something outside must happen first.",
    ),
    summary: text("What is done and what is left, for the user and in their language."),
  },
  title: (_, words) => words("finish"),
  // Nothing is awaited or refused here, so the promise is already resolved. For "reached" it
  // carries the disposition "complete", together with the stop reason "end_turn".
  run: ({ outcome, summary }) =>
    Promise.resolve({
      text: "The goal is ended.",
      closing: summary,
      end: { stopReason: "end_turn", goalDisposition: DISPOSITIONS[outcome] },
    }),
});
