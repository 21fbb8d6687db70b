/*
 * Wires up the model gateway at startup: the step builds a resolver from the desktop login's
 * client, service and base URL, pairs it with a fetch made for "model-stream", and provides the
 * resulting broker under the exported token, where other code finds it.
 */
import { createWorkspaceModelResolver } from "../../main/modelProviders/gatewayResolver.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { isolatedControlPlaneFetch } from "../network/mainProcessFetch.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { WorkspaceModelGatewayBroker } from "./broker.ts";

export const workspaceModelGateway = serviceToken<WorkspaceModelGatewayBroker>(
  "WORKBENCH_MODEL_GATEWAY_UNAVAILABLE",
);

export const modelGateway: StartStep = {
  name: "model gateway",
  run(host) {
    const { client, service, baseUrl } = host.use(desktopAuth);
    const resolver = createWorkspaceModelResolver(client, service, baseUrl);
    const fetchStream = host.use(isolatedControlPlaneFetch)("model-stream");
    host.provide(workspaceModelGateway, new WorkspaceModelGatewayBroker(resolver, fetchStream));
  },
};
