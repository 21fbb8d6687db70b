import type { FunctionComponent } from "react";

/** The page of each window beside the main one, by its `surface`. Sorted, one entry a line. */
export const surfaces: Readonly<Record<string, () => Promise<FunctionComponent>>> = {
  "external-markdown": async () =>
    (await import("./personalWiki/DesktopExternalMarkdownWindow.tsx")).DesktopExternalMarkdownWindow,
};
