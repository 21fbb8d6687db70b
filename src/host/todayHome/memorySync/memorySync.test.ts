/*
 * Drives the synchronisation through a real worker thread, with a stubbed port in place of the
 * memory document. One test checks which facts are added and how a version conflict is retried,
 * the other that errors survive the passage between threads.
 */
import { expect, test, vi } from "vitest";
import { synchronizeDesktopTodayMemories } from "./synchronize.ts";

const fact = (key: string, quote: string) => ({
  key,
  kind: "profile",
  text: quote,
  category: "preference",
  evidence: [{ sourceId: "conversation:1", quote }],
});

/**
 * Just the tea fact can be added: the coffee one matches a memory that is there already, though
 * forgotten, and the quote "Made up" occurs nowhere in the conversation.
 */
const request = {
  input: {
    tasks: [],
    memories: [],
    conversations: [{ id: "1", title: "Tea", excerpt: "I prefer green tea.\nI never drink coffee." }],
  },
  facts: {
    facts: [
      fact("tea", "I prefer green tea."),
      fact("coffee", "I never drink coffee."),
      fact("x", "Made up"),
    ],
  },
};

test("what is known or unfounded is not added, and a conflict starts over on the newer version", async () => {
  const forgotten = { id: "1", content: "I never drink coffee", forgotten: true };
  let version = 0;
  const get = async () => ({ memories: JSON.stringify([forgotten]), version: (version += 1) });
  const update = vi.fn(async (_memories: string, _version: number): Promise<unknown> => ({}));
  update.mockRejectedValueOnce(Object.assign(new Error("VERSION_CONFLICT"), { status: 412 }));
  expect(await synchronizeDesktopTodayMemories(request, "w", { get, update })).toEqual({ added: 1 });
  const [memories = "", written] = update.mock.lastCall ?? [];
  // The first write failed with 412, so the document was read again: get went from version 1 to 2,
  // and the second write carries 2.
  expect(written).toBe(2);
  expect(JSON.parse(memories)).toMatchObject([
    forgotten,
    { content: "I prefer green tea.", kind: "preference" },
  ]);
});

test("a failure keeps its code and status on its way through the thread", async () => {
  const failing = (failure: unknown) =>
    synchronizeDesktopTodayMemories(request, "w", { get: () => Promise.reject(failure), update: vi.fn() });
  const signedOut = Object.assign(new Error("DESKTOP_AUTH_REQUIRED"), { status: 401 });
  await expect(failing(signedOut)).rejects.toMatchObject({ message: "DESKTOP_AUTH_REQUIRED", status: 401 });
  // null has no message to carry over, so the fallback code takes its place.
  await expect(failing(null)).rejects.toThrow("TODAY_COMPANION_MEMORY_SYNC_FAILED");
});
