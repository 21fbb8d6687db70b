/*
 * Links the source ids in a brief's facts back to the materials they came from. An id is a kind, a
 * colon and the item's own id, as in `task:42`; that of a file is computed by
 * `todayBriefFileSourceId`. One function uses the ids to cut the materials down to what is cited,
 * the other to look up a single title, so both depend on the same prefixes.
 */
import type { TodayBriefFacts } from "./facts.ts";
import type { TodayBriefConversationSource, TodayBriefMaterials } from "./materials.ts";
import { comparableBriefText, todayBriefFileSourceId } from "./sources.ts";

/**
 * The materials that facts rest on. A record keeps no more of a conversation than what is quoted from it, so that
 * neither an edition nor its checkpoints carry whole conversations off the computer.
 */
export function citedTodayBriefMaterials(
  materials: TodayBriefMaterials,
  { facts }: TodayBriefFacts,
): TodayBriefMaterials {
  // Quotes by source id; the set drops a passage that several facts quote from the same source.
  const quotes = new Map<string, Set<string>>();
  for (const { sourceId, quote } of facts.flatMap(({ evidence }) => evidence))
    quotes.set(sourceId, (quotes.get(sourceId) ?? new Set()).add(quote));

  const cited =
    (kind: string) =>
    ({ id }: { readonly id: string }) =>
      quotes.has(`${kind}:${id}`);

  function conversation({
    id,
    title,
    updatedAt,
    origin,
    userExcerpt = "",
  }: TodayBriefConversationSource): TodayBriefConversationSource {
    const quoted = [...(quotes.get(`conversation:${id}`) ?? [])];
    const own = comparableBriefText(userExcerpt);
    // Both sides go through `comparableBriefText`, so a quote can count as the member's own
    // without matching the excerpt character by character. Quotes that aren't found there appear
    // in `excerpt` alone.
    const written = quoted.filter((quote) => own.includes(comparableBriefText(quote)));
    return {
      id,
      title,
      ...(updatedAt !== undefined && { updatedAt }),
      ...(origin !== undefined && { origin }),
      excerpt: quoted.join("\n"),
      ...(written.length > 0 && { userExcerpt: written.join("\n") }),
    };
  }

  // `patterns` is taken out here to be dropped, while whatever stays in `others` is passed on
  // unfiltered: a new kind of material needs its own line below to be cut down.
  const { notifications, externalTodoItems, news, files, patterns: _, ...others } = materials;
  return {
    ...others,
    tasks: materials.tasks.filter(cited("task")),
    conversations: materials.conversations.filter(cited("conversation")).map(conversation),
    memories: materials.memories.filter(cited("memory")),
    ...(notifications && { notifications: notifications.filter(cited("notification")) }),
    ...(externalTodoItems && { externalTodoItems: externalTodoItems.filter(cited("external-todo")) }),
    ...(news && { news: news.filter(cited("news")) }),
    ...(files && { files: files.filter((file) => quotes.has(todayBriefFileSourceId(file))) }),
  };
}

export interface TodayBriefSourceTitle {
  readonly title: string;
  /** Where it can be read in full. */
  readonly url?: string;
}

/** What a source is called on the page. */
export function todayBriefSourceTitle(
  materials: TodayBriefMaterials,
  sourceId: string,
): TodayBriefSourceTitle | undefined {
  // Splits at the first colon only, so `task:a:b` gives the kind `task` and the id `a:b`.
  const separator = sourceId.indexOf(":");
  const kind = sourceId.slice(0, separator);
  const id = sourceId.slice(separator + 1);
  const byId = (item: { readonly id: string }) => item.id === id;
  switch (kind) {
    case "task":
      return materials.tasks.find(byId);
    case "notification":
      return materials.notifications?.find(byId);
    case "external-todo":
      return materials.externalTodoItems?.find(byId);
    case "conversation":
      return materials.conversations.find(byId);
    case "memory": {
      const memory = materials.memories.find(byId);
      // An untitled memory gives an empty title, which keeps it apart from the undefined of one
      // that isn't found.
      return memory && { title: memory.topicTitle ?? "" };
    }
    case "news": {
      const item = materials.news?.find(byId);
      return item && { title: item.publisher || item.title, url: item.url };
    }
    case "file": {
      const file = materials.files?.find((each) => todayBriefFileSourceId(each) === sourceId);
      return file && { title: file.name };
    }
    default:
      return undefined;
  }
}
