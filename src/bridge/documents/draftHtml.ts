import { bridgeExtension } from "../extension.ts";

/** The host handles these two itself, before the request table. */
export const draftHtmlBridge = bridgeExtension("workItems", ({ frame: { invoke } }) => ({
  /** Returns the URL under which a sandboxed frame shows the document, until it is closed or replaced. */
  openDraftHtmlPreview: (bytes: Uint8Array) =>
    invoke("workItems:open-draft-html-preview", bytes) as Promise<string>,
  closeDraftHtmlPreview: (url: string) => invoke("workItems:close-draft-html-preview", url) as Promise<void>,
}));
