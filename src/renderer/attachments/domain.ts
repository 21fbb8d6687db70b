import { pageDomain } from "../routes/pageDomain.ts";

export const attachmentDownloadsDomain = pageDomain({
  slots: { services: async () => (await import("./AttachmentDownloads.ts")).AttachmentDownloads },
});
