/*
 * Lists three small folders through real index threads and records when a root is checked, which
 * happens once per start. That record shows which threads were reused, which were started again,
 * and what a change of scope does to queries under way.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ScopedWikiRepository } from "../../../main/personalWiki/ports.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { PersonalWikiIndexes } from "./indexes.ts";

test("two folders have a thread at a time, and only those of whoever is signed in", async () => {
  const folder = await temporaryFolder();
  const databases = path.join(folder, "indexes");
  const checked: string[] = [];
  const indexes = new PersonalWikiIndexes(databases, async (root) => {
    checked.push(path.basename(root));
    return root;
  });
  onTestFinished(() => indexes.close());
  indexes.retainScope("ann:team");
  const [one, two, three] = await Promise.all(
    ["one", "two", "three"].map(async (name) => {
      const root = path.join(folder, name);
      await mkdir(root);
      await writeFile(path.join(root, "a.md"), "");
      return { id: name, path: root, bookmark: "selection:", indexScope: "ann:team" } as ScopedWikiRepository;
    }),
  );
  const list = async (repository = one) => {
    const query = { kind: "entries", path: "", scopedToDirectory: true, waitForReady: true } as const;
    return (await indexes.query(repository as ScopedWikiRepository, query)).total;
  };
  // Both calls come before a thread runs and share one start, so "one" is checked once.
  expect(await Promise.all([list(), list()])).toEqual([1, 1]);
  await list(two);
  await list(three);
  await list(two);
  expect(checked).toEqual(["one", "two", "three"]);
  // "three" had pushed out "one", the oldest start, so this is a fourth start. It closes "two":
  // recent use doesn't count, the order of starting does.
  await list(one);
  expect(checked).toHaveLength(4);

  const late = list(three);
  indexes.retainScope("ann:other");
  await expect(late).rejects.toThrow("INDEX_UNAVAILABLE");
  // The scope changes while the root is still being checked, so the start gives up before it
  // creates a thread.
  const starting = list(one);
  indexes.retainScope(undefined);
  await expect(starting).rejects.toThrow("SCOPE_CHANGED");
  // Closing a thread leaves its database for the next start.
  expect((await readdir(databases)).filter((name) => name.endsWith(".sqlite"))).toHaveLength(3);
});
