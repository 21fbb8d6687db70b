/*
 * Keeps the two switches for automatic start and stop in one JSON file under the storage root, and
 * checks their shape when reading them back.
 */
import path from "node:path";
import * as z from "zod/mini";
import type { DesktopHostPreferencesStore } from "../../../main/hostProgram/manager/preferences.ts";
import type { DesktopHostPreferences } from "../../../shared/hostProgram/preferences.ts";
import { writeFileAtomically } from "../../files/atomicWrite.ts";
import { readJsonFile } from "../../files/readJson.ts";

/**
 * Both fields are required: a file with autoStart alone does not match.
 */
const storedPreferences = z.object({ autoStart: z.boolean(), autoStop: z.boolean() });

export class JsonDesktopHostPreferencesStore implements DesktopHostPreferencesStore {
  readonly #file: string;

  constructor(storageRoot: string) {
    this.#file = path.join(storageRoot, "desktop-preferences.json");
  }

  load(): Promise<DesktopHostPreferences | undefined> {
    return readJsonFile(this.#file, storedPreferences);
  }

  save({ autoStart, autoStop }: DesktopHostPreferences): Promise<void> {
    // Picking the fields by name keeps other properties of the argument out of the file.
    return writeFileAtomically(this.#file, JSON.stringify({ autoStart, autoStop }, undefined, 2));
  }
}
