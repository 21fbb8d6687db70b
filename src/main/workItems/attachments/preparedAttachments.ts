/*
 * Keeps redacted copies in memory between their preparation and their upload, under random ids.
 * Adding a copy first sweeps out expired entries and those of another identity, then evicts the
 * oldest to make room. A lookup compares the identity and the source with what was recorded. The
 * shared state is one map, whose insertion order doubles as the order of age.
 */
import { randomUUID } from "node:crypto";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import { UNKNOWN_MEDIA_TYPE } from "@corvane/client-sdk/files/mediaTypes.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { AttachmentSource } from "@corvane/client-sdk/workItems/attachments.ts";
import { digestParts } from "@corvane/node/digest.ts";

const LIFETIME_MS = 30 * 60_000;
const MAX_ENTRIES = 128;
/**
 * Source and redacted bytes both count towards this sum, although an entry keeps just the redacted
 * file.
 */
const MAX_BYTES = 200 * 1024 * 1024;

interface Entry {
  readonly scope: string;
  readonly file: DesensitizationFile;
  readonly size: number;
  readonly expiresAt: number;
  readonly fingerprint: string;
}

export const scopeChanged = () => new Error("DESENSITIZATION_SCOPE_CHANGED");

/**
 * An array in JSON keeps the borders between the ids, so "a", "bc" and "ab", "c" give different
 * keys.
 */
const scopeKey = ({ tenantId, actorId, workspaceId }: WorkbenchOwnerScope) =>
  JSON.stringify([tenantId, actorId, workspaceId]);

/** Normalised alike for the preparation and the upload, or a name with an outer blank could never be attached. */
const fingerprintOf = ({ fileName, mediaType, bytes }: AttachmentSource) =>
  digestParts(JSON.stringify([fileName.trim(), mediaType.trim() || UNKNOWN_MEDIA_TYPE]), bytes);

/** The redacted copies of a draft's files, for one identity at a time. */
export function createPreparedAttachments() {
  const entries = new Map<string, Entry>();
  return {
    async add(
      owner: WorkbenchOwnerScope,
      source: AttachmentSource,
      file: DesensitizationFile,
    ): Promise<string> {
      // Awaited before the map is touched: from the sweep to the insertion nothing yields, so two
      // additions cannot interleave.
      const fingerprint = await fingerprintOf(source);
      const [scope, now, size] = [scopeKey(owner), Date.now(), source.bytes.length + file.bytes.length];
      for (const [id, entry] of entries)
        if (entry.expiresAt <= now || entry.scope !== scope) entries.delete(id);
      let total = entries.values().reduce((sum, entry) => sum + entry.size, size);
      // With 128 entries present one is dropped, leaving 127 and the new one.
      for (const [id, oldest] of entries) {
        if (entries.size < MAX_ENTRIES && total <= MAX_BYTES) break;
        entries.delete(id);
        total -= oldest.size;
      }
      const id = randomUUID();
      entries.set(id, { scope, file, size, expiresAt: now + LIFETIME_MS, fingerprint });
      return id;
    },

    /** Nothing for an id that was evicted or has expired: the source is then prepared again. */
    async find(
      owner: WorkbenchOwnerScope,
      source: AttachmentSource,
      id = "",
    ): Promise<DesensitizationFile | undefined> {
      const entry = entries.get(id);
      if (!entry) return undefined;
      // A mismatch is an error and not a miss, even for an entry that has expired but is still in
      // the map.
      if (entry.scope !== scopeKey(owner) || entry.fingerprint !== (await fingerprintOf(source)))
        throw scopeChanged();
      return entry.expiresAt > Date.now() ? entry.file : undefined;
    },
  };
}
