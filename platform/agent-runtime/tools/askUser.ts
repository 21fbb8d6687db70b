/*
 * Defines the tool with which a model puts questions to the user. `run` waits for no answer: it
 * resolves at once with a text for the model, the questions as plain lines and as structured
 * input, and the signal that ends the turn.
 */
import * as z from "zod/mini";
import { flag, list, optional, record, text } from "./input.ts";
import { defineTool } from "./tool.ts";

const option = record({
  label: text("The answer, in a few words."),
  description: optional(text("What choosing it means.")),
});

/** The turn ends with the questions; the user's next message is the answer to them. */
export const askUser = defineTool({
  name: "request_user_input",
  kind: "other",
  isStep: false,
  isReadOnly: true,
  description:
    "Asks the user what you need to know to go on, and ends your answer: their next message answers it. Ask only what you can't find out yourself.",
  fields: {
    questions: list(
      record({
        question: text("The question, in the user's language."),
        options: optional(list(option, "Likely answers. The user may always write another.")),
        multiple: optional(flag("Whether several of them may be chosen.")),
      }),
      "One to four questions.",
      z.minLength(1),
      z.maxLength(4),
    ),
  },
  title: (_, translate) => translate("ask"),
  run({ questions }) {
    // Ids follow the position, so the second question is `question-2`, and they start at 1 again
    // with the next call. A label doubles as the option's value. Without suggested options the
    // list is empty, and a free answer is allowed either way.
    const input = {
      questions: questions.map(({ question, options = [], multiple = false }, index) => ({
        id: `question-${index + 1}`,
        question,
        options: options.map(({ label, description }) => ({
          label,
          value: label,
          description,
        })),
        allowCustom: true,
        multiple,
      })),
    };
    return Promise.resolve({
      text: "The questions are asked. The next message answers them.",
      shown: questions.map(({ question }) => question).join("\n"),
      shownInput: input,
      awaitsUser: true,
      end: { stopReason: "end_turn", awaitingUserInput: true },
    });
  },
});
