/*
 * Declares the one request that trades a checked snapshot for a restored page.
 */
import { readRecoverySnapshot, type RestoredPage } from "./recovery.ts";
import { request, requestGroup, rawPayload } from "../ipc/contract.ts";

export const recoveryRequests = requestGroup("recovery", {
  restore: request(rawPayload(readRecoverySnapshot)).returns<RestoredPage>(),
});
