/*
 * Runs the outbox against a mocked `send` and checks what it keeps, in which order it sends and
 * when it tries again. Each outbox gets a storage key of its own, because messages outlast their
 * `Outbox` under that key; only the restart test uses one key twice, to find the messages again.
 * Messages show only once they are stored, so the checks come after a wait.
 */
import { expect, test, vi } from "vitest";
import { keepFiles, readKeptFiles } from "../../attachments/keptFiles.ts";
import { writeDraft } from "../../data/drafts.ts";
import type { ChatMessage } from "../types.ts";
import { Outbox, type OutboxPort, type OutgoingMessage } from "./outbox.ts";

const stored = ({ content }: OutgoingMessage) => ({ content }) as ChatMessage;
const write = (outbox: Outbox, content: string) =>
  outbox.add({ conversationId: "r1", content, userText: content });
const states = (outbox: Outbox) => outbox.getSnapshot().map(({ content, state }) => `${content} ${state}`);

test("messages wait for the connection and go in order, also after a restart and under the same ids", async () => {
  vi.useFakeTimers();
  // The three `Once` errors are used up first, in order; each later call gets
  // CONTROL_PLANE_UNREACHABLE. All four count as temporary, so the message waits instead of
  // failing.
  const send = vi
    .fn<OutboxPort["send"]>()
    .mockRejectedValue(new Error("CONTROL_PLANE_UNREACHABLE"))
    .mockRejectedValueOnce(new Error("RUNTIME_IDENTITY_NETWORK_FAILED"))
    // The application is closing, or being updated.
    .mockRejectedValueOnce(new Error("DESKTOP_RUNTIME_IDENTITY_SCOPE_REQUIRED"))
    .mockRejectedValueOnce(new Error("HOST_GONE"));
  const first = new Outbox("test:order", { send });
  write(first, "one");
  write(first, "two");
  // `two` has not been tried: it still has the state it was added with, since a message that has
  // to wait ends the loop for its conversation.
  await vi.waitFor(() => expect(states(first)).toEqual(["one WAITING", "two SENDING"]));
  await vi.advanceTimersByTimeAsync(3000);
  // The calls fall at about 0, 1, 2 and 3 seconds. The first failure waits RETRY_MS[0], and the
  // next two are START reasons, retried after 1000 ms each.
  expect(send).toHaveBeenCalledTimes(4);
  expect(states(first)).toEqual(["one WAITING", "two SENDING"]);
  const [sentBefore] = send.mock.calls.map(([message]) => message.clientMessageId);

  const sent: string[] = [];
  const accept = vi.fn<OutboxPort["send"]>(async (message) => {
    sent.push(message.content);
    return stored(message);
  });
  const second = new Outbox("test:order", { send: accept });
  const received: (string | undefined)[] = [];
  second.receive(async ({ message }) => void received.push(message?.content));
  second.resume();
  await vi.waitFor(() => expect(second.getSnapshot()).toEqual([]));
  expect([sent, received]).toEqual([
    ["one", "two"],
    ["one", "two"],
  ]);
  expect(accept.mock.calls[0]?.[0].clientMessageId).toBe(sentBefore);
  vi.useRealTimers();
});

test.each([
  ["EXECUTION_LOCATION_POLICY_UNAVAILABLE", "START", 20],
  ["CONTROL_PLANE_HTTP_503", "SERVER", 5],
  ["CONTROL_PLANE_UNREACHABLE", "CONNECTION", 5],
])("what waits says for what, and goes out soon after the start: %s", async (code, waitsFor, attempts) => {
  vi.useFakeTimers();
  const send = vi.fn<OutboxPort["send"]>().mockRejectedValue(new Error(code));
  const outbox = new Outbox(`test:${code}`, { send });
  write(outbox, "early");
  await vi.advanceTimersByTimeAsync(19_500);
  expect(outbox.getSnapshot()).toMatchObject([{ state: "WAITING", waitsFor }]);
  // START is tried every second, so calls at 0 to 19 seconds make 20. The others wait 1, 2, 5 and
  // then 15 seconds, so their calls fall at 0, 1, 3 and 8 seconds, which makes 4.
  expect(send.mock.calls.length).toBeLessThanOrEqual(attempts);
  expect(send.mock.calls.length).toBeGreaterThanOrEqual(attempts - 1);
  outbox.discard(outbox.getSnapshot()[0]?.clientMessageId ?? "");
  vi.useRealTimers();
});

test("a refused message stays with its reason and holds up nothing", async () => {
  const send = vi.fn<OutboxPort["send"]>(async (message) => stored(message));
  send.mockRejectedValueOnce(new Error("GROUPCHAT_ACCESS_DENIED"));
  const outbox = new Outbox("test:refused", { send });
  write(outbox, "refused");
  write(outbox, "accepted");
  // This error matches no temporary reason, so the message becomes FAILED and the loop goes on to
  // `accepted`.
  await vi.waitFor(() => expect(states(outbox)).toEqual(["refused FAILED"]));
  const [refused] = outbox.getSnapshot();
  expect(refused?.problem).toBe("GROUPCHAT_ACCESS_DENIED");
  // The loop passes over FAILED messages; `retry` sets the state back to SENDING and starts it
  // again.
  outbox.retry(refused?.clientMessageId ?? "");
  await vi.waitFor(() => expect(outbox.getSnapshot()).toEqual([]));
});

test("files go out with their message, also those that an earlier version has kept", async () => {
  const [old, added] = [new File(["a"], "old.txt"), new File(["b"], "new.txt")];
  const waiting = { clientMessageId: "m1", conversationId: "r1", content: "old", createdAt: "" };
  writeDraft("test:files", [{ ...waiting, fileNames: ["old.txt"], state: "WAITING" }]);
  // Kept under the bare id, not under `test:files:m1`, so that `send` gets the file only through
  // the fallback to the old key.
  await keepFiles("m1", [old]);
  const send = vi.fn<OutboxPort["send"]>(async (message) => stored(message));
  // Nothing calls `resume` here. `add` starts the loop for r1, which takes the older message
  // first.
  const outbox = new Outbox("test:files", { send });
  outbox.add({ conversationId: "r1", content: "new", userText: "new" }, [added]);
  await vi.waitFor(() => expect(outbox.getSnapshot()).toEqual([]));
  expect(send.mock.calls.map(([, files]) => files)).toEqual([[old], [added]]);
  expect(await readKeptFiles("m1")).toEqual([]);
});
