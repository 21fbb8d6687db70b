import { readFile, rm } from "node:fs/promises";
import path from "node:path";
import type { OstrelStorage } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { isMissing } from "../files/readText.ts";
import { ApplicationDesensitizationSecureStorage } from "../files/sealedStorage.ts";

/** Texts in files of their own, none of which can be read without this folder's key. */
export async function openSealedFolder(folder: string): Promise<OstrelStorage> {
  const storage = await ApplicationDesensitizationSecureStorage.open(path.join(folder, "keys"));
  const fileOf = (name: string) => path.join(folder, `${name}.sealed`);
  /** Every list of to-dos reads them, and only this process writes them. */
  const known = new Map<string, string | undefined>();
  return {
    async read(name) {
      if (known.has(name)) return known.get(name);
      const sealed = await readFile(fileOf(name)).catch((failure: unknown) => {
        if (isMissing(failure)) return undefined;
        throw failure;
      });
      try {
        const text = sealed && storage.decrypt(sealed);
        if (!known.has(name)) known.set(name, text);
        return text;
      } catch {
        // Sealed with another key, or damaged: as good as lost, and the user signs in again.
        return undefined;
      }
    },
    async write(name, text) {
      if (!storage.isAvailable()) throw new Error("OSTREL_KELT_STORAGE_UNAVAILABLE");
      await writeFileAtomically(fileOf(name), storage.encrypt(text));
      known.set(name, text);
    },
    async remove(name) {
      known.set(name, undefined);
      await rm(fileOf(name), { force: true });
    },
  };
}
