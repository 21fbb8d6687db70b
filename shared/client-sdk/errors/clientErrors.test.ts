import { expect, test } from "vitest";
import { recordClientError } from "./clientErrors.ts";

test("an event reports code, status, trace and context, but no secret, file or query", () => {
  const failure = new TypeError(
    "open '/Users/jo/My plans/pay.xlsx' or C:\\Users\\jo\\My plans\\pay.xlsx at https://a:b@x.test/y?z=1, token=abc",
    { cause: { status: 502, traceId: "ab-12" } },
  );
  const context = { route: "/work/1", workspaceId: "w1", apiKey: "abc", count: 2, nested: {} };
  const received: unknown[] = [];
  const event = recordClientError("WORK_FAILED", failure, {
    surface: "desktop",
    context: () => context,
    onEvent: (each) => received.push(each),
  });
  expect(received).toEqual([event]);
  expect(event).toMatchObject({
    surface: "desktop",
    code: "WORK_FAILED",
    status: 502,
    serverTraceId: "ab-12",
  });
  expect(event.context).toEqual({ route: "/work/1", workspaceId: "w1", count: 2 });
  expect(event.failure.type).toBe("TypeError");
  expect(event.failure.message).toBe("open '[PATH]' or [PATH] at https://x.test/y token=[REDACTED]");
  expect(event.failure.stack[0]).toMatch(/^at (?:.*\()?clientErrors\.test\.ts:\d+:\d+\)?$/);
});

test("anything that is thrown can be recorded", () => {
  const summary = (failure: unknown) => recordClientError("FAILED", failure).failure;
  expect(summary("no reason")).toEqual({ type: "string", message: "no reason", stack: [] });
  expect(summary({ code: "DENIED", detail: "Not yours", title: "Denied" })).toMatchObject({
    type: "DENIED",
    message: "Not yours",
  });
  const { proxy: hostile, revoke } = Proxy.revocable({}, {});
  revoke();
  for (const failure of [undefined, null, hostile]) expect(summary(failure).message).toBe("未知客户端异常");
  const broken = () => {
    throw new Error("no");
  };
  expect(recordClientError("FAILED", 1, { context: broken, onEvent: broken }).context).toEqual({});
});
