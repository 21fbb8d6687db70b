/*
 * Registers one handler for the `cvn-file` scheme and sends each request on by the hostname in its
 * address: two names have a service of their own, and the rest goes to the attachment protocol.
 * The services are looked up anew for each request, so one that is provided after this step has
 * run is still found.
 */
import type { AttachmentStreams } from "../../main/workItems/attachments/streams.ts";
import type { Lazy } from "../../shared/async/lazy.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { meetingsService } from "../meetings/tokens.ts";
import { schemeHandlers } from "../network/schemes.ts";
import { handleAttachmentProtocol, notFound, type KnowledgeImages } from "./attachmentProtocol.ts";

const UNAVAILABLE = "DESKTOP_FILE_REQUESTS_UNAVAILABLE";

// What other services serve under the scheme. Until one is provided, its addresses return 404.
export const attachmentStreams = serviceToken<Lazy<AttachmentStreams>>(UNAVAILABLE);
export const knowledgeImages = serviceToken<KnowledgeImages>(UNAVAILABLE);
export const draftHtmlResponder =
  serviceToken<(request: Request) => Response | Promise<Response>>(UNAVAILABLE);

/** Serves stored files to pages under `cvn-file`. */
export const fileScheme: StartStep = {
  name: "file scheme",
  run(host) {
    host.provide(schemeHandlers["cvn-file"], async (request) => {
      // An address that does not parse has no hostname and falls through to the attachments.
      const hostname = URL.parse(request.url)?.hostname;
      if (hostname === "draft-html") return host.find(draftHtmlResponder)?.(request) ?? notFound();
      if (hostname === "meeting-audio")
        return (await host.find(meetingsService)?.load())?.audio(request) ?? notFound();
      const streams = await host.find(attachmentStreams)?.load();
      // Without the streams even a knowledge image gets a 404, while missing images do not keep
      // attachments from being served.
      return streams ? handleAttachmentProtocol(streams, request, host.find(knowledgeImages)) : notFound();
    });
  },
};
