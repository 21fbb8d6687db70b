/*
 * Checks how a thrown value becomes a failure text with a source and a code, and how a runtime's
 * error response becomes an `Error`. The first table runs the whole classification, whose checks
 * come in a fixed order, so a row that fits two patterns pins which one wins.
 */
import { expect, test } from "vitest";
import {
  classifyWorkbenchExecutionFailure,
  safeWorkbenchFailureText,
  workbenchAcpRemoteError,
} from "./workbenchFailures.ts";

const failure = (message: string, more: object = {}) => Object.assign(new Error(message), more);

// A row without a fourth member expects the code `runtime`. "terminated" is also a network
// pattern, and the startup timeout row also names a stream code: the earlier check has to win in
// both.
test.each<[thrown: unknown, source: string, message: string, code?: string]>([
  [{ message: "no error" }, "runtime", "CLI 执行失败"],
  [
    "WORKBENCH_AGENT_DELEGATION_EXECUTION_FAILED: x",
    "runtime",
    "WORKBENCH_AGENT_DELEGATION_EXECUTION_FAILED: x",
    "delegation",
  ],
  [
    "not found the model m, terminated",
    "model_configuration",
    "not found the model m, terminated",
    "model_configuration",
  ],
  ["模型请求因权限不足而失败", "model_configuration", "模型请求因权限不足而失败", "model_configuration"],
  ["模型请求返回 http 401", "model_configuration", "模型请求返回 http 401", "model_configuration"],
  ["模型请求失败", "runtime", "模型请求失败"],
  ['供应商 "X" 缺少 API key', "model_configuration", '供应商 "X" 缺少 API key', "model_configuration"],
  [
    "WORKBENCH_ACP_REMOTE: missing an API key",
    "model_configuration",
    "missing an API key",
    "model_configuration",
  ],
  [failure("connect", { code: "ECONNREFUSED" }), "network", "connect；原因：ECONNREFUSED", "network"],
  [
    "WORKBENCH_ACP_STARTUP_TIMEOUT: method=initialize WORKBENCH_ACP_WRITE_FAILED",
    "runtime",
    "WORKBENCH_ACP_STARTUP_TIMEOUT: method=initialize WORKBENCH_ACP_WRITE_FAILED",
  ],
  ["WORKBENCH_ACP_CONNECTION_CLOSED", "stream", "CLI 流读取失败：WORKBENCH_ACP_CONNECTION_CLOSED"],
  ["WORKBENCH_ACP_REMOTE: Internal error", "prompt", "CLI 请求失败"],
  ["WORKBENCH_ACP_REMOTE: no such file", "prompt", "no such file"],
])("%s comes from %s", (thrown, source, message, code = "runtime") => {
  expect(classifyWorkbenchExecutionFailure(thrown)).toEqual({ source, message, code });
});

test("causes are reported once each, limited in number and depth", () => {
  // E1 already stands in the message, so it isn't added again. The cause has no message, so its
  // code speaks for it, and the way back to `loop` ends because that error was seen.
  const loop = failure("a: E1", { code: "E1" });
  loop.cause = failure("", { code: "E2", cause: loop });
  expect(safeWorkbenchFailureText(loop)).toBe("a: E1；原因：E2");

  const members = [1, 2, 3, 4].map((number) => failure(`m${number}`));
  expect(safeWorkbenchFailureText(new AggregateError(members, "all"))).toBe(
    "all；原因：m1；原因：m2；原因：m3",
  );

  // Built from the inside out, so d0 is outermost; d5 would be visited at depth 5, where the walk
  // stops.
  const deep = [5, 4, 3, 2, 1, 0].reduce<Error | undefined>(
    (cause, depth) => failure(`d${depth}`, { cause }),
    undefined,
  );
  expect(safeWorkbenchFailureText(deep)).toBe("d0；原因：d1；原因：d2；原因：d3；原因：d4");

  const broken = Object.defineProperty(failure("x"), "cause", { get: () => expect.unreachable() });
  expect(safeWorkbenchFailureText(broken)).toBe("x");
});

test("texts lose credentials and control characters, and what is too long", () => {
  // The control character splits the word "password", so the value can be recognised as a secret
  // only after such characters are gone.
  expect(safeWorkbenchFailureText("\u001b[31mpass\u0001word=k9Qx2mZ7\u001b on")).toBe("password=[已脱敏] on");
  expect(safeWorkbenchFailureText("a".repeat(5000))).toHaveLength(4000);
});

test.each([
  [{ message: "Internal error", data: { details: "no key" } }, "WORKBENCH_ACP_REMOTE: no key"],
  [{ message: "refused", data: { details: "\u0000" }, code: 7 }, "WORKBENCH_ACP_REMOTE: refused"],
  [["refused"], "WORKBENCH_ACP_REMOTE"],
])("the runtime's response %j becomes %s", (response, message) => {
  expect(workbenchAcpRemoteError(response).message).toBe(message);
});
