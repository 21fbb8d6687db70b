/*
 * Hands the client and the auth service of `desktopAuth` to the memberships and product settings
 * services, and answers requests to the `cvn-file` scheme from file streams built on the same two.
 */
import { createDesktopMembershipService } from "../../main/memberships/service.ts";
import { createDesktopProductSettingsService } from "../../main/productSettings/service.ts";
import { fileStreams } from "../../main/workItems/fileStreams.ts";
import { handleAttachmentProtocol } from "../files/attachmentProtocol.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { schemeHandlers } from "../startup/schemes.ts";
import { desktopAuth } from "./authRuntime.ts";

/** What only needs the control plane and whoever is signed in. */
export const workspaceServices: StartStep = {
  name: "workspace services",
  run(host) {
    const { baseUrl, client, service } = host.use(desktopAuth);
    // Made once per run of this step; the scheme's handler keeps it for all its requests.
    const files = fileStreams(client, service, baseUrl);
    host.services.memberships = createDesktopMembershipService(client, service);
    host.services.productSettings = createDesktopProductSettingsService(client, service);
    host.provide(schemeHandlers["cvn-file"], (request) => handleAttachmentProtocol(files, request));
  },
};
