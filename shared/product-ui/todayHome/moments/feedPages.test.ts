/*
 * Checks that pages already shown are read again in large blocks, and later ones singly.
 */
import { expect, test, vi } from "vitest";
import { createMomentFeed } from "./feedPages.ts";

test("a feed of seven pages is reloaded with two requests, and goes on from there", async () => {
  const posts = Array.from({ length: 170 }, (_, index) => ({ id: String(index) }));
  const load = vi.fn<(page: number, size: number) => Promise<never>>(
    async (page, size) =>
      ({ items: posts.slice((page - 1) * size, page * size), total: posts.length }) as never,
  );
  const read = createMomentFeed(load);
  async function readAll(pages: number) {
    const all = [];
    for (let page = 1; page <= pages; page += 1) all.push(...(await read(page)).items);
    return all;
  }
  expect(await readAll(7)).toEqual(posts.slice(0, 140));
  load.mockClear();
  posts.unshift({ id: "new" });
  expect(await readAll(7)).toEqual(posts.slice(0, 140));
  // Pages 1 to 5 lie in the first block of 100 and pages 6 and 7 in the second.
  expect(load).toHaveBeenCalledTimes(2);
  // There are 171 posts now: page 8 ends at 160, so 9 follows, and page 9 would end at 180.
  expect((await read(8)).nextCursor).toBe(9);
  expect((await read(9)).nextCursor).toBeUndefined();
});
