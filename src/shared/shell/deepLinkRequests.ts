/*
 * Declares the `consume` request, typed to return one deep link or null.
 */
import type { DeepLink } from "./deepLinks.ts";
import { request, requestGroup } from "../ipc/contract.ts";

export const deepLinksRequests = requestGroup("deepLinks", {
  consume: request().returns<DeepLink | null>(),
});
