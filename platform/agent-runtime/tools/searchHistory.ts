import { text } from "./input.ts";
import { defineTool } from "./tool.ts";

const MAX_MATCHES = 20;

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
    const found = await session.searchLog(query, MAX_MATCHES, signal);
    return { text: found.join("\n\n") || "(Nothing is found.)" };
  },
});
