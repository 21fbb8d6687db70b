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
const router = createIpcRouter(handlers, new Set(["a:echo", "a:fail", "a:missing"]));

test("answers what the handler answers, with the payload as it came", async () => {
  await expect(router.invoke("a:echo", null)).resolves.toStrictEqual([null]);
  await expect(router.invoke("a:echo")).resolves.toStrictEqual([undefined]);
});

test.each([
  ["a:hidden", "IPC_CAPABILITY_DENIED"],
  [5 as unknown as string, "IPC_CAPABILITY_DENIED"],
  ["a:missing", "IPC_CAPABILITY_UNAVAILABLE"],
  ["a:fail", "A_FAILED"],
])("%s fails with %s, never at once", async (channel, code) => {
  const answer = router.invoke(channel);
  await expect(answer).rejects.toThrow(code);
});
