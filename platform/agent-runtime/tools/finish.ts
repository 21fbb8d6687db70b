/*
 * Ends a goal with one of three outcomes and the checks behind it. A run refuses a claim that its
 * own checks contradict, records the checks as evidence, and returns the summary as closing words
 * with the disposition that ends the turn.
 */
import * as z from "zod/mini";
import { recordGoalEvidence } from "../sessions/goal.ts";
import type { GoalDisposition } from "../sessions/turn.ts";
import { choice, list, optional, record, text } from "./input.ts";
import { defineTool, ToolFailure } from "./tool.ts";

/**
 * The Record type makes the compiler demand an entry for each outcome. Only "reached" changes its
 * word, to "complete".
 */
const DISPOSITIONS: Readonly<Record<"reached" | "blocked" | "waiting", GoalDisposition>> = {
  reached: "complete",
  blocked: "blocked",
  waiting: "waiting",
};
const MAX_CHECKS = 20;

const check = record({
  criterion: text("One thing that the goal demands, in the user's language."),
  status: choice(["passed", "failed", "blocked"]),
  evidence: text("What you observed that shows it."),
});

/** A goal continues until the agent calls this. */
export const finish = defineTool({
  name: "finish",
  kind: "think",
  isStep: false,
  isReadOnly: true,
  description: "Ends your work on the goal. Verify first that all of it is done, and report your checks.",
  fields: {
    outcome: choice(
      ["reached", "blocked", "waiting"],
      "Reached; blocked when you can't go on; waiting when something outside must happen first.",
    ),
    summary: text("Your answer, whole and in the user's language: what came out, and what is left."),
    checks: optional(list(check, "How you verified the goal.", z.maxLength(MAX_CHECKS))),
  },
  title: (_, translate) => translate("finish"),
  async run({ outcome, summary, checks = [] }, { turn }) {
    // A "blocked" check counts against "reached" as a failed one does; without checks, nothing
    // stands against it. This precedes the recording, so a refused call leaves no evidence.
    if (outcome === "reached" && checks.some(({ status }) => status !== "passed")) {
      throw new ToolFailure(
        "TOOL_INPUT_INVALID",
        "The goal is not reached while a check does not pass. Go on, or finish as blocked.",
      );
    }
    // Also for "blocked" and "waiting", where checks that didn't pass are allowed.
    recordGoalEvidence(turn, checks);
    return {
      text: "The goal is ended.",
      shown: "",
      closing: summary,
      end: { stopReason: "end_turn", goalDisposition: DISPOSITIONS[outcome] },
    };
  },
});
