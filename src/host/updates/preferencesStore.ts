/*
 * Keeps the update preferences in a JSON file. Loading and saving go through the same strict
 * check, so a value with a missing or additional key is refused in both directions.
 */
import { hasExactKeys, isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { UpdatePreferencesStore } from "../../main/updates/scheduler.ts";
import { checkUpdatePreferences, DEFAULT_UPDATE_PREFERENCES } from "../../main/updates/updater.ts";
import type { UpdatePreferences } from "../../shared/updates/types.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

const KEYS = ["channel", "automaticChecks", "automaticDownloads"] as const;

export function parseUpdatePreferences(value: unknown): UpdatePreferences {
  if (!isRecord(value) || !hasExactKeys(value, KEYS)) throw new Error("UPDATE_PREFERENCES_INVALID");
  return checkUpdatePreferences(value as unknown as UpdatePreferences);
}

export class JsonUpdatePreferencesStore implements UpdatePreferencesStore {
  readonly #file: string;

  constructor(file: string) {
    this.#file = file;
  }

  async load(): Promise<UpdatePreferences> {
    // Only a missing file gives the defaults. A read that fails becomes text and takes the parsing
    // path, so it isn't mistaken for a first start.
    const text = await readTextIfPresent(this.#file).catch(() => "");
    return text === undefined ? DEFAULT_UPDATE_PREFERENCES : parseUpdatePreferences(parseJson(text));
  }

  async save(preferences: UpdatePreferences): Promise<void> {
    // Checked before the write, so that invalid preferences throw while the old file is still
    // untouched.
    const checked = parseUpdatePreferences(preferences);
    await writeFileAtomically(this.#file, `${JSON.stringify(checked, undefined, 2)}\n`);
  }
}
