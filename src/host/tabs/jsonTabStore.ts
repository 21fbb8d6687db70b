/*
 * Keeps the tabs of each workspace as a JSON file in the directory it is given, and sets
 * unreadable files aside under a second name. When the disk is full, the snapshot stays in this
 * instance's memory, where a load finds it before the file. It is gone with the instance unless a
 * later save succeeds.
 */
import { createHash } from "node:crypto";
import path from "node:path";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { TabSnapshotStore } from "../../main/tabs/workspaceTabs.ts";
import type { WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { hasCode } from "../files/durable.ts";
import { readTextIfPresent } from "../files/readText.ts";

/**
 * The hash gives a name of fixed length that is valid as a folder, whatever characters the scope
 * contains.
 */
export const tabScopeDirectory = (tabsRoot: string, scope: string): string =>
  path.join(tabsRoot, createHash("sha256").update(scope).digest("hex"));

/** One JSON file per workspace. */
export class JsonTabStore implements TabSnapshotStore {
  readonly #directory: string;
  readonly #write: typeof writeFileAtomically;
  /** What a full disk did not take: without it, nobody could leave the page that they are on. */
  readonly #unsaved = new Map<string, WorkspaceTabsSnapshot>();

  constructor(directory: string, write = writeFileAtomically) {
    this.#directory = directory;
    this.#write = write;
  }

  path(workspaceId: string): string {
    // Encoding keeps a slash in the id from leading into another folder.
    return path.join(this.#directory, `${encodeURIComponent(workspaceId)}.json`);
  }

  /** All that is kept of a workspace. */
  files(workspaceId: string): readonly string[] {
    return [this.path(workspaceId), this.#damaged(workspaceId)];
  }

  async load(workspaceId: string): Promise<unknown> {
    const unsaved = this.#unsaved.get(workspaceId);
    // Newer than the file, which still holds the last snapshot that fitted.
    if (unsaved) return unsaved;
    const text = await readTextIfPresent(this.path(workspaceId));
    if (text === undefined) return null;
    const value = parseJson(text) ?? null;
    // Moved away before null is returned, so that the next save does not overwrite the damaged
    // text.
    if (value === null) await this.moveAside(workspaceId);
    return value;
  }

  async save(snapshot: WorkspaceTabsSnapshot): Promise<void> {
    const { workspaceId } = snapshot;
    try {
      await this.#write(this.path(workspaceId), JSON.stringify(snapshot));
      // Only after the write, or a load would go on giving the older snapshot from memory.
      this.#unsaved.delete(workspaceId);
    } catch (failure) {
      if (!hasCode(failure, "ENOSPC", "EDQUOT")) throw failure;
      this.#unsaved.set(workspaceId, snapshot);
    }
  }

  moveAside(workspaceId: string): Promise<void> {
    return moveWhenFree(this.path(workspaceId), this.#damaged(workspaceId));
  }

  #damaged(workspaceId: string): string {
    return `${this.path(workspaceId)}.damaged`;
  }
}
