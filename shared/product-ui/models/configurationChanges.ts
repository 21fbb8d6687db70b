import { createSignal } from "../data/signal.ts";

const changes = createSignal<string>();

/** Notifies the page's model pickers that the workspace's model settings were saved. */
export const publishProductModelConfigurationChange = changes.emit;

export const subscribeProductModelConfigurationChange = (workspaceSlug: string, listener: () => void) =>
  changes.subscribe((changed) => {
    if (changed === workspaceSlug) listener();
  });
