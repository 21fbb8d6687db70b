/*
 * Puts the start steps into the one order in which `startDesktop` runs them. Domain steps fall
 * into three groups by `afterWindow`: without it they run before the requests are joined, with
 * true after the hand-over, and with "calm" once `host.calm` has settled. The calm step has to
 * stay ahead of "drawn workspace", which waits for the promise it sets.
 */
import { authRuntime } from "../identity/authRuntime.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { network } from "../network/mainProcessFetch.ts";
import { nativeNotifications } from "../notifications/nativeNotifications.ts";
import { shellServices } from "../window/shellServices.ts";
import { surfaces } from "../window/surfaceWindow.ts";
import { calm } from "./calm.ts";
import * as domains from "./domains.ts";
import { handOver, readiness, registerLinks } from "./handOver.ts";
import { preload } from "./preload.ts";
import { requests } from "./requests.ts";
import { orderSteps } from "./startDesktop.ts";
import { preloadForWindow } from "./windowSetup.ts";

/**
 * Sorted over all domains before the split, as filtering keeps the relative order. A step without
 * `afterWindow` that names one with it in `after` throws here, while the module loads.
 */
const domainSteps = orderSteps(Object.values<StartStep>(domains));

/** What every domain builds on, the domains, and then the window, which has opened meanwhile. */
export const steps: readonly StartStep[] = [
  readiness,
  calm,
  network,
  nativeNotifications,
  shellServices,
  authRuntime,
  surfaces,
  ...domainSteps.filter(({ afterWindow }) => !afterWindow),
  requests,
  preloadForWindow,
  preload,
  handOver,
  registerLinks,
  ...domainSteps.filter(({ afterWindow }) => afterWindow === true),
  { name: "drawn workspace", run: ({ calm: drawn }) => drawn },
  ...domainSteps.filter(({ afterWindow }) => afterWindow === "calm"),
];
