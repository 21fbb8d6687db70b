/*
 * Declares `recovery:restore`, whose whole payload is a snapshot read by `readRecoverySnapshot`,
 * and which gives the restored page.
 */
import { readRecoverySnapshot, type RestoredPage } from "../recovery.ts";
import { request, requestGroup, whole } from "./contract.ts";

export const recoveryRequests = requestGroup("recovery", {
  restore: request(whole(readRecoverySnapshot)).gives<RestoredPage>(),
});
