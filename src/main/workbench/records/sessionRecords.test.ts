import { afterEach, expect, test, vi } from "vitest";
import { asOwner, chunk, createWorkbench, lines, place } from "../testing/workbench.ts";

afterEach(() => vi.useRealTimers());

test("chunks are saved together, and a record that was handed out never changes", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const w = createWorkbench();
  const turn = await w.start();
  const save = vi.spyOn(w.store, "save");
  w.notifications.length = 0;
  turn.agent.emit(chunk("x"), chunk("y"));
  await w.settle();
  expect(save).not.toHaveBeenCalled();
  expect(w.notifications).toMatchObject([
    { entry: { text: "x" }, historyRevision: 3 },
    { areas: ["history"], historyRevision: 3 },
    { entry: { text: "xy" }, historyRevision: 4 },
    { areas: ["history"], historyRevision: 4 },
  ]);
  await vi.advanceTimersByTimeAsync(800);
  turn.agent.emit(chunk("c"), chunk("d", "m2"));
  await w.settle();
  expect(save.mock.calls.map(([{ history }]) => lines(history).slice(3))).toEqual([["agent-message xy"]]);
});

test("after a failed save no timer retries it, and the turn's end saves everything", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const w = createWorkbench();
  const turn = await w.start();
  const save = vi.spyOn(w.store, "save").mockRejectedValueOnce(new Error("busy"));
  for (const text of ["a", "b"]) {
    turn.agent.emit(chunk(text));
    await w.settle();
    await vi.advanceTimersByTimeAsync(800);
  }
  expect(save).toHaveBeenCalledOnce();
  turn.end();
  await w.until("completed");
  expect(lines(w.saved.get("s1")?.history ?? [])).toContain("agent-message ab");
});

test("a message that cannot be saved is not acknowledged, and leaves no running session", async () => {
  const w = createWorkbench();
  (await w.start()).end();
  await w.until("completed");
  vi.spyOn(w.store, "save").mockRejectedValueOnce(new Error("disk full"));
  await expect(w.send("more")).rejects.toThrow("disk full");
  expect(w.saved.get("s1")?.state).toBe("cancelled");
});

async function withLateTitle() {
  const w = createWorkbench();
  const title = Promise.withResolvers<string>();
  w.workbench.setSessionTitleGenerator({ generate: () => title.promise });
  const turn = await w.start();
  const deliverTitle = () => {
    title.resolve("Late title");
    return w.settle();
  };
  return { w, turn, deliverTitle };
}

test("a rename wins over a title that is generated later", async () => {
  const { w, deliverTitle } = await withLateTitle();
  await expect(w.workbench.renameSession("s1", "x".repeat(81))).rejects.toThrow(
    "WORKBENCH_SESSION_TITLE_INVALID",
  );
  await w.workbench.renameSession("s1", " My\n title ");
  await deliverTitle();
  expect(await w.workbench.getSession("s1")).toMatchObject({ title: "My title", titleStatus: "manual" });
});

test.each(["session", "project"] as const)(
  "a deleted %s stays deleted, with its runtime context",
  async (what) => {
    const { w, turn, deliverTitle } = await withLateTitle();
    const remove = () =>
      asOwner(() =>
        what === "session" ? w.workbench.deleteSession("s1") : w.workbench.deleteProject(place),
      );
    await expect(remove()).rejects.toThrow(`WORKBENCH_${what.toUpperCase()}_RUNNING`);
    turn.end();
    await w.until("completed");
    const endAll = vi.fn(async () => {}).mockRejectedValueOnce(new Error("OFFLINE"));
    w.workbench.setShareLinks({ endAll });
    await expect(remove()).rejects.toThrow("OFFLINE");
    expect(w.saved.size).toBe(1);
    await remove();
    expect(endAll).toHaveBeenLastCalledWith([{ id: "s1", createdAt: expect.any(Number), isLocal: true }]);
    await deliverTitle();
    expect([w.saved.size, turn.agent.isClosed, w.removedContexts]).toEqual([0, true, ["s1"]]);
    await expect(w.submit({ sessionId: "s1" })).rejects.toThrow(
      what === "session" ? "WORKBENCH_SESSION_NOT_FOUND" : "DIRECTORY_SCOPE_DENIED",
    );
    if (what === "project") return;
    // A phone's next message begins its conversation anew.
    await w.submit({ sessionId: "s1", isStanding: true });
    expect((await w.workbench.getSession("s1")).history.map(({ kind }) => kind)).toContain("user-message");
  },
);

test("each change is newer than the last one, also by a clock that is behind", async () => {
  // Before the workbench takes its clock.
  vi.useFakeTimers({ toFake: ["Date"] });
  const w = createWorkbench();
  (await w.start()).end();
  const { updatedAt } = await w.until("completed");
  vi.setSystemTime(updatedAt - 3_600_000);
  for (const [index, title] of ["Later", "Last"].entries()) {
    const renamed = await asOwner(() => w.workbench.renameSession("s1", title));
    expect(renamed.updatedAt).toBe(updatedAt + index + 1);
  }
});
