/*
 * Puts the agent's plan before the user: the steps it gives are cut to fixed limits and sent as an
 * update of the turn, and the model gets a short answer. Nothing is kept between calls.
 */
import { planUpdate, singleLine } from "../protocol/updates.ts";
import { choice, list, record, text } from "./input.ts";
import { defineTool } from "./tool.ts";

const MAX_STEPS = 100;
const MAX_STEP_LENGTH = 2_000;

const SHOWN = "The plan is shown.";
/** Models like to write their report beside the last update, and then answer that it stands above. */
const ALL_DONE = `${SHOWN} Your answer has yet to hold all that the user should read: what you wrote beside this call is no part of it.`;

export const updatePlan = defineTool({
  name: "update_plan",
  kind: "think",
  isStep: false,
  isReadOnly: true,
  description:
    "Shows the user your plan, and how far you are. Use it for work of several steps: give all steps each time, and keep one in progress.",
  fields: {
    steps: list(
      record({
        content: text("The step, in the user's language."),
        status: choice(["pending", "in_progress", "completed"]),
      }),
    ),
  },
  title: (_, translate) => translate("plan"),
  run({ steps }, { turn }) {
    const entries = steps.slice(0, MAX_STEPS).map(({ content, status }) => ({
      content: singleLine(content, MAX_STEP_LENGTH),
      priority: "medium" as const,
      status,
    }));
    turn.update(planUpdate(entries));
    // Looks at all given steps, also those cut off above: with 101 steps whose last is pending,
    // the answer is SHOWN though the 100 on show are completed. An empty list counts as done.
    const isDone = steps.every(({ status }) => status === "completed");
    return Promise.resolve({ text: isDone ? ALL_DONE : SHOWN, shown: "" });
  },
});
