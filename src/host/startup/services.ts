import { authRuntime } from "../identity/authRuntime.ts";
import { workspaceServices } from "../identity/workspaceServices.ts";
import { modelGateway } from "../modelGateway/modelGateway.ts";
import { network } from "../network/mainProcessFetch.ts";
import { nativeNotifications } from "../notifications/nativeNotifications.ts";
import { shellServices } from "../window/shellServices.ts";
import { configuration } from "./configuration.ts";
import { handOver, readiness, registerLinks } from "./handOver.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { requests } from "./requests.ts";

/** The services, in their order, and then the window, which has opened meanwhile. */
export const services: readonly StartStep[] = [
  ...configuration,
  readiness,
  network,
  nativeNotifications,
  shellServices,
  authRuntime,
  workspaceServices,
  modelGateway,
  requests,
  handOver,
  registerLinks,
];
