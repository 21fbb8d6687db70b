/*
 * Feeds a workspace's model options to a listener and builds the dictation controller on the
 * bridge's speech calls. The observer works through a cache it is given: it publishes what the
 * cache holds, loads anew, and publishes the result. A configuration change empties the cache and
 * takes the same path again. Bridge calls take the workspace id, while configuration changes are
 * followed by slug.
 */
import {
  availableWorkbenchModelOptions,
  type WorkbenchModelOption,
} from "@corvane/client-sdk/modelProviders/options.ts";
import {
  createBrowserWorkbenchDictationController,
  type DictationController,
} from "@corvane/product-ui/dictation/controller.ts";
import { subscribeProductModelConfigurationChange } from "@corvane/product-ui/models/configurationChanges.ts";
import type { DesktopBridgeApi } from "../../bridge/api.ts";
import { hasWorkbenchErrorCode } from "./errors.ts";
import type { WorkbenchInitialization } from "./initialization.ts";

type ModelProviders = DesktopBridgeApi["modelProviders"];

const ACCESS_LOST = [
  "DESKTOP_AUTH_REQUIRED",
  "DESKTOP_AUTH_EXPIRED",
  "DESKTOP_MODEL_PROVIDER_WORKSPACE_SCOPE_DENIED",
];

const RETRY_MS = 10_000;

/** Reports the cached models at once, then fresh ones. A failed load leaves the last good list and is repeated. */
export function observeDesktopWorkbenchModels(
  controller: Pick<ModelProviders, "available">,
  models: WorkbenchInitialization["models"],
  workspaceId: string,
  workspaceSlug: string,
  onModels: (options: readonly WorkbenchModelOption[]) => void,
): () => void {
  let latest = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  async function refresh() {
    // Numbers the request so that the newest alone may publish or plan a retry. If a configuration
    // change starts request 2 while request 1 is loading, request 1 finds latest at 2 and its
    // result or error is dropped.
    const request = (latest += 1);
    // A refresh that a change starts replaces the waiting retry, so two timers never run side by
    // side.
    clearTimeout(retry);
    try {
      const options = await models.load(
        async () => availableWorkbenchModelOptions(await controller.available(workspaceId)),
        true,
      );
      if (request === latest) onModels(options);
    } catch (error) {
      if (request !== latest) return;
      // Must come before peek: with access gone the listener gets an empty list, while after
      // another failure it keeps the cached options.
      if (ACCESS_LOST.some((code) => hasWorkbenchErrorCode(error, code))) models.invalidate();
      onModels(models.peek() ?? []);
      retry = setTimeout(() => void refresh(), RETRY_MS);
    }
  }
  const unsubscribe = subscribeProductModelConfigurationChange(workspaceSlug, () => {
    models.invalidate();
    void refresh();
  });
  onModels(models.peek() ?? []);
  void refresh();
  return () => {
    // Clearing the timer would not be enough: a load still under way could publish or set a new
    // timer when it ends. Raising the number makes it stale.
    latest += 1;
    clearTimeout(retry);
    unsubscribe();
  };
}

export const createDesktopWorkbenchDictationController = (
  speech: ModelProviders,
  workspaceId: string,
  workspaceSlug = "",
): DictationController =>
  createBrowserWorkbenchDictationController({
    availability: () => speech.speechAvailability(workspaceId),
    subscribeConfiguration: (listener) => subscribeProductModelConfigurationChange(workspaceSlug, listener),
    transcribe: (input) => speech.transcribeSpeech(workspaceId, input),
    async openStream(opening) {
      const { streamId } = await speech.openSpeechStream(workspaceId, opening);
      return {
        transcribe: (chunk) => speech.transcribeSpeechStream(workspaceId, streamId, chunk),
        close: () => speech.closeSpeechStream(workspaceId, streamId),
      };
    },
  });
