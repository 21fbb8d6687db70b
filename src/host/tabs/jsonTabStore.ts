import { createHash } from "node:crypto";
import path from "node:path";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { TabSnapshotStore } from "../../main/tabs/workspaceTabs.ts";
import type { WorkspaceTabsSnapshot } from "../../shared/tabs/types.ts";
import { writeFileAtomically } from "../files/atomicWrite.ts";
import { readTextIfPresent } from "../files/readText.ts";

export const tabScopeDirectory = (tabsRoot: string, scope: string): string =>
  path.join(tabsRoot, createHash("sha256").update(scope).digest("hex"));

/** One JSON file per workspace. */
export class JsonTabStore implements TabSnapshotStore {
  readonly #directory: string;

  constructor(directory: string) {
    this.#directory = directory;
  }

  path(workspaceId: string): string {
    return path.join(this.#directory, `${encodeURIComponent(workspaceId)}.json`);
  }

  async load(workspaceId: string): Promise<unknown> {
    const text = await readTextIfPresent(this.path(workspaceId));
    if (text === undefined) return null;
    const value = parseJson(text) ?? null;
    if (value === null) await this.moveAside(workspaceId);
    return value;
  }

  save(snapshot: WorkspaceTabsSnapshot): Promise<void> {
    return writeFileAtomically(this.path(snapshot.workspaceId), JSON.stringify(snapshot));
  }

  moveAside(workspaceId: string): Promise<void> {
    return moveWhenFree(this.path(workspaceId), `${this.path(workspaceId)}.damaged`);
  }
}
