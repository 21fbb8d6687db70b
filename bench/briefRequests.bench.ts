/** What a brief of seven cards asks of the model when nothing fails: how often, and with how much text. */
import type { TodayBriefMaterials } from "@corvane/client-sdk/todayHome/brief/materials.ts";
import type { TodayNewsSearchContext } from "@corvane/client-sdk/todayHome/brief/news.ts";
import {
  executeTodayBriefEditionCall,
  todayBriefEditionPort,
} from "@corvane/client-sdk/todayHome/brief/editions.ts";
import { composeTodayBriefEdition } from "@corvane/product-ui/todayHome/brief/engine/compose.ts";
import { scriptBrief } from "../src/main/todayHome/brief/testing/briefScript.ts";
import { report } from "./report.ts";
import { startBriefWorkspace } from "./support/briefWorkspace.ts";

const CARDS = 7;
const MAX_REQUESTS = 43;
const MAX_CHARACTERS = 201_000;

const brief = await startBriefWorkspace();
const { client, service, provider, state, workspaceId, actorId, accessToken } = brief;
const script = scriptBrief();
let requests = 0;
let characters = 0;
// Counts what reaches the provider, whichever step of the composition asked for it. The length is
// that of the message contents in UTF-16 units, not in tokens.
provider.answer = (messages) => {
  requests += 1;
  for (const { content } of messages) characters += content.length;
  return script.answer(messages);
};

/**
 * Five conversations and the two news items below make seven subjects, one for each expected card.
 */
const items = ["Norden", "Atlas", "Ferrum", "Beta", "Harbour"];
const input: TodayBriefMaterials = {
  tasks: [],
  memories: [],
  conversations: items.map((name) => ({
    id: name,
    title: `Project ${name}`,
    updatedAt: new Date().toISOString(),
    excerpt: `The offer for ${name} goes out on Friday.\n${`What was said about ${name}, and 项目的讨论记录。`.repeat(20)}`,
  })),
};
const news = ["Ports reopen", "Rail tariffs fall"].map((title, index) => ({
  id: `${index}`,
  url: `https://news.example/${index}`,
  title,
  summary: `${title} after weeks of talks between carriers and the authorities.`,
  publisher: "Example",
  publishedAt: new Date().toISOString(),
  topics: ["logistics"],
}));

const { locale } = state;
const editions = todayBriefEditionPort(
  (call) => executeTodayBriefEditionCall(client, workspaceId, accessToken, call),
  actorId,
);

/**
 * Composes one edition from the given materials. With found, the news search returns just those
 * items; without it, the search goes through the service to whatever feed the workspace has.
 */
async function write(collected: TodayBriefMaterials, localDate: string, found?: typeof news) {
  const kind = "morning";
  // The edition has to be opened first, because the composition needs the execution this returns.
  // Any other outcome ends the run.
  const opened = await editions.open({ kind, localDate, locale, desktopId: "bench" });
  if (opened.outcome !== "opened") throw new Error(opened.outcome);
  // The surroundings are kept empty: no weather, no memories, no earlier editions, and a storage
  // that forgets what it is given. So the second edition cannot draw on the first, and the counts
  // depend on the materials alone.
  return composeTodayBriefEdition({
    source: {
      storageKey: "bench",
      locale,
      collect: async () => collected,
      searchNews: async (context: TodayNewsSearchContext) =>
        found ? { items: found, unavailable: false } : service.loadNews(workspaceId, actorId, context),
      loadFallbackWeather: async () => undefined,
      synchronizeMemories: async () => ({ facts: [] }),
      // Facts and cards are made by the real service, so their model calls end up in the counting
      // provider above.
      extractFacts: (request: object, content: string) =>
        service.extractFacts(workspaceId, request, content, actorId),
      composeHarness: (request: object) => service.composeHarness(workspaceId, request, actorId),
    } as never,
    storage: { getItem: () => null, setItem: () => undefined },
    desktopId: "bench",
    edition: { kind, localDate, id: `${kind}:${localDate}` },
    timeZone: "UTC",
    execution: opened.execution,
    previousEdition: undefined,
    earlier: [],
    // Never throws, so the composition runs to its end.
    throwIfStopped: () => undefined,
    onProgress: () => undefined,
  });
}

const written = await write(input, "2026-05-04", news);
const { length } = written.narrative.cards;
// Fewer cards would need fewer requests and make the counts below look better than they are.
if (length !== CARDS) throw new Error(`${length} cards`);
report("a brief's requests to the model, for seven cards", requests, "", MAX_REQUESTS);
report("the characters in them", characters, "", MAX_CHARACTERS);

// Set back only after the first edition's figure has been reported, so that the next one covers
// the empty edition alone.
characters = 0;
/**
 * A failure is turned into its code and a finished edition stays an object. The comparison below
 * therefore rejects both a written edition and a failure of another kind. The other date opens a
 * separate edition.
 */
const nothing = await write({ tasks: [], memories: [], conversations: [] }, "2026-05-05").catch(
  ({ code }: { readonly code?: string }) => code,
);
if (nothing !== "NO_CARD_CANDIDATE") throw new Error("Something was written, or it failed otherwise.");
// With nothing to tell, the composition should give up before it sends the model any text.
report("the characters of a brief with nothing to tell, without a news feed", characters, "", 0);
await brief.close();
