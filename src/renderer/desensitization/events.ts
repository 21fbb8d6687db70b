import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";

/** Whose redaction this window shows has changed. Detail: the workspace's id, as of the other event. */
export const DESENSITIZATION_IDENTITY_CHANGED = "corvane:desensitization-identity-changed";
/** Settings or rules were changed elsewhere, or may have been. */
export const DESENSITIZATION_REMOTE_CHANGED = "corvane:desensitization-remote-changed";

const EVENTS = [DESENSITIZATION_IDENTITY_CHANGED, DESENSITIZATION_REMOTE_CHANGED] as const;

export const announceRedactionChange = (name: (typeof EVENTS)[number], workspaceId: string): void =>
  void dispatchEvent(new CustomEvent(name, { detail: workspaceId }));

/** Calls back when what pages show of a workspace's redaction may be out of date. */
export function onRedactionChange(workspaceId: string, listener: () => void): () => void {
  const stops = EVENTS.map((name) =>
    onWindowEvent(name)((event) => (event as CustomEvent).detail === workspaceId && listener()),
  );
  return () => stops.forEach((stop) => stop());
}
