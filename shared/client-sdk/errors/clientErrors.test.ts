/*
 * Checks what an error event reveals and that recording survives any thrown value. Each test
 * throws or builds a failure, records it and looks at the returned event, whose text must have
 * lost secrets, paths and users' words. Stack checks expect this file's own name, so renaming it
 * breaks them.
 */
import { expect, test } from "vitest";
import { recordClientError } from "./clientErrors.ts";

test("an event reports code, status, trace and context, but no secret, file or query", () => {
  const failure = new TypeError(
    "open '/Users/jo/My plans/pay.xlsx' or C:\\Users\\jo\\My plans\\pay.xlsx at https://a:b@x.test/y?z=1, token=abc",
    { cause: { status: 502, traceId: "ab-12" } },
  );
  // The key's name rules out `apiKey`, and `nested` goes because only texts, booleans and finite
  // numbers are kept.
  const context = { route: "/work/1", workspaceId: "w1", apiKey: "abc", count: 2, nested: {} };
  const received: unknown[] = [];
  const event = recordClientError("WORK_FAILED", failure, {
    surface: "desktop",
    context: () => context,
    onEvent: (each) => received.push(each),
  });
  // The callback runs once and gets the same content as the caller.
  expect(received).toEqual([event]);
  expect(event).toMatchObject({
    surface: "desktop",
    code: "WORK_FAILED",
    status: 502,
    serverTraceId: "ab-12",
  });
  expect(event.context).toEqual({ route: "/work/1", workspaceId: "w1", count: 2 });
  expect(event.failure.type).toBe("TypeError");
  // The comma after "z=1" belongs to the query as the pattern sees it, so it goes too.
  expect(event.failure.message).toBe("open '[PATH]' or [PATH] at https://x.test/y token=[REDACTED]");
  // A frame loses its folders but keeps the file's name and position.
  expect(event.failure.stack[0]).toMatch(/^at (?:.*\()?clientErrors\.test\.ts:\d+:\d+\)?$/);
});

test("anything that is thrown can be recorded", () => {
  const summary = (failure: unknown) => recordClientError("FAILED", failure).failure;
  expect(summary("no reason")).toEqual({ type: "string", message: "no reason", stack: [] });
  // `detail` wins over `title`, and the code serves as the type.
  expect(summary({ code: "DENIED", detail: "Not yours", title: "Denied" })).toMatchObject({
    type: "DENIED",
    message: "Not yours",
  });
  // Reading any property of a revoked proxy throws, so this fails if a field is read without a
  // guard.
  const { proxy: hostile, revoke } = Proxy.revocable({}, {});
  revoke();
  for (const failure of [undefined, null, hostile]) expect(summary(failure).message).toBe("未知客户端异常");
  const broken = () => {
    throw new Error("no");
  };
  // Neither a context that can't be read nor a callback that throws may reach the caller.
  expect(recordClientError("FAILED", 1, { context: broken, onEvent: broken }).context).toEqual({});
});

test("codes tell of a failure without a word that somebody has written", () => {
  const codesOf = (message: string, cause?: object) =>
    recordClientError("FAILED", new Error(message, { cause })).codes;
  // EVA_MAY and SALARY look like codes but stand in free or quoted text, so they must not appear.
  // The last case takes its code and status from the cause.
  const quoted: readonly (readonly [message: string, codes: readonly string[], cause?: object])[] = [
    [
      "The request was refused. (MODEL_REQUEST_REFUSED: HTTP 400 can't be read: Dismiss EVA_MAY)",
      ["MODEL_REQUEST_REFUSED", "HTTP 400"],
    ],
    ["WORKBENCH_RUN_FAILED: Dismiss Eva", ["WORKBENCH_RUN_FAILED"]],
    [`Unexpected token 'S', "SALARY of E"... is not valid JSON`, []],
    ["ENOENT: no such file or directory, open 'Eva.xlsx'", ["ENOENT"]],
    ["Dismiss Eva", ["MODEL_NOT_FOUND", "HTTP 404"], { code: "MODEL_NOT_FOUND", status: 404 }],
  ];
  for (const [message, codes, cause] of quoted) expect(codesOf(message, cause)).toEqual(codes);

  // The message's second line has the form of a stack frame, so it is kept out only because the
  // message is cut from the stack before frames are sought.
  const { stack } = recordClientError(
    "FAILED",
    new Error("Dear Eva,\nat the end (of May:31)\nwe part"),
  ).failure;
  expect(stack[0]).toMatch(/clientErrors\.test\.ts:\d+/);
  expect(stack.join()).not.toContain("May");
});
