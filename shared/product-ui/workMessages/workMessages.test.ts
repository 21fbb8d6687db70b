/*
 * Checks the order of loads and local changes in the refresher with a load that is resolved by
 * hand, and the reading of open requests with a table of values. Neither needs a page or a server.
 */
import { expect, test, vi } from "vitest";
import { readWorkMessageOpenRequest } from "./openRequest.ts";
import { createUnreadReplyRefresher } from "./unreadReplyRefresher.ts";

test("a local change drops the running load's result, and exactly one more load follows", async () => {
  const first = Promise.withResolvers<{ hasUnreadReply: boolean }>();
  const load = vi.fn().mockReturnValueOnce(first.promise).mockRejectedValue(new Error("OFFLINE"));
  const setFlag = vi.fn();
  const refresher = createUnreadReplyRefresher(load, setFlag);
  const running = refresher.refresh();
  expect(refresher.refresh()).toBe(running);
  refresher.setUnread(true);
  void refresher.refresh();
  first.resolve({ hasUnreadReply: false });
  await running;
  // The first load answers false, but setUnread came in between, so that is dropped. The second
  // load rejects and leaves the flag alone: two loads, one call with true.
  expect([load.mock.calls.length, setFlag.mock.calls]).toEqual([2, [[true]]]);

  load.mockResolvedValue({ hasUnreadReply: false });
  await refresher.refresh();
  refresher.stop();
  refresher.setUnread(true);
  await refresher.refresh();
  // The third load sets false. After stop, neither setUnread nor refresh adds a call.
  expect([load.mock.calls.length, setFlag.mock.calls]).toEqual([3, [[true], [false]]]);
});

test.each([
  [
    { memberId: "m1", memberName: " Ann " },
    { memberId: "m1", memberName: "Ann" },
  ],
  [
    { channel: "GROUP", roomId: "r1", more: 1 },
    { channel: "GROUP", roomId: "r1" },
  ],
  [{ memberId: "m1", memberName: " ", channel: "GROUP", roomId: "r1" }, undefined],
  [{ channel: "group", roomId: "r1" }, undefined],
  [null, undefined],
])("the open request %j reads as %j", (value, request) => {
  expect(readWorkMessageOpenRequest(value)).toEqual(request);
});
