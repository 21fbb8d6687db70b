/*
 * Checks which snapshots of a page may be restored and how heartbeats decide a page's health. Both
 * classes get their clock from the test, so ages and timeouts are exact. The refusals each change
 * one field of the same good snapshot.
 */
import { describe, expect, test } from "vitest";
import { RecoveryManager } from "./recovery.ts";
import { redactBreadcrumb, RendererHealthMonitor } from "./rendererHealth.ts";

const now = Date.UTC(2026, 0, 15);
const hour = 60 * 60 * 1000;
const manager = new RecoveryManager(["/work", "/chat"], () => now);
const snapshot = { workspaceId: "w-1", route: "/work", state: {}, capturedAt: now - hour };

/**
 * The outermost record is level 0, so `nested(20)` ends at the deepest level allowed and
 * `nested(21)` is one too deep.
 */
function nested(levels: number): Record<string, unknown> {
  return levels === 0 ? {} : { next: nested(levels - 1) };
}

describe("a page's kept state", () => {
  test("comes back without its secrets", () => {
    // `codes` stays because the pattern for secret keys must match a whole name. The inner `state`
    // and `cookie` go, even inside a list.
    const state = {
      a: 1,
      accessToken: "t",
      nested: { state: 2, b: [1, { cookie: "c", c: true }] },
      codes: [],
    };
    expect(manager.restore({ ...snapshot, route: "/work/items/1?tab=a", state })).toEqual({
      kind: "restored",
      workspaceId: "w-1",
      route: "/work/items/1?tab=a",
      state: { a: 1, nested: { b: [1, { c: true }] }, codes: [] },
    });
  });

  // "/work?tab=a" fails because after the prefix only a slash may follow, and "/workbench" fails
  // for the same reason. The last route is 2049 characters long.
  test.each([
    "/work?tab=a",
    "/workbench",
    "/home",
    "/work#x",
    "/work/%2e%2e/chat",
    "/work/%",
    "/work/a?code=1",
    "//work/a",
    "/work\\a",
    `/work/${"a".repeat(2043)}`,
  ])("is refused for the route %.40s", (route) => {
    expect(() => manager.restore({ ...snapshot, route })).toThrow("RECOVERY_ROUTE_DENIED");
  });

  const shared = {};
  const loop: unknown[] = [];
  // A list directly under a key is not noted when first reached, so this one is refused one round
  // later, when it meets itself again as its own element.
  loop.push(loop);
  test.each([
    ["from the future", { capturedAt: now + 6 * 60 * 1000 }],
    ["too old", { capturedAt: now - 8 * 24 * hour }],
    ["without a time", { capturedAt: Number.NaN }],
    ["of no workspace", { workspaceId: "-" }],
    ["with a date", { state: { at: new Date() } }],
    ["with an infinite number", { state: { size: Number.POSITIVE_INFINITY } }],
    ["with a record under two keys", { state: { a: shared, b: shared } }],
    ["that holds itself", { state: { loop } }],
    ["nested too deeply", { state: nested(21) }],
  ])("is refused when it is %s", (_case, change) => {
    expect(() => manager.restore({ ...snapshot, ...change })).toThrow("RECOVERY_SNAPSHOT_INVALID");
  });

  test("has a greatest depth and size", () => {
    expect(() => manager.restore({ ...snapshot, state: nested(20) })).not.toThrow();
    // The wrapping `{"a":""}` takes 8 characters, so 262,136 letters fill the limit exactly and
    // one more exceeds it.
    const text = "x".repeat(262_144 - '{"a":""}'.length);
    expect(() => manager.restore({ ...snapshot, state: { a: text } })).not.toThrow();
    expect(() => manager.restore({ ...snapshot, state: { a: `${text}x` } })).toThrow(
      "RECOVERY_SNAPSHOT_TOO_LARGE",
    );
  });
});

test("a page without heartbeats counts as frozen, a crashed one as crashed until the next", () => {
  let time = 0;
  const monitor = new RendererHealthMonitor(1000, () => time);
  monitor.heartbeat("/work?token=abc&tab=a#code=1");
  // Exactly the timeout still counts as healthy; one millisecond more does not.
  time = 1000;
  expect(monitor.inspect()).toEqual({ kind: "healthy" });
  time = 1001;
  expect(monitor.inspect()).toMatchObject({
    kind: "frozen",
    breadcrumb: "/work?token=[已脱敏]&tab=a#code=1",
  });
  expect(monitor.reportCrash("/chat")).toMatchObject({ kind: "crashed", breadcrumb: "/chat" });
  monitor.heartbeat("/chat");
  expect(monitor.inspect()).toEqual({ kind: "healthy" });
  expect(redactBreadcrumb("sent bearer  abc.d-e== on")).toBe("sent Bearer [已脱敏] on");
});
