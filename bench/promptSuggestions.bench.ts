/** What the suggestions beside a conversation add to its bill. */
import { workbenchPromptSuggestionMessages } from "@corvane/client-sdk/workbench/promptSuggestions.ts";
import { generateWorkbenchPromptSuggestion } from "@corvane/client-sdk/workbench/suggestionGenerator.ts";
import { tokensOfText } from "../platform/agent-runtime/loop/tokens.ts";
import { report } from "./report.ts";

const ANSWERS = 16;
const MAX_TOKENS = 10_000;

/**
 * 53 characters, 60 times, are 3,180, which are then cut to 3,000.
 */
const answer = "The offer goes out on Friday, and the rest can wait. ".repeat(60).slice(0, 3000);
const history: { readonly kind: string; readonly text: string }[] = [];
let tokens = 0;
// The history keeps growing, and a suggestion is asked for after each answer, as in a real
// conversation. The last one has 32 messages to draw on.
for (let index = 0; index < ANSWERS; index += 1) {
  history.push({ kind: "user-message", text: `What about number ${index}?` });
  history.push({ kind: "agent-message", text: answer });
  await generateWorkbenchPromptSuggestion({
    messages: workbenchPromptSuggestionMessages(history),
    locale: "en-US",
    signal: new AbortController().signal,
    canRetry: async () => false,
    async complete(prompt) {
      // No model is called. Only the prompts are counted; the fixed reply isn't.
      tokens += tokensOfText(prompt);
      return "And the next one?";
    },
  });
}
// Over 16 suggestions, the limit leaves 625 tokens for each on average.
report(`suggestions beside ${ANSWERS} answers of 3,000 letters`, tokens, "tokens", MAX_TOKENS);
