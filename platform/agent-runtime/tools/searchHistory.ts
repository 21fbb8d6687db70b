import { localDay } from "@corvane/client-sdk/schedules/day.ts";
import { partNote } from "@corvane/client-sdk/text/shorten.ts";
import { underDays } from "../sessions/messages.ts";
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
    const { passages, days, count } = await session.searchLog(query, MAX_PASSAGES, signal);
    // Models like to give keywords, and would say that it was never talked about.
    if (count === 0)
      return {
        text: "(Nothing is found that holds exactly this. Try single words of it, one search for each.)",
      };
    // A price that was found weeks ago may stand beside today's.
    const today = localDay(new Date());
    const told = days.every((day) => day === today) ? passages : underDays(passages, days);
    const found = await shortenResult(session, told.join("\n\n"), MAX_OUTPUT_LENGTH);
    const rest = partNote(passages.length, count, "results", { locale: "en-US" });
    return { text: count > passages.length ? `${found}\n(${rest})` : found };
  },
});
