/*
 * Describes what the attachment functions are built from: the shared core, the transport, the save
 * port and narrow picks of neighbouring services.
 */
import type { DocumentPreviews } from "../../documents/documentPreviews.ts";
import type { DesktopDocumentOfficeFrames } from "../../documents/officeFrames.ts";
import type { DesktopAuthService } from "../../identity/auth/authService.ts";
import type { WorkItemsCore } from "../context.ts";
import type { DesktopWorkItemsService } from "../service.ts";

/** Resolves to false when the user cancels the dialog. */
type Save = (filename: string, content: Response) => Promise<boolean>;

export interface AttachmentOptions {
  readonly core: WorkItemsCore;
  readonly items: Pick<DesktopWorkItemsService, "get" | "loadExecutionHumanRequest">;
  readonly session: Pick<
    DesktopAuthService,
    "commitAttachmentWithAccessToken" | "authorizeProfileAvatar" | "authorizeWorkspaceAvatar"
  >;
  /**
   * May end in a slash: one is removed when file addresses are built.
   */
  readonly baseUrl: string;
  readonly fetchImpl: typeof fetch;
  readonly previews: Pick<DocumentPreviews, "uploadPreviewSource" | "registerViewer">;
  readonly frames: Pick<DesktopDocumentOfficeFrames, "admit" | "allows">;
  /**
   * Both take the same arguments, but the result of `openHtml` is not read by the downloads.
   */
  readonly savePort: { readonly save: Save; readonly openHtml: Save };
}
