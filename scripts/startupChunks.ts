import path from "node:path";
import type { ChunkingContext, CodeSplittingGroup } from "rolldown";

/** What both sides import, so that neither loads the rest of the other's stage. */
interface SharedStage {
  readonly of: readonly string[];
  readonly and: readonly string[];
}

const root = path.dirname(import.meta.dirname);

function sharedGroup(name: string, { of, and }: SharedStage): CodeSplittingGroup {
  const ids = new Map<string, string>();
  let shared: ReadonlySet<string> | undefined;
  const importedBy = (modules: readonly string[], context: ChunkingContext) => {
    const found = new Set(modules.map((module) => ids.get(path.join(root, module)) ?? module));
    for (const id of found) for (const each of context.getModuleInfo(id)?.importedIds ?? []) found.add(each);
    return found;
  };
  return {
    // The bundler tests every module before it asks for the first name.
    test(id) {
      ids.set(path.normalize(id), id);
      return true;
    },
    name(id, context) {
      if (!shared) {
        const others = importedBy(and, context);
        shared = new Set([...importedBy(of, context)].filter((each) => others.has(each)));
      }
      return shared.has(id) ? name : null;
    },
  };
}

function stageGroup(name: string, modules: readonly string[]): CodeSplittingGroup {
  const files = new Set(modules.map((module) => path.join(root, module)));
  return { name, test: (id) => files.has(path.normalize(id)) };
}

/**
 * Left alone, the bundler gives every module that two lazy parts share a file of its own, and start-up
 * reads hundreds of them. This makes one chunk of each stage of start-up: the stage's modules and all that
 * they import, less what an earlier stage has loaded.
 */
export function startupChunks(
  stages: Readonly<Record<string, readonly string[] | SharedStage>>,
): CodeSplittingGroup[] {
  return Object.entries(stages).map(([name, stage], index, all) => ({
    ...("of" in stage ? sharedGroup(name, stage) : stageGroup(name, stage)),
    priority: all.length - index,
  }));
}
