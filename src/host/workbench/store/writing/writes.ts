import type { SessionFolder } from "../folder.ts";
import { migrateRootLegacySessions } from "../legacy/imports.ts";
import { loadSession } from "./load.ts";
import {
  markMemorySource,
  memorySourcesPage,
  retryMemorySources,
  skipMemorySources,
} from "./memorySources.ts";
import { deleteSession } from "./remove.ts";
import { saveSession } from "./save.ts";

/** What needs the index's write lock, by name. */
export const writes = {
  load: loadSession,
  save: saveSession,
  delete: deleteSession,
  migrateRootLegacySessions,
  markMemorySource,
  // Its version counts the changes of the connection that writes.
  memorySourcesPage,
  retryMemorySources,
  skipMemorySources,
} satisfies Record<string, (folder: SessionFolder, ...values: never[]) => unknown>;

export type Writes = typeof writes;
