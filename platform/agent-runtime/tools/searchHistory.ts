import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import { text } from "./input.ts";
import { MAX_OUTPUT_LENGTH, shortenResult } from "./shortenResult.ts";
import { defineTool, ToolFailure } from "./tool.ts";

/** More than anybody reads. */
const MAX_PASSAGES = 5_000;

/** For conversations of which only a summary is left in the model's sight. */
export const searchHistory = defineTool({
  name: "search_history",
  kind: "search",
  isReadOnly: true,
  description:
    "Finds passages of the earlier conversation, with all that your tools gave, word for word. Use it when the summary is not enough.",
  fields: { query: text("A word or phrase that stood there.") },
  title: (_, translate) => translate("history"),
  async run({ query }, { turn: { session }, signal }) {
    if (query.trim() === "") throw new ToolFailure("TOOL_INPUT_INVALID", "Give a word that stood there.");
    const { passages, count } = await session.searchLog(query, MAX_PASSAGES, signal);
    // Models like to give keywords, and would say that it was never talked about.
    if (count === 0)
      return {
        text: "(Nothing is found that holds exactly this. Try single words of it, one search for each.)",
      };
    const found = await shortenResult(session, passages.join("\n\n"), MAX_OUTPUT_LENGTH);
    const rest = partNote(passages.length, count, "results", { locale: "en-US" });
    return { text: count > passages.length ? `${found}\n(${rest})` : found };
  },
});
