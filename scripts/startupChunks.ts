import path from "node:path";
import type { CodeSplittingGroup } from "rolldown";

/**
 * Left alone, the bundler gives every module that two lazy parts share a file of its own, and start-up
 * reads hundreds of them. This makes one chunk of each stage of start-up: the stage's modules and all that
 * they import, less what an earlier stage has loaded.
 */
export function startupChunks(stages: Readonly<Record<string, readonly string[]>>): CodeSplittingGroup[] {
  const root = path.dirname(import.meta.dirname);
  return Object.entries(stages).map(([name, modules], index, all) => {
    const files = new Set(modules.map((module) => path.join(root, module)));
    return { name, test: (id) => files.has(path.normalize(id)), priority: all.length - index };
  });
}
