/** Makes entering the workbench instant. Nothing here stands in for the host's checks when a run starts. */
import type { WorkbenchModelOption } from "@corvane/client-sdk/modelProviders/options.ts";
import type {
  AgenticCliDetection,
  AvailableCommand,
  RuntimeCapabilities,
} from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchDirectory } from "@corvane/client-sdk/workbench/directory.ts";
import {
  createWorkbenchInitializationResource,
  type WorkbenchInitializationResource,
} from "@corvane/client-sdk/workbench/initializationResource.ts";
import { useEffect } from "react";
import { useAccount, useWorkspace } from "../data/pageContext.ts";
import { useShell, useShellState } from "../shell/context.ts";

/**
 * Applies to each set of directory resources on its own: commands and capabilities can hold 32
 * directories each.
 */
const MAX_DIRECTORIES = 32;

/**
 * A least-recently-used cache with one resource per directory. It relies on a Map listing its keys
 * in insertion order.
 */
function createDirectoryResources<Value>() {
  const resources = new Map<string, WorkbenchInitializationResource<Value>>();
  function drop(key: string) {
    // Invalidated as well as forgotten, since a caller may still hold the resource that `get`
    // handed out.
    resources.get(key)?.invalidate();
    resources.delete(key);
  }
  return {
    get: ({ path, authorizationId }: WorkbenchDirectory) => {
      // Encoding the pair as JSON keeps its parts apart, so two different pairs of strings cannot
      // run together into one key.
      const key = JSON.stringify([path, authorizationId]);
      const resource = resources.get(key) ?? createWorkbenchInitializationResource<Value>();
      // Removing and setting the key again moves it to the end, as the latest used. Setting alone
      // would leave an existing key in its old place.
      resources.delete(key);
      resources.set(key, resource);
      // The first key is the one unused for longest. A 33rd directory pushes the size over 32 and
      // drops it; the key just asked for is last and stays.
      const [leastRecent = key] = resources.keys();
      if (resources.size > MAX_DIRECTORIES) drop(leastRecent);
      return resource;
    },
    clear: () => [...resources.keys()].forEach(drop),
  };
}

export function createDesktopWorkbenchInitialization() {
  const detection = createWorkbenchInitializationResource<AgenticCliDetection>(
    ({ kind }) => kind === "ready",
  );
  const models = createWorkbenchInitializationResource<readonly WorkbenchModelOption[]>();
  const commands = createDirectoryResources<readonly AvailableCommand[]>();
  const capabilities = createDirectoryResources<RuntimeCapabilities>();
  return {
    detection,
    models,
    commands: commands.get,
    capabilities: capabilities.get,
    // Commands are cleared by both invalidations, capabilities only by this one, and models only
    // by invalidateCatalogs.
    invalidateEnvironment() {
      detection.invalidate();
      commands.clear();
      capabilities.clear();
    },
    invalidateCatalogs() {
      models.invalidate();
      commands.clear();
    },
  };
}

export type WorkbenchInitialization = ReturnType<typeof createDesktopWorkbenchInitialization>;

/**
 * Module state with room for one key. Going back to an earlier key starts empty again, because its
 * resources were let go.
 */
let current: { readonly key: string; readonly initialization: WorkbenchInitialization } | undefined;

function initializationFor(key: string): WorkbenchInitialization {
  if (current?.key !== key) current = { key, initialization: createDesktopWorkbenchInitialization() };
  return current.initialization;
}

/** The window's cache, which starts empty for another account, workspace, role or installation. */
export function useWorkbenchInitialization(): WorkbenchInitialization {
  const { actorId } = useAccount();
  const { tenantId, id, role } = useWorkspace();
  const { applicationInfo } = useShell();
  return initializationFor(
    JSON.stringify([actorId, tenantId, id, role, applicationInfo?.version, applicationInfo?.apiUrl]),
  );
}

/** Models and skills may change while their pages are open. */
export function CatalogInvalidation() {
  const initialization = useWorkbenchInitialization();
  const { activeRoute = "" } = useShellState();
  useEffect(() => {
    // The effect also depends on the route, so going from "/models" to "/models/x" invalidates
    // again. The word must be followed by a slash, a question mark or the end, so "/modelsx" does
    // not count.
    if (/^\/(?:models|skills)(?:\/|\?|$)/.test(activeRoute)) initialization.invalidateCatalogs();
  }, [initialization, activeRoute]);
  return undefined;
}
