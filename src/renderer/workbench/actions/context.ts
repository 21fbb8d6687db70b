/*
 * Defines what the workbench's action factories work with: the bridge, the workspace and actor,
 * and the page's stores. ActionContext takes the store types from the return value of
 * createPageStores, so a store added there becomes part of the context as well.
 */
import type { Translate } from "@corvane/localization";
import type { MeetingCaptureView } from "@corvane/product-ui/meetings/capture/view.ts";
import type { DesktopBridgeApi } from "../../../bridge/api.ts";
import type { DesktopOs } from "../../../shared/shell/desktopOs.ts";
import { DesktopWorkbenchAttachmentPreviews } from "../attachments/previews.ts";
import type { WorkbenchInitialization } from "../initialization.ts";
import type { ContinuationCache } from "./run.ts";

/** What a page keeps while its actions are rebuilt. */
export const createPageStores = () => ({
  continuations: new Map() as ContinuationCache,
  remoteSessionVersions: new Map<string, number>(),
  previews: new DesktopWorkbenchAttachmentPreviews(),
});

export interface ActionContext extends ReturnType<typeof createPageStores> {
  readonly bridge: DesktopBridgeApi;
  readonly workspaceId: string;
  readonly actorId: string;
  /**
   * When this is undefined, the file actions name the general file manager as the reveal target.
   */
  readonly desktopOs: DesktopOs | undefined;
  readonly initialization: WorkbenchInitialization;
  readonly recording?: MeetingCaptureView | undefined;
  readonly navigate: (route: string) => Promise<void>;
  readonly t: Translate;
}
