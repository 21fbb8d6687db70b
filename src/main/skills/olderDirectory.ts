/*
 * Builds one directory page in memory from the complete lists that the V1 calls return. The three
 * lists are loaded together, then the layer is settled, and search, category and paging run over
 * that layer's skills. The other layer is paged as an empty list, so `page` and `total` come from
 * the chosen one.
 */
import type {
  SkillDirectoryPage,
  SkillDirectoryQuery,
  SkillHubEntry,
  SkillRecord,
} from "@corvane/client-sdk/skills/records.ts";
import type { SkillServiceContext, SkillServiceScope } from "./scope.ts";

const PAGE_SIZE = 20;

/** The page of skills that `querySkillDirectoryV1` gives, from all of them: an older control plane can't divide them. */
export async function loadOlderDirectory(
  { client }: SkillServiceContext,
  { tenantId, workspaceId, bearer }: SkillServiceScope,
  query: SkillDirectoryQuery,
): Promise<SkillDirectoryPage> {
  const [catalog, hub, categories] = await Promise.all([
    client.listSkillsV1(tenantId, workspaceId, bearer),
    client.listSkillHubV1(tenantId, workspaceId, "", bearer),
    client.listSkillHubCategoriesV1(tenantId, workspaceId, bearer),
  ]);
  const personal = catalog.filter(({ layer }) => layer === "PERSONAL");
  const focusId = query.focusId?.toLowerCase();
  // Without a layer, the focused skill decides it: an id found in the hub opens WORKSPACE,
  // anything else PERSONAL.
  const layer = query.layer ?? (hub.some(({ id }) => id === focusId) ? "WORKSPACE" : "PERSONAL");
  // An empty query splits into one empty word, which every text includes, so nothing is filtered
  // out.
  const words = (query.query ?? "").toLowerCase().split(/\s+/);
  // An id that matches no category leaves the list unfiltered.
  const category = categories.find(({ id }) => id === query.categoryId);

  function pageOf<Skill extends SkillRecord | SkillHubEntry>(skills: readonly Skill[]) {
    const found = skills
      .filter(({ name, description }) => {
        const text = `${name} ${description}`.toLowerCase();
        return words.every((word) => text.includes(word));
      })
      .filter((skill) => !category || ("categoryId" in skill && skill.categoryId === category.id))
      .toReversed();
    const { pageSize = PAGE_SIZE } = query;
    // A focus that isn't found gives -1, raised to 0 so that page 1 opens.
    const focused = Math.max(
      0,
      found.findIndex(({ id }) => id === focusId),
    );
    // At least 1, even for an empty list. With 4 found and a size of 3, page 9 becomes 2 and the
    // slice is 3 to 6.
    const lastPage = Math.max(1, Math.ceil(found.length / pageSize));
    const page = Math.min(query.page ?? Math.floor(focused / pageSize) + 1, lastPage);
    return { page, total: found.length, items: found.slice((page - 1) * pageSize, page * pageSize) };
  }

  const own = pageOf(layer === "PERSONAL" ? personal : []);
  const shared = pageOf(layer === "WORKSPACE" ? hub : []);
  const { page, total } = layer === "PERSONAL" ? own : shared;
  // On the personal layer, the hub entries are cut down to those linked to a skill on this page.
  const shown = new Set(own.items.map(({ id }) => id));
  return {
    layer,
    personal: own.items,
    hub: layer === "WORKSPACE" ? shared.items : hub.filter((entry) => shown.has(entry.personalSkillId ?? "")),
    page,
    total,
    counts: { PERSONAL: personal.length, WORKSPACE: hub.length },
    hasCopies: hub.some(({ personalSkillId }) => personalSkillId),
  };
}
