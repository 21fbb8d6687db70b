/*
 * Trims a brief's candidates to fixed limits. Duplicates and unusable items go first and the cut
 * comes last, so they take no places from others. To-dos are freed of duplicates but not limited
 * in number.
 */
import { isTodayBriefDocumentFile } from "../../briefFiles.ts";
import type { TodayBriefMaterials } from "../materials.ts";

const MAX_CONVERSATIONS = 24;
const MAX_MEMORIES = 60;
const MAX_FILES = 40;

/**
 * Reversing lets the first item win, but in the place of its last duplicate: `a1, b, a2` gives `b,
 * a1`, which matters where a limit follows.
 */
const firstOfEach = <Item>(items: readonly Item[], key: (item: Item) => string): Item[] =>
  [...new Map([...items].reverse().map((item) => [key(item), item])).values()].reverse();

/** As much as an edition can take up: each item once, of files the newest documents. */
export function selectTodayBriefMaterials(candidates: TodayBriefMaterials): TodayBriefMaterials {
  const { conversations, memories, files = [], externalTodoItems = [] } = candidates;
  return {
    ...candidates,
    externalTodoItems: firstOfEach(externalTodoItems, ({ id }) => id),
    conversations: firstOfEach(conversations, ({ id }) => id)
      .filter(({ title, excerpt }) => title.trim() !== "" || excerpt)
      .slice(0, MAX_CONVERSATIONS),
    memories: firstOfEach(memories, ({ id }) => id).slice(0, MAX_MEMORIES),
    files: firstOfEach(files, ({ folder, relativePath }) => `${folder}/${relativePath}`)
      .filter(({ name }) => isTodayBriefDocumentFile(name))
      .sort((one, other) => Date.parse(other.modifiedAt) - Date.parse(one.modifiedAt))
      .slice(0, MAX_FILES),
  };
}
