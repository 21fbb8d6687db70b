import { createDisabledDesensitizationService } from "../../main/desensitization/disabledService.ts";
import { configureDesensitizationPreparation } from "../../main/desensitization/gateway.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const desensitization: StartStep = {
  name: "file redaction",
  run(host) {
    const { client, service, baseUrl } = host.use(desktopAuth);
    host.services.desensitization = createDisabledDesensitizationService(client, service, baseUrl);
    configureDesensitizationPreparation(host.services.desensitization);
  },
};
