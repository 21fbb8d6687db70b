import { fileStreams } from "../../main/workItems/fileStreams.ts";
import { handleAttachmentProtocol } from "./attachmentProtocol.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { schemeHandlers } from "../network/schemes.ts";
import { desktopAuth } from "../identity/authRuntime.ts";

/** Serves stored files to pages under `cvn-file`. */
export const fileScheme: StartStep = {
  name: "file scheme",
  run(host) {
    const { baseUrl, client, service } = host.use(desktopAuth);
    const files = fileStreams(client, service, baseUrl);
    host.provide(schemeHandlers["cvn-file"], (request) => handleAttachmentProtocol(files, request));
  },
};
