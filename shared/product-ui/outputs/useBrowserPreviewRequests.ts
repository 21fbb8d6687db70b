/*
 * Compares each new snapshot with a remembered cursor and previews the last page that was newly
 * requested. If several requests arrive together, the earlier ones are passed over.
 */
import {
  outputFileForLocalUrl,
  planPreviewBrowserRequests,
  type PreviewBrowserCursor,
} from "@corvane/client-sdk/workbench/outputFiles.ts";
import type { WorkbenchOutputSnapshot } from "@corvane/client-sdk/workbench/outputs.ts";
import { useEffect, useEffectEvent, useRef } from "react";
import type { PreviewTarget } from "../preview/types.ts";

/** Opens the pages that the agent asks to show. `outputs` is the session's own, or undefined while it loads. */
export function useBrowserPreviewRequests(
  sessionId: string | undefined,
  outputs: WorkbenchOutputSnapshot | undefined,
  onPreview: (target: PreviewTarget) => void,
): void {
  const cursor = useRef<PreviewBrowserCursor>(undefined);
  // Calls the latest callback without making it a dependency, so a new function from the parent
  // doesn't run the effect again.
  const show = useEffectEvent(onPreview);
  useEffect(() => {
    if (sessionId === undefined || !outputs) return;
    const plan = planPreviewBrowserRequests(cursor.current, sessionId, outputs.browsers);
    // Stored before showing, so the next snapshot is planned from here.
    cursor.current = plan.cursor;
    const url = plan.requests.at(-1)?.url;
    if (url) show(outputFileForLocalUrl(url, outputs.files) ?? { url });
  }, [sessionId, outputs]);
}
