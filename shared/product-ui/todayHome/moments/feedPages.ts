import type { TodayMomentsPage } from "@corvane/client-sdk/todayHome/moments/feed.ts";

const PAGE_SIZE = 20;
const BLOCK_SIZE = 100;
const PAGES_PER_BLOCK = BLOCK_SIZE / PAGE_SIZE;

type Load = (page: number, pageSize: 20 | 100) => Promise<Pick<TodayMomentsPage, "items" | "total">>;

/**
 * The feed page by page. Every reaction reloads all pages that are on screen, so those of a long feed are
 * read in blocks.
 */
export function createMomentFeed(load: Load) {
  let shown = 0;
  let blocks = new Map<number, ReturnType<Load>>();

  async function readShown(page: number) {
    const index = Math.floor((page - 1) / PAGES_PER_BLOCK);
    const block = blocks.get(index) ?? load(index + 1, BLOCK_SIZE);
    blocks.set(index, block);
    const { items, total } = await block;
    const start = ((page - 1) % PAGES_PER_BLOCK) * PAGE_SIZE;
    return { items: items.slice(start, start + PAGE_SIZE), total };
  }

  return async (page: number) => {
    // A reload begins with the first page.
    if (page === 1) blocks = new Map();
    const isReload = page <= shown && shown > 2;
    const { items, total } = await (isReload ? readShown(page) : load(page, PAGE_SIZE));
    shown = Math.max(shown, page);
    return { items, nextCursor: page * PAGE_SIZE < total ? page + 1 : undefined };
  };
}
