/*
 * Collects the libraries from a paged list, one page after another.
 */
import type { KnowledgeApi } from "@corvane/client-sdk/knowledge/client.ts";
import type { KnowledgeLibrary } from "@corvane/client-sdk/knowledge/records.ts";

const PAGE_SIZE = 100;

/** All that the member may read. */
export async function loadLibraries(api: KnowledgeApi): Promise<readonly KnowledgeLibrary[]> {
  const libraries: KnowledgeLibrary[] = [];
  // The total of 1 lets the first page load, which brings the real one. 250 libraries take three
  // pages. An empty page ends the loop even if the total promises more.
  for (let page = 1, total = 1; libraries.length < total; page += 1) {
    const found = await api.listKnowledgeLibraries(undefined, page, PAGE_SIZE);
    libraries.push(...found.items);
    ({ total } = found);
    if (found.items.length === 0) break;
  }
  return libraries;
}
