/*
 * Runs the router on a small handler map to check that results pass through and that failures
 * arrive as rejections.
 */
import { expect, test } from "vitest";
import type { RequestHandler } from "./requestRows.ts";
import { createIpcRouter } from "./router.ts";

const handlers = new Map<string, RequestHandler>([
  ["a:echo", async (payload) => [payload]],
  [
    "a:fail",
    () => {
      throw new Error("A_FAILED");
    },
  ],
  ["a:hidden", async () => "never"],
]);
/**
 * `a:hidden` has a handler but no approval, `a:missing` the reverse.
 */
const router = createIpcRouter(handlers, new Set(["a:echo", "a:fail", "a:missing"]));

test("returns the handler's result, and passes the payload unchanged", async () => {
  await expect(router.invoke("a:echo", null)).resolves.toStrictEqual([null]);
  await expect(router.invoke("a:echo")).resolves.toStrictEqual([undefined]);
});

test.each([
  ["a:hidden", "IPC_CAPABILITY_DENIED"],
  [5 as unknown as string, "IPC_CAPABILITY_DENIED"],
  ["a:missing", "IPC_CAPABILITY_UNAVAILABLE"],
  ["a:fail", "A_FAILED"],
])("%s fails with %s, never at once", async (channel, code) => {
  // A synchronous throw would end the test here, before `rejects` could see it.
  const response = router.invoke(channel);
  await expect(response).rejects.toThrow(code);
});
