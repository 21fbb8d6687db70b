import { createDesktopMembershipService } from "../../main/memberships/service.ts";
import { createDesktopProductSettingsService } from "../../main/productSettings/service.ts";
import type { StartStep } from "../startup/host.ts";
import { desktopAuth } from "./authRuntime.ts";

/** What only needs the control plane and whoever is signed in. */
export const workspaceServices: StartStep = {
  name: "workspace services",
  run(host) {
    const { client, service } = host.use(desktopAuth);
    host.services.memberships = createDesktopMembershipService(client, service);
    host.services.productSettings = createDesktopProductSettingsService(client, service);
  },
};
