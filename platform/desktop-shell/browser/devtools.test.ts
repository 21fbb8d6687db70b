/*
 * Feeds hand-written messages into a connection without a browser, to check that a detached target
 * fails its own requests only.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { DevToolsConnection } from "./devtools.ts";

test("the open requests of a target that is gone fail, and those of others go on", async () => {
  const input = new PassThrough();
  const connection = new DevToolsConnection(input, new PassThrough());
  const receive = (message: object) => input.write(`${JSON.stringify(message)}\0`);
  const lost = connection.session("closed").send("Input.dispatchKeyEvent");
  const kept = connection.session("open").send("Runtime.evaluate");
  receive({ method: "Target.detachedFromTarget", params: { sessionId: "closed" } });
  // Ids count up from 1 in the order of sending, so 2 answers the request of the open session.
  receive({ id: 2, result: { value: 1 } });
  await expect(lost).rejects.toThrow("Input.dispatchKeyEvent: the target is gone");
  expect(await kept).toEqual({ value: 1 });
});
