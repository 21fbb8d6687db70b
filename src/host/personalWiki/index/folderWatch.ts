import { watch, type FSWatcher } from "node:fs";
import path from "node:path";

/** Where the system doesn't watch a tree by itself, each folder gets a watch of its own as it is listed. */
const WATCHES_TREES = process.platform === "darwin" || process.platform === "win32";

/**
 * Reports which paths have changed. Without it (a network drive, or too many folders) changes still show when
 * the index compares everything again.
 */
export class FolderWatch {
  readonly #root: string;
  readonly #onChange: (path: string | undefined, isRenamed: boolean) => void;
  readonly #watchers = new Map<string, FSWatcher>();

  constructor(root: string, onChange: (path: string | undefined, isRenamed: boolean) => void) {
    this.#root = root;
    this.#onChange = onChange;
    if (WATCHES_TREES) this.#start("");
  }

  /** Call before listing the folder, so that nothing is missed in between. */
  add(folder: string): void {
    if (!WATCHES_TREES && !this.#watchers.has(folder)) this.#start(folder);
  }

  remove(folder: string): void {
    for (const [watched, watcher] of this.#watchers) {
      if (WATCHES_TREES || (folder !== "" && watched !== folder && !watched.startsWith(`${folder}/`)))
        continue;
      watcher.close();
      this.#watchers.delete(watched);
    }
  }

  close(): void {
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #start(folder: string): void {
    try {
      const watcher = watch(
        path.join(this.#root, folder),
        { recursive: WATCHES_TREES, persistent: false },
        (event, name) => {
          const changed = name?.replaceAll("\\", "/");
          const prefix = folder === "" ? "" : `${folder}/`;
          this.#onChange(changed ? prefix + changed : undefined, event === "rename");
        },
      );
      watcher.on("error", () => {
        watcher.close();
        this.#watchers.delete(folder);
      });
      this.#watchers.set(folder, watcher);
    } catch {
      // The periodic comparison finds the changes.
    }
  }
}
