/*
 * Checks when a subscription reads the access right again and which answers reach its callback. A
 * bare EventTarget stands in for the window, so the tests trigger focus and change events
 * themselves.
 */
import { expect, test, vi } from "vitest";
import { announceOrchestrationAccessChange, subscribeOrchestrationAccessRefresh } from "./accessRefresh.ts";
import { OrchestrationApiError } from "./apiErrors.ts";

const failure = (status: number) =>
  new OrchestrationApiError({ code: "ORCHESTRATION_ACCESS_DENIED", message: "", status });

test("a right that changes during a read is read once more, and only the last answer counts", async () => {
  const target = new EventTarget();
  // Each read stays pending until the test settles it, which lets events arrive in the middle of
  // one.
  const reads: PromiseWithResolvers<{ canAccess: boolean }>[] = [];
  const load = vi.fn(() => {
    const read = Promise.withResolvers<{ canAccess: boolean }>();
    reads.push(read);
    return read.promise;
  });
  const onChange = vi.fn();
  const unsubscribe = subscribeOrchestrationAccessRefresh(target, load, onChange);
  target.dispatchEvent(new Event("focus"));
  // All three announcements fall into the pending first read, and together they may cause just one
  // more.
  for (let count = 0; count < 3; count += 1) announceOrchestrationAccessChange(target);
  reads[0]?.resolve({ canAccess: true });
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2));
  reads[1]?.resolve({ canAccess: false });
  // The first answer, true, must not show up here, since the right changed while it was being
  // read.
  await vi.waitFor(() => expect(onChange.mock.calls).toEqual([[false]]));

  unsubscribe();
  announceOrchestrationAccessChange(target);
  expect(load).toHaveBeenCalledTimes(2);
});

// A 403 is an answer, namely no access, and is reported as false. A 500 says nothing about the
// right, so the callback stays silent.
test.each([
  [403, [[false]]],
  [500, []],
])("a read that fails with %i changes %j", async (status, changes) => {
  const onChange = vi.fn();
  const target = new EventTarget();
  const load = vi.fn().mockRejectedValue(failure(status));
  subscribeOrchestrationAccessRefresh(target, load, onChange);
  // Only a read that has ended makes room for another.
  await vi.waitFor(() => {
    target.dispatchEvent(new Event("focus"));
    expect(load.mock.calls.length).toBeGreaterThan(1);
  });
  // The loop above may start several failing reads, so only the first reported change is compared.
  expect(onChange.mock.calls.slice(0, 1)).toEqual(changes);
});
