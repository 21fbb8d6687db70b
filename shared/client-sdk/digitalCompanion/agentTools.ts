import * as z from "zod/mini";
import { count, list } from "../validation/schemas.ts";
import { companionMemoryKinds } from "./memory/vocabulary.ts";

/** What an agent asks its client to do with what the user's companion remembers, and the results. */

export const CORVANE_SEARCH_COMPANION_MEMORY_METHOD = "corvane/session/search_companion_memory";
export const CORVANE_ADD_COMPANION_MEMORY_METHOD = "corvane/session/add_companion_memory";
export const CORVANE_DELETE_COMPANION_MEMORY_METHOD = "corvane/session/delete_companion_memory";
export const CORVANE_PREVIEW_COMPANION_MEMORY_METHOD = "corvane/session/preview_companion_memory";
export const CORVANE_IMPORT_COMPANION_MEMORY_METHOD = "corvane/session/import_companion_memory";

const entry = () =>
  z.looseObject({
    id: z.string(),
    kind: z.enum(companionMemoryKinds),
    content: z.string(),
    /** When the user last said so. */
    saidAt: z.optional(z.string()),
  });

export const memorySearchResultSchema = z.lazy(() =>
  z.looseObject({ memories: list(entry()), totalCount: count }),
);

export const memoryAddedSchema = z.lazy(() =>
  z.looseObject({ memory: entry(), status: z.enum(["added", "updated", "duplicate"]) }),
);

export const memoryDeletedSchema = z.lazy(() =>
  z.looseObject({ deleted: z.boolean(), memories: z._default(list(entry()), []) }),
);

const candidate = () =>
  z.looseObject({
    index: count,
    status: z.string(),
    reason: z.optional(z.string()),
    content: z.optional(z.string()),
  });

const counts = () => ({
  totalCount: count,
  duplicateCount: count,
  blockedCount: count,
  capacitySkippedCount: count,
  candidates: list(candidate()),
});

export const memoryImportPreviewSchema = z.lazy(() =>
  z.looseObject({ importId: z.string(), importableCount: count, ...counts() }),
);

export const memoryImportedSchema = z.lazy(() => z.looseObject({ importedCount: count, ...counts() }));
