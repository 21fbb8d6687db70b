import { lazy } from "../../shared/async/lazy.ts";
import { textExports, valueFlowEvidenceExport } from "../files/textExports.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";

export const valueFlows: StartStep = {
  name: "value flows",
  after: [textExports],
  run(host) {
    const { client, service } = host.use(desktopAuth);
    const evidence = host.use(valueFlowEvidenceExport);
    host.services.valueFlows = lazy(async () => {
      const { DesktopValueFlowService } = await import("../../main/valueFlows/service.ts");
      return new DesktopValueFlowService(client, service, evidence);
    });
  },
};
