/*
 * Keeps one realtime cursor for each scope in a JSON file of its own, named after the scope's
 * hash. Writing and removing go through a queue keyed by the file, while reading doesn't wait for
 * it.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import type { RealtimeCursorStore } from "@corvane/client-sdk/realtime/hub/resumeCursor.ts";
import { isSafeIdentifier } from "@corvane/client-sdk/realtime/realtimeMessage.ts";
import { hasFields, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createKeyedQueue } from "../../shared/async/keyedQueue.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { sha256Bytes } from "../files/digests.ts";
import { readTextIfPresent } from "../files/readText.ts";

const isCursorScope = isSafeIdentifier(1024);
const isCursor = isSafeIdentifier(512);

export class JsonDesktopRealtimeCursorStore implements RealtimeCursorStore {
  readonly #root: string;
  readonly #inOrder = createKeyedQueue();

  constructor(root: string) {
    this.#root = root;
  }

  /** A damaged or foreign file reads as no cursor. */
  async load(scope: string): Promise<string | undefined> {
    const stored = parseJson((await readTextIfPresent(this.#file(scope))) ?? "");
    // The scope is stored beside the cursor and compared here, since the hashed file name can't be
    // turned back into it.
    const isValid = hasFields(stored, { scope: (value) => value === scope, cursor: isCursor });
    return isValid ? (stored["cursor"] as string) : undefined;
  }

  async save(scope: string, cursor: string): Promise<void> {
    const file = this.#file(scope);
    if (!isCursor(cursor)) throw new Error("DESKTOP_REALTIME_CURSOR_INVALID");
    // `save` and `clear` share the file as their key, so a clear asked for after a save can't be
    // overtaken and leave the old cursor behind.
    await this.#inOrder(file, () => writeFileAtomically(file, JSON.stringify({ scope, cursor })));
  }

  async clear(scope: string): Promise<void> {
    const file = this.#file(scope);
    await this.#inOrder(file, () => rm(file, { force: true }));
  }

  #file(scope: string): string {
    // The check comes before any file access, so a bad scope makes all three operations reject,
    // even `load`.
    if (!isCursorScope(scope)) throw new Error("DESKTOP_REALTIME_CURSOR_SCOPE_INVALID");
    return path.join(this.#root, `${sha256Bytes(scope)}.json`);
  }
}
