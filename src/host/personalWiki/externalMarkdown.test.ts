/*
 * Feeds the queue unsuitable, duplicate and surplus paths, then an opener that fails once, to pin
 * down what is kept and in which order it opens.
 */
import path from "node:path";
import { expect, test } from "vitest";
import { ExternalMarkdownQueue } from "./externalMarkdown.ts";

const file = (name: string) => path.resolve("/notes", name);

test("keeps the latest files until something opens them, each once", async () => {
  const queue = new ExternalMarkdownQueue();
  const opened: string[] = [];
  expect(queue.acceptArguments(["a.md", file("a.txt"), "--flag"])).toBe(false);
  expect(queue.acceptArguments([file("first.MD"), file("second.Markdown")])).toBe(true);
  expect(queue.acceptArguments([file("second.Markdown")])).toBe(true);
  // With the two files above, 33 have come, one over the limit of 32, so first.MD drops out.
  for (let index = 0; index < 31; index++) queue.accept(file(`${index}.md`));
  await queue.openWith((name) => {
    opened.push(name);
    if (opened.length === 1) throw new Error("GONE");
    return Promise.resolve();
  });
  expect(opened).toHaveLength(32);
  expect(opened.slice(0, 2)).toEqual([file("second.Markdown"), file("0.md")]);

  // 0.md has left the queue, so it no longer counts as a duplicate.
  queue.accept(file("0.md"));
  expect(opened.at(-1)).toBe(file("0.md"));
  queue.close();
  queue.accept(file("later.md"));
  expect(opened).toHaveLength(33);
});
