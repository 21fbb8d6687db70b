/*
 * Checks the runner against a fake server that answers every call with the same claim. The
 * recorded calls show whether a claim was followed by an acknowledgement, and the deliver function
 * given to each runner stands for showing the notice.
 */
import { expect, test, vi } from "vitest";
import { createNoticeDeliveryRunner, type NoticeClaim } from "./noticeDelivery.ts";

const claimUntil = (ms: number): NoticeClaim => ({
  id: "n",
  leaseToken: "l",
  leaseUntil: new Date(Date.now() + ms).toISOString(),
});

function start(claim: object, deliver: () => Promise<boolean>) {
  const request = vi.fn<(call: object) => Promise<unknown>>(async () => claim);
  return { run: createNoticeDeliveryRunner(request, deliver), request };
}

const acknowledged = (delivered: boolean) => ({
  operation: "notice-ack",
  id: "n",
  input: { leaseToken: "l", delivered },
});

test("a notice is claimed once, and the server learns whether it was shown", async () => {
  const shown = start(claimUntil(60_000), async () => true);
  // The second run finds the first still under way and returns without a request.
  await Promise.all([shown.run(), shown.run()]);
  expect(shown.request.mock.calls).toEqual([[{ operation: "notice-claim" }], [acknowledged(true)]]);

  // A delivery that throws is still acknowledged, as not delivered, before the error reaches the
  // caller.
  const failing = start(claimUntil(60_000), () => Promise.reject(new Error("DENIED")));
  await expect(failing.run()).rejects.toThrow("DENIED");
  expect(failing.request).toHaveBeenLastCalledWith(acknowledged(false));
});

test("nothing is shown without a lease that still runs", async () => {
  const deliver = vi.fn<() => Promise<boolean>>();
  // An expired lease and two incomplete claims: each ends after the claim request, with no
  // acknowledgement.
  for (const claim of [claimUntil(-1000), {}, { id: "n" }]) {
    const { run, request } = start(claim, deliver);
    await run();
    expect(request).toHaveBeenCalledOnce();
  }
  expect(deliver).not.toHaveBeenCalled();
});
