import { planUpdate, singleLine } from "../protocol/updates.ts";
import { choice, list, record, text } from "./input.ts";
import { defineTool } from "./tool.ts";

const MAX_STEPS = 100;
const MAX_STEP_LENGTH = 2_000;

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
        status: choice(["pending", "in_progress", "completed"], "How far it is."),
      }),
      "All steps in their order.",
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
    return Promise.resolve({ text: "The plan is shown.", shown: "" });
  },
});
