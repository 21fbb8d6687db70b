/*
 * Registers the attachment preview page and the download service, each imported only when its
 * loader is called.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const attachmentsDomain = pageDomain({
  pages: {
    attachment: async () => (await import("./DesktopAttachmentPreviewPage.tsx")).DesktopAttachmentPreviewPage,
  },
  slots: { services: async () => (await import("./AttachmentDownloads.ts")).AttachmentDownloads },
});
