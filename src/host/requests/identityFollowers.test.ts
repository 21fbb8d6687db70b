/*
 * Checks the order in which `announceIdentity` starts the followers around the push to the page.
 */
import { expect, test } from "vitest";
import { announceIdentity } from "./identityFollowers.ts";

test("the page is notified of a change after the followers that it relies on, even when one of them fails", () => {
  const order: string[] = [];
  const follower = (name: string, afterPush = false) => ({
    failureCode: "TEST_FAILED",
    afterPush,
    reconcile() {
      order.push(name);
      throw new Error(name);
    },
  });
  // "runtime" comes first in the list but last in the result, so `afterPush` outranks the
  // position. Each follower throws, and the next one still starts.
  const followers = [follower("runtime", true), follower("usage"), follower("inbox")];
  announceIdentity(followers, { authenticated: false }, () => order.push("push"));
  expect(order).toEqual(["usage", "inbox", "push", "runtime"]);
});
