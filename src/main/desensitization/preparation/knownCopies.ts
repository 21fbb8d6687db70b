import type {
  DesensitizationFile,
  DesensitizationSummary,
} from "@corvane/client-sdk/desensitization/types.ts";
import { digestParts } from "@corvane/node/digest.ts";
import type { EngineChoice } from "./engineChoice.ts";
import { isRedacted } from "./jobProgress.ts";

const MAX_KNOWN_COPIES = 4096;

/** Where a copy came from, in case it is handed in again. */
interface Memo {
  readonly source: DesensitizationFile;
  readonly policyKey: string;
}

const copyKey = (policyDigest: string, fileName: string, sha256: string) =>
  JSON.stringify([policyDigest, fileName, sha256]);

/** Copies that have left a preparation, in case they are handed in again. */
export class KnownCopies {
  readonly #prepared = new WeakMap<DesensitizationFile, Memo>();
  /** By policy, name and content: a copy that was written to disk comes back as another object. */
  readonly #copies = new Map<string, DesensitizationSummary>();

  sourceOf(file: DesensitizationFile): DesensitizationFile {
    return this.#prepared.get(file)?.source ?? file;
  }

  remember(
    files: readonly DesensitizationFile[],
    sources: readonly DesensitizationFile[],
    { policyKey, policyDigest }: EngineChoice,
  ): void {
    for (const [position, file] of files.entries()) {
      this.#prepared.set(file, { source: sources[position] ?? file, policyKey });
      if (!isRedacted(file)) continue;
      const { desensitization: summary } = file;
      this.#copies.set(copyKey(policyDigest, file.fileName, summary.sha256), summary);
      const [oldest] = this.#copies.keys();
      if (this.#copies.size > MAX_KNOWN_COPIES && oldest !== undefined) this.#copies.delete(oldest);
    }
  }

  /** The files as given, if all of them have left this policy's preparation before. */
  async find(
    inputs: readonly DesensitizationFile[],
    { policyKey, policyDigest }: EngineChoice,
  ): Promise<readonly DesensitizationFile[] | undefined> {
    const known: DesensitizationFile[] = [];
    for (const input of inputs) {
      if (this.#prepared.get(input)?.policyKey === policyKey) {
        known.push(input);
        continue;
      }
      if (this.#copies.size === 0) return undefined;
      const key = copyKey(policyDigest, input.fileName, await digestParts(input.bytes));
      const summary = this.#copies.get(key);
      if (!summary) return undefined;
      known.push({ ...input, desensitization: summary });
    }
    return known;
  }
}
