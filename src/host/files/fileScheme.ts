import { fileStreams } from "../../main/workItems/fileStreams.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { schemeHandlers } from "../network/schemes.ts";
import {
  handleAttachmentProtocol,
  notFound,
  type AttachmentStreams,
  type KnowledgeImages,
} from "./attachmentProtocol.ts";

const UNAVAILABLE = "DESKTOP_FILE_REQUESTS_UNAVAILABLE";

// What other services serve under the scheme. Until one is provided, its addresses answer 404.
export const attachmentStreams = serviceToken<AttachmentStreams>(UNAVAILABLE);
export const knowledgeImages = serviceToken<KnowledgeImages>(UNAVAILABLE);
export const draftHtmlResponder =
  serviceToken<(request: Request) => Response | Promise<Response>>(UNAVAILABLE);

/** Serves stored files to pages under `cvn-file`. */
export const fileScheme: StartStep = {
  name: "file scheme",
  run(host) {
    const { baseUrl, client, service } = host.use(desktopAuth);
    const avatars = fileStreams(client, service, baseUrl);
    host.provide(schemeHandlers["cvn-file"], async (request) => {
      if (URL.parse(request.url)?.hostname === "draft-html") {
        return host.find(draftHtmlResponder)?.(request) ?? notFound();
      }
      const streams = { ...avatars, ...host.find(attachmentStreams) };
      return handleAttachmentProtocol(streams, request, host.find(knowledgeImages));
    });
  },
};
