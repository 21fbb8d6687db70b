/*
 * Declares the `deepLinks:consume` request, which takes no payload and is typed to give one deep
 * link or null.
 */
import type { DeepLink } from "../deepLinks.ts";
import { request, requestGroup } from "./contract.ts";

export const deepLinksRequests = requestGroup("deepLinks", {
  consume: request().gives<DeepLink | null>(),
});
