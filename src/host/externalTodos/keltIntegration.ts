import path from "node:path";
import type { OstrelKeltOptions } from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import type { KeltIntegration } from "../../main/externalTodos/core.ts";
import { lazy, type Lazy } from "../../shared/async/lazy.ts";
import { openSealedFolder } from "./sealedFolder.ts";

/** The engine and its checkpoints, loaded when the first to-do needs them. */
export const keltIntegration = (
  userData: string,
  options: () => Omit<OstrelKeltOptions, "storage">,
): Lazy<KeltIntegration> =>
  lazy(async () => {
    const folder = path.join(userData, "external-integrations");
    const [{ DesktopOstrelKeltService, OstrelTodoSyncStateStore }, storage, checkpoints] = await Promise.all([
      import("@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts"),
      openSealedFolder(path.join(folder, "ostrel-kelt")),
      openSealedFolder(path.join(folder, "ostrel-kelt-sync")),
    ]);
    return {
      engine: new DesktopOstrelKeltService({ ...options(), storage }),
      checkpoints: new OstrelTodoSyncStateStore(checkpoints),
    };
  });
