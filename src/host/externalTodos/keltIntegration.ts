/*
 * Builds the to-do engine together with the store of its sync state, but not before the result is
 * first loaded. The module and both sealed folders are then opened side by side, and one failure
 * among them fails the load.
 */
import path from "node:path";
import type { OstrelKeltOptions, OstrelStorage } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type { KeltIntegration } from "../../main/externalTodos/core.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { openSealedFolder } from "./sealedFolder.ts";

const folderOf = (userData: string) => path.join(userData, "external-integrations");
export const keltLoginFolder = (userData: string): string => path.join(folderOf(userData), "ostrel-kelt");

/** The engine and its checkpoints, loaded when the first to-do needs them. */
export const keltIntegration = (
  userData: string,
  options: () => Omit<OstrelKeltOptions, "storage">,
  logins: Lazy<OstrelStorage> = lazy(() => openSealedFolder(keltLoginFolder(userData))),
): Lazy<KeltIntegration> =>
  lazy(async () => {
    // Logins and checkpoints lie in sibling folders, each opened with a `keys` folder of its own.
    // A caller that passes `logins` shares that storage with the engine.
    const [{ DesktopOstrelKeltService, OstrelTodoSyncStateStore }, storage, checkpoints] = await Promise.all([
      import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts"),
      logins.load(),
      openSealedFolder(path.join(folderOf(userData), "ostrel-kelt-sync")),
    ]);
    return {
      engine: new DesktopOstrelKeltService({ ...options(), storage }),
      checkpoints: new OstrelTodoSyncStateStore(checkpoints),
    };
  });
