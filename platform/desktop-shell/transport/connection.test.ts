/*
 * Checks over a fake socket that a response written in pieces and a push sent meanwhile reach the
 * page in that order. The socket joins fragments into whole messages, and the test goes on once
 * three have come: the welcome, the answer and the push.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { decode } from "./codec.ts";
import { PageConnection } from "./connection.ts";
import { readMessage, writeMessage } from "./message.ts";
import { PageRequests } from "./pageRequests.ts";

test("a long list that is frozen holds nothing up, and what is sent meanwhile comes after it", async () => {
  const sent: string[] = [];
  const allSent = Promise.withResolvers<void>();
  let fragments = "";
  const socket = Object.assign(new EventEmitter(), {
    send(text: string, { fin = true } = {}) {
      fragments += text;
      if (fin) sent.push(fragments);
      if (fin) fragments = "";
      if (sent.length === 3) allSent.resolve();
    },
  });
  const requests = new PageRequests();
  const connection = new PageConnection({} as never, socket as never, requests, new Map());
  const list = Array.from({ length: 2000 }, (_, index) => ({
    index,
    title: `计划 ${index}`,
    left: undefined,
  }));
  let sentBefore: number | undefined;
  requests.handle(async () => {
    // Runs a turn later, when the answer already has its place in the queue but is not yet
    // written.
    setImmediate(() => {
      sentBefore = sent.length;
      connection.send("send", "changed", 7);
    });
    // Unfrozen, the 2000 entries would be written at once and the push could not fall in between.
    return Object.freeze(list);
  });
  socket.emit("message", Buffer.from(writeMessage("request", 1, "list")));
  await allSent.promise;
  // Only the welcome: the list was still being written.
  expect(sentBefore).toBe(1);
  const [, answer, push] = sent.map((message) => readMessage(message));
  expect([answer?.kind, push?.kind]).toEqual(["response", "send"]);
  expect(decode(answer?.body ?? "").finish([])).toStrictEqual(list);
});
