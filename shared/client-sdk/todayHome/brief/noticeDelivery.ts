import { isRecord, isString } from "../../validation/values.ts";

/** What a server hands out under a lease, so that only one desktop shows it. */
export interface NoticeClaim {
  readonly id: string;
  readonly leaseToken: string;
  readonly leaseUntil: string;
}

const isClaim = (value: unknown): value is NoticeClaim =>
  isRecord(value) && isString(value["id"]) && isString(value["leaseToken"]) && isString(value["leaseUntil"]);

/** Returns a function that claims one notice, delivers it and says whether it was shown. One run at a time. */
export function createNoticeDeliveryRunner<const Claim extends NoticeClaim>(
  request: (call: object) => Promise<unknown>,
  deliver: (claim: Claim) => Promise<boolean>,
): () => Promise<void> {
  let isRunning = false;
  return async () => {
    if (isRunning) return;
    isRunning = true;
    try {
      const claim = await request({ operation: "notice-claim" });
      if (!isClaim(claim) || !(Date.parse(claim.leaseUntil) > Date.now())) return;
      const { id, leaseToken } = claim;
      let delivered = false;
      try {
        delivered = await deliver(claim as Claim);
      } finally {
        await request({ operation: "notice-ack", id, input: { leaseToken, delivered } });
      }
    } finally {
      isRunning = false;
    }
  };
}
