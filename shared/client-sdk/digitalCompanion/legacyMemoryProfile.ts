import { isRecord, isTextList, parseJson } from "../validation/values.ts";

/** Older versions kept the member's profile in the browser's storage; it moves to the companion's memory once. */

type MemoryRequest = (request: object) => Promise<unknown>;

export interface MemoryController {
  readonly key: string;
  readonly request: MemoryRequest;
}

interface LegacyProfile {
  readonly entries: readonly unknown[];
  readonly dismissedKeys: readonly string[];
  readonly narrative?: unknown;
}

const migrations = new Map<string, Promise<void>>();

function readLegacyProfile(storage: Storage, scopePrefix: string): LegacyProfile {
  const stored = parseJson(storage.getItem(`${scopePrefix}:profile`) ?? "");
  const { entries, dismissedKeys, narrative } = isRecord(stored) ? stored : {};
  return {
    entries: Array.isArray(entries) ? entries : [],
    dismissedKeys: isTextList(dismissedKeys) ? dismissedKeys : [],
    ...(narrative ? { narrative } : {}),
  };
}

export function migrateLegacyMemoryProfile(
  { key, request }: MemoryController,
  storage: Storage,
  scopePrefix: string,
  locale: string,
): Promise<void> {
  const profileFlag = `${scopePrefix}:unified-memory-migrated`;
  const flags = [profileFlag, `${scopePrefix}:unified-memory-narrative-migrated`];
  if (flags.every((flag) => storage.getItem(flag) === "1")) return Promise.resolve();

  async function migrate(): Promise<void> {
    const profile = readLegacyProfile(storage, scopePrefix);
    const isNew = storage.getItem(profileFlag) !== "1" || profile.narrative !== undefined;
    if (isNew && profile.entries.length + profile.dismissedKeys.length > 0)
      await request({ operation: "migrate-profile", profile, locale });
    for (const flag of flags) storage.setItem(flag, "1");
  }

  const id = JSON.stringify([key, scopePrefix]);
  const running = migrations.get(id);
  if (running) return running;
  const migration = migrate().finally(() => migrations.delete(id));
  migrations.set(id, migration);
  return migration;
}
