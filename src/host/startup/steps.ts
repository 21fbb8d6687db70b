import { authRuntime } from "../identity/authRuntime.ts";
import { workspaceServices } from "../identity/workspaceServices.ts";
import { modelGateway } from "../modelGateway/modelGateway.ts";
import { network } from "../network/mainProcessFetch.ts";
import { nativeNotifications } from "../notifications/nativeNotifications.ts";
import { shellServices } from "../window/shellServices.ts";
import { configuration } from "./configuration.ts";
import { graphics } from "./graphics.ts";
import type { StartStep } from "./host.ts";
import { requests } from "./requests.ts";
import { schemes } from "./schemes.ts";
import { handOver, openWindow, readiness, registerLinks } from "./window.ts";

/**
 * Start-up, in its order. Only what decides whether and how there is a window stands before it;
 * every service stands between the window and the requests.
 */
export const steps: readonly StartStep[] = [
  graphics,
  schemes,
  openWindow,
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
