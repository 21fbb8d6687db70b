/*
 * Feeds a search source for items of type WORK_ITEM, best matches first. `search` builds the
 * ordinary list filters once, then reads up to `limit` items for each rank: an exact identifier, a
 * hit in the first line, and lastly anything that passes the filters. It stops as soon as the
 * limit is reached. `find` looks up a single item by id, and both give the same result shape
 * through `toResult`.
 */
import { defaultWorkMonitorQuery } from "@corvane/client-sdk/workItems/monitorQuery.ts";
import { descriptionTextKind } from "@corvane/client-sdk/text/textKind.ts";
import type { ControlPlane } from "../../module.ts";
import type { SearchSource } from "../../navigation/sources.ts";
import { fragment } from "../../storage/fragments.ts";
import type { WorkItem } from "../services.ts";
import { findItem, searchKey } from "../store.ts";
import { pageItems, queryFilters } from "./search.ts";

function toResult(item: WorkItem) {
  const { id, title, identifier, description: body, updatedAt } = item;
  return { id, title, identifier, body, bodyKind: descriptionTextKind(item), updatedAt };
}

export const workItemSearchSource = (plane: ControlPlane): SearchSource => ({
  type: "WORK_ITEM",
  search(caller, text, limit) {
    const filters = queryFilters(caller, { ...defaultWorkMonitorQuery, q: text });
    const needle = searchKey(text.trim());
    // The search text begins with the identifier, and its first line ends with the title.
    const ranks = [
      ...(/^\S+-\d+$/.test(needle) ? [fragment`instr(search_text, ${`${needle} `}) = 1`] : []),
      fragment`instr(search_text, ${needle}) BETWEEN 1 AND instr(search_text, char(10))`,
      fragment`TRUE`,
    ];
    // Later ranks find the earlier hits again. Setting a known id keeps its first place in the
    // Map, so an item stays at its best rank.
    const found = new Map<string, WorkItem>();
    for (const condition of ranks) {
      if (found.size >= limit) break;
      for (const item of pageItems(plane, caller, [...filters, { condition }], { limit }).items)
        found.set(item.id, item);
    }
    // With a limit of 10, 4 title hits and then 10 from the last rank can make 14, hence the cut.
    return [...found.values()].slice(0, limit).map(toResult);
  },
  find(caller, id) {
    const item = findItem(plane, caller, id);
    return item && toResult(item);
  },
});
