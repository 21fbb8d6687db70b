/*
 * Runs `GraphSession` against the plane that `graphPlane` makes, with `plane.edit` in the part of
 * a colleague and `plane.faults` for requests that fail. Time is faked, so edits leave only when a
 * test advances the clock, calls `settle` or flushes the queue. Tests that reload a page open a
 * second session on the same `editsStorage`, which hands over what the first one kept. The outcome
 * is read on both sides: `plane.definition` for what was saved, `session.definition` and
 * `session.store` for what the user sees and is told.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { sealedText } from "@corvane/client-sdk/orchestrations/stepSecrets.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { add, graphPlane, node, update } from "../../testing/graphPlane.ts";
import { moveToContainer } from "../edits.ts";
import { GraphSession } from "./session.ts";
import type { EditsStorage, StoredEdits } from "./storedEdits.ts";

/** What the host keeps, as text. */
function editsStorage() {
  // Shared by all storages that `open` returns, so a session opened later finds what an earlier
  // one kept. Going through text means that only what survives JSON gets across, and that two
  // sessions never share an object through it.
  let text = "";
  return {
    get isEmpty() {
      return text === "";
    },
    // `stored` is read once, at opening. Edits kept afterwards show only in the next storage that
    // is opened.
    open: (): EditsStorage => ({
      stored: text === "" ? undefined : (JSON.parse(text) as StoredEdits),
      // Keeping `undefined` clears the text, which is what `isEmpty` looks at.
      keep: (edits) => void (text = edits ? JSON.stringify(edits) : ""),
    }),
  };
}

const configs = ({ nodes }: OrchestrationDefinition) =>
  Object.fromEntries(nodes.map(({ id, config }) => [id, config]));

/** Until nothing is left to send. */
async function settle(session: GraphSession): Promise<void> {
  // One pass runs only the timers that are already set, not those that they set in turn, so a
  // retry or a follow-up batch takes another turn of the loop. A queue that stays pending would
  // never let it end.
  while (session.queue.hasPendingChanges) await vi.runOnlyPendingTimersAsync();
  // One more pass for timers that are still set once the queue is empty.
  await vi.runOnlyPendingTimersAsync();
}

beforeEach(() => {
  vi.useFakeTimers();
  // Vitest runs a function returned from `beforeEach` after the test, so real timers are back even
  // if the test fails.
  return () => vi.useRealTimers();
});

test("100 edits made during one round trip need two batches", async () => {
  const plane = graphPlane();
  const session = new GraphSession(plane.definition, plane.ports);
  session.edit(add("0"));
  // Not awaited yet: the flush takes the first edit along, and the 99 edits of the loop below are
  // made while that batch is under way. They have to gather into a single second batch, which the
  // same flush also waits for, as no timer is advanced here.
  const first = session.queue.flush();
  for (let index = 1; index < 100; index += 1) session.edit(add(String(index)));
  await first;
  expect(plane.batches.map(({ commands }) => commands.length)).toEqual([1, 99]);
  expect(plane.definition.nodes).toEqual(session.definition.nodes);
});

test("each edit is applied once, wherever the connection breaks and the page is reloaded", async () => {
  const plane = graphPlane([node("a", { count: 0 })]);
  const kept = editsStorage();
  // A closed page awaits this instead of getting an error, because a page that is gone can't react
  // to a failure either.
  const never = new Promise<never>(() => undefined);
  /** Once closed, it stores, sends and receives nothing; what it has sent may still arrive. */
  function openPage() {
    let isOpen = true;
    const storage = kept.open();
    const session = new GraphSession(plane.definition, {
      storage: { ...storage, keep: (edits) => isOpen && storage.keep(edits) },
      loadLatest: () => (isOpen ? plane.ports.loadLatest() : never),
      async send(batch) {
        // `isOpen` is checked twice. A page closed before sending sends nothing; one closed during
        // the request has its batch delivered but never learns the result, so the next page finds
        // edits in the storage that may already be applied.
        const result = isOpen ? await plane.ports.send(batch) : await never;
        return isOpen ? result : never;
      },
    });
    return { session, close: () => void (isOpen = false) };
  }
  let page = openPage();
  for (let index = 1; index <= 200; index += 1) {
    // Odd multiples of 3 break the response and even ones the request: 3 pushes "response", 6
    // pushes "request".
    if (index % 3 === 0) plane.faults.push(index % 2 === 0 ? "request" : "response");
    // The two commands reveal different mistakes: a lost or repeated addition shows in the node
    // ids, while an old update applied late would leave a count below 200.
    page.session.edit(add(`n${index}`), update("a", { count: index }));
    if (index % 7 === 0) plane.edit(add(`other${index}`));
    if (index % 5 === 0) await vi.advanceTimersByTimeAsync(300);
    if (index % 11 === 0) {
      // Deliberately not awaited, so that the page closes with its batch still on the way. This
      // happens at 11, 22 and so on up to 198, which makes 18 reloads.
      void page.session.queue.flush();
      page.close();
      page = openPage();
    }
  }
  await settle(page.session);
  const ids = plane.definition.nodes.map(({ id }) => id);
  // The colleague's ids begin with "other" and the first node is "a", so the prefix picks out just
  // the 200 nodes added by the pages.
  expect(ids.filter((id) => id.startsWith("n"))).toHaveLength(200);
  expect(new Set(ids).size).toBe(ids.length);
  expect(configs(plane.definition)["a"]).toEqual({ count: 200 });
  // Sorted, since only the same set of nodes is required here, not the same order.
  expect(page.session.definition.nodes.map(({ id }) => id).toSorted()).toEqual(ids.toSorted());
  // The colleague's additions have left a notice, which is dismissed before the storage is
  // expected to be empty.
  page.session.dismissColleagueChange();
  expect(kept.isEmpty).toBe(true);
});

test("an edit keeps what a colleague has changed beside it, and names what both have changed", async () => {
  const plane = graphPlane([node("a", { prompt: "old", model: "old" }), node("b", {})]);
  const session = new GraphSession(plane.definition, plane.ports);
  // The session isn't told of this, so the edits below are still made on the old graph and have to
  // be rebased when they are sent.
  plane.edit(update("a", { prompt: "old", model: "theirs", extra: 1 }), {
    type: "DELETE_NODES",
    nodeIds: ["b"],
  });
  session.edit(update("a", { prompt: "mine", model: "mine" }));
  session.edit(update("b", { label: "kept" }));
  await settle(session);
  // Compared field by field with the old configuration: `prompt` changed only here and `extra`
  // only there, so both stay. `model` changed on both sides, so the user's value is used and the
  // field is reported as contested. The update of "b" has no node left to apply to and is dropped,
  // but the node comes back in `deletedNodes` with the label written here.
  expect(configs(plane.definition)).toEqual({ a: { prompt: "mine", model: "mine", extra: 1 } });
  expect(session.definition.nodes).toEqual(plane.definition.nodes);
  expect(session.store.get().colleagueChange).toMatchObject({
    changedBy: "colleague",
    contested: [{ nodeId: "a", field: "model", theirs: "theirs", mine: "mine", isMine: true }],
    deletedNodes: [{ id: "b", config: { label: "kept" } }],
  });
});

test("an edit that can't be saved keeps no other from being saved", async () => {
  const plane = graphPlane([node("a"), node("b")]);
  const session = new GraphSession(plane.definition, plane.ports);
  session.edit(update("a", { label: "good" }));
  session.edit(update("b", { bad: true }));
  session.edit(add("c"));
  await settle(session);
  expect(configs(plane.definition)).toEqual({ a: { label: "good" }, b: {}, c: {} });
  // The refused edit has to leave the session's graph too, or the user would go on seeing
  // something that isn't saved.
  expect(configs(session.definition)).toEqual(configs(plane.definition));
  expect(session.store.get().refused).toMatchObject([{ commands: [update("b", { bad: true })] }]);
});

test("whoever adds more than a graph can hold reads why it isn't saved", async () => {
  const plane = graphPlane([node("a")]);
  const session = new GraphSession(plane.definition, plane.ports);
  // All additions are in one `edit` call and so stand or fall together. No batch reaches the
  // plane, and the canvas returns to its single node.
  session.edit(...Array.from({ length: 501 }, (_, index) => add(String(index))));
  await settle(session);
  expect(session.store.get().refused).toMatchObject([{ failure: { code: "ORCHESTRATION_GRAPH_TOO_LARGE" } }]);
  expect([plane.batches.length, session.definition.nodes.length]).toEqual([0, 1]);
});

test("what was written in a node that can't be added waits with it", async () => {
  const plane = graphPlane([node("a")]);
  const session = new GraphSession(plane.definition, plane.ports);
  session.edit({ type: "ADD_NODE", node: node("full", { bad: true }) });
  // A separate edit, but it depends on the refused addition: without that node it has no target,
  // so it has to wait with it instead of being lost.
  session.edit(update("full", { label: "written" }));
  await settle(session);
  expect(configs(plane.definition)).toEqual({ a: {} });
  session.retryRefused();
  // An update carries the whole configuration, so `bad` is gone once both commands are applied
  // again in their order.
  expect(configs(session.definition)).toEqual({ a: {}, full: { label: "written" } });
});

test("one undo takes back a whole layout, and never what a colleague did after it", async () => {
  const plane = graphPlane([node("a"), node("b")]);
  const session = new GraphSession(plane.definition, plane.ports);
  session.applyLayout([
    { type: "MOVE_NODES", positions: { a: { x: 100, y: 0 } } },
    { type: "MOVE_NODES", positions: { b: { x: 0, y: 100 } } },
  ]);
  session.undo();
  // Expected to have no effect: after settling, the graph holds only the two original nodes, at
  // their old positions.
  session.edit(add("ignored while the undo is under way"));
  expect(session.store.get().isHistoryPending).toBe(true);
  await settle(session);
  expect(session.definition.nodes).toEqual([node("a"), node("b")]);

  session.edit(add("c"));
  await settle(session);
  plane.edit(update("b", { label: "theirs" }));
  session.undo();
  await settle(session);
  expect(configs(session.definition)).toEqual({ a: {}, b: { label: "theirs" } });
  // The layout was already undone and "c" was the only step after it. The colleague's label is no
  // step of this user, so nothing is left to undo.
  expect(session.store.get().canUndo).toBe(false);
});

test("without a connection, steps are undone and redone here, and the canvas stays open", async () => {
  const plane = graphPlane([node("a")]);
  const session = new GraphSession(plane.definition, plane.ports);
  plane.faults.push("request", "request", "request");
  session.edit(add("first"));
  await vi.advanceTimersByTimeAsync(300);
  session.edit(add("b"));
  session.edit(add("c"), add("d"));
  // The steps are "first", "b" and "c" with "d". The two undos take back "c" with "d" and then
  // "b"; the redo returns "b". One step is therefore left to redo, and no answer from the plane is
  // awaited.
  session.undo();
  session.undo();
  session.redo();
  expect(Object.keys(configs(session.definition))).toEqual(["a", "first", "b"]);
  expect(session.store.get()).toMatchObject({ isHistoryPending: false, canUndo: true, canRedo: true });
  await settle(session);
  expect(Object.keys(configs(plane.definition))).toEqual(["a", "first", "b"]);
});

test.each([
  [
    "a copy of many nodes",
    Array.from({ length: 300 }, (_, index) => [
      add(`n${index}`),
      {
        type: "ADD_EDGE",
        edge: {
          id: `e${index}`,
          sourceNodeId: "a",
          sourcePort: "out",
          targetNodeId: `n${index}`,
          targetPort: "in",
        },
      } as const,
    ]).flat(),
    302,
  ],
  ["a move into a group", undefined, 3],
])("%s keeps what a colleague does meanwhile, and is one step", async (_name, commands, count) => {
  const plane = graphPlane([
    node("a", { prompt: "old" }),
    { ...node("group"), componentKey: "native.group" },
  ]);
  const kept = editsStorage();
  const open = () => new GraphSession(plane.definition, { ...plane.ports, storage: kept.open() });
  const closed = open();
  // The move can only be computed from an open session's graph, hence the `undefined` in its row
  // of the table. It deletes "a" and adds it again, so replaying it as it stands would bring back
  // the old prompt and lose the colleague's edge.
  closed.edit(...(commands ?? moveToContainer(closed.definition, ["a"], "group")));
  // Paused before any timer runs, so the step exists only in the storage when the colleague edits
  // and the next session opens.
  closed.queue.pause();
  plane.edit(update("a", { prompt: "theirs" }), add("theirs"), {
    type: "ADD_EDGE",
    edge: {
      id: "their edge",
      sourceNodeId: "a",
      sourcePort: "out",
      targetNodeId: "theirs",
      targetPort: "in",
    },
  });
  const session = open();
  await settle(session);
  // The copy gives 302 nodes, "a", the group and 300 copies, and the colleague's node makes 303.
  // The 3 of the move already includes that node.
  expect(plane.definition.nodes).toHaveLength(count + (commands ? 1 : 0));
  expect(configs(plane.definition)).toMatchObject({ a: { prompt: "theirs" }, theirs: {} });
  expect(plane.definition.edges.map(({ id }) => id)).toContain("their edge");
  expect(plane.definition.nodes.find(({ id }) => id === "a")?.groupId).toBe(commands ? undefined : "group");
  session.undo();
  await settle(session);
  expect(plane.definition.nodes.map(({ id, groupId }) => [id, groupId])).toEqual([
    ["a", undefined],
    ["group", undefined],
    ["theirs", undefined],
  ]);
});

test("two people type in one prompt: both read whose text is in use, and can have the other one whole", async () => {
  const plane = graphPlane([node("a", { prompt: "" })]);
  const [ada, ben] = ["ada", "ben"].map(
    (name) => new GraphSession(plane.definition, plane.portsOf(name)),
  ) as [GraphSession, GraphSession];
  const [hers, his] = ["Answer in one short sentence.", "List every source that you have used."];
  // Her text has 29 characters and his 37, so Ada stops first and Ben writes last. That is why his
  // text is the one in use at the end.
  for (let length = 1; length <= his.length; length += 1) {
    if (length <= hers.length) ada.edit(update("a", { prompt: hers.slice(0, length) }));
    ben.edit(update("a", { prompt: his.slice(0, length) }));
    await vi.advanceTimersByTimeAsync(130);
    await Promise.all([ada.refresh(), ben.refresh()]);
    // Nobody's text changes under their hands.
    expect(configs(ben.definition)["a"]).toEqual({ prompt: his.slice(0, length) });
    if (length <= hers.length)
      expect(configs(ada.definition)["a"]).toEqual({ prompt: hers.slice(0, length) });
  }
  // Long enough after the last key for Ada's session to take over the text in use, which it must
  // not do while she types.
  await vi.advanceTimersByTimeAsync(5000);
  await Promise.all([ada.refresh(), ben.refresh()]);
  expect(configs(plane.definition)["a"]).toEqual({ prompt: his });
  expect(configs(ada.definition)["a"]).toEqual({ prompt: his });
  const contested = { nodeId: "a", field: "prompt" };
  expect(ada.store.get().colleagueChange).toMatchObject({
    changedBy: "ben",
    contested: [{ ...contested, mine: hers, theirs: his, isMine: false }],
  });
  expect(ben.store.get().colleagueChange).toMatchObject({
    changedBy: "ada",
    contested: [{ ...contested, theirs: hers, isMine: true }],
  });
});

test.each([40, 100, 300])(
  "at %i ms of delay, typing undoes nothing that a colleague sets in the same step, and leaves them room to save",
  async (delayMs) => {
    const plane = graphPlane([node("a", { prompt: "", temperature: 0 })]);
    const wait = () => new Promise<void>((resolve) => void setTimeout(resolve, delayMs));
    const [ada, ben] = ["ada", "ben"].map((name) => {
      const { send, loadLatest } = plane.portsOf(name);
      // Waits before and after the request, so a round trip takes twice `delayMs`: 600 ms at 300,
      // during which more than six keys are typed.
      const slow =
        <Values extends unknown[], Result>(request: (...values: Values) => Promise<Result>) =>
        async (...values: Values) => {
          await wait();
          const result = await request(...values);
          await wait();
          return result;
        };
      return new GraphSession(plane.definition, { send: slow(send), loadLatest: slow(loadLatest) });
    }) as [GraphSession, GraphSession];
    // Each update carries the whole configuration as this session knows it. Ada's typing therefore
    // also sends a temperature that may be out of date, and that must not count as a change of
    // hers.
    const change = (session: GraphSession, fields: Record<string, unknown>) =>
      session.edit(update("a", { ...configs(session.definition)["a"], ...fields }));
    let prompt = "";
    for (let temperature = 1; temperature <= 15; temperature += 1) {
      change(ben, { temperature });
      // Typed without a pause, while each learns of the other's versions.
      for (let key = 0; key < 40; key += 1) {
        prompt += "x";
        change(ada, { prompt });
        await vi.advanceTimersByTimeAsync(90);
        // Stands in for the announcement of new versions, after each key and only to a session
        // that is behind.
        for (const session of [ada, ben])
          if (plane.definition.version > session.queue.acceptedVersion)
            void session.catchUp(plane.definition.version);
      }
      // Checked while Ada is still typing: Ben's value has to be saved within the 3600 ms that 40
      // keys take, not only once she pauses.
      expect(configs(plane.definition)["a"]).toMatchObject({ temperature });
    }
    await Promise.all([settle(ada), settle(ben)]);
    expect(configs(plane.definition)["a"]).toEqual({ prompt, temperature: 15 });
    expect(ada.store.get().colleagueChange?.contested).toEqual([]);
  },
);

test("who was told that their text is in use hears when that changes, also after a restart", async () => {
  const plane = graphPlane([node("a", { prompt: "" })]);
  const kept = editsStorage();
  const open = () => new GraphSession(plane.definition, { ...plane.ports, storage: kept.open() });
  const contested = (session: GraphSession) => session.store.get().colleagueChange?.contested;
  const closed = open();
  closed.queue.pause();
  closed.edit(update("a", { prompt: "mine" }));
  plane.edit(update("a", { prompt: "theirs" }));
  const sending = open();
  await settle(sending);
  expect(contested(sending)).toMatchObject([{ theirs: "theirs", isMine: true }]);
  sending.edit(update("a", { prompt: "mine, whole" }));
  await settle(sending);

  plane.edit(update("a", { prompt: "theirs again" }));
  const lost = { mine: "mine, whole", theirs: "theirs again", isMine: false };
  // A new session on the same storage has to tell this at once from the definition it opens with,
  // before any timer runs.
  expect(contested(open())).toMatchObject([lost]);
  await sending.refresh();
  await vi.advanceTimersByTimeAsync(5000);
  expect(contested(sending)).toMatchObject([lost]);
});

test("a colleague's edit that is announced while a batch is on its way shows after it", async () => {
  const plane = graphPlane([node("a")]);
  const session = new GraphSession(plane.definition, {
    ...plane.ports,
    async send(batch) {
      const result = await plane.ports.send(batch);
      // The batch is applied but its response hasn't returned, so the announcement arrives while
      // the session is still sending. If it were dropped, the label would be missing at the end.
      // `session` is already assigned here, as nothing is sent before the first edit.
      plane.edit(update("a", { label: "theirs" }));
      void session.catchUp(plane.definition.version);
      return result;
    },
  });
  session.edit(add("b"));
  await settle(session);
  expect(configs(session.definition)).toEqual({ a: { label: "theirs" }, b: {} });
});

test("a key comes back sealed when its user has stopped typing, which nobody is told as a colleague's change", async () => {
  const plane = graphPlane([node("a", { key: "" })]);
  const sealed = sealedText("host", "c2s=");
  const session = new GraphSession(plane.definition, {
    ...plane.ports,
    async loadLatest() {
      const { definition } = await plane.ports.loadLatest();
      const nodes = definition.nodes.map((each) =>
        each.config["key"] ? { ...each, config: { ...each.config, key: sealed } } : each,
      );
      return { definition: { ...definition, nodes } };
    },
  });
  session.edit(update("a", { key: "sk" }));
  await session.queue.flush();
  // A real change by somebody else, so that a notice appears and can be checked to name "b" and
  // not the sealed key in "a".
  plane.edit(add("b"));
  for (const isOwn of [false, true]) {
    await session.refresh({ isOwn });
    // The loaded graph already has the sealed text, but replacing the field this early would
    // disturb whoever is typing in it, whether the refresh is marked as their own or not.
    expect(configs(session.definition)["a"]).toEqual({ key: "sk" });
  }
  await vi.advanceTimersByTimeAsync(5000);
  expect(configs(session.definition)).toEqual({ a: { key: sealed }, b: {} });
  expect(session.store.get().colleagueChange).toMatchObject({ nodeIds: ["b"], contested: [] });
});

test("a text that is too long stays over a reload, beside what can be saved, until it fits or is given up", async () => {
  const plane = graphPlane([node("a", { prompt: "short" })]);
  const kept = editsStorage();
  const open = () => new GraphSession(plane.definition, { ...plane.ports, storage: kept.open() });
  const long = "x".repeat(20_001);
  const closed = open();
  closed.edit(update("a", { prompt: long }));
  closed.edit(update("a", { prompt: long, label: "saved" }));
  // Settling ends although the long prompt isn't saved: a held text doesn't count as pending. The
  // label, made in the same node, is saved without it.
  await settle(closed);
  expect(configs(plane.definition)["a"]).toEqual({ prompt: "short", label: "saved" });

  const session = open();
  expect(configs(session.definition)["a"]).toEqual({ prompt: long, label: "saved" });
  expect(session.store.get().heldNodeIds).toEqual(["a"]);
  // One character less, 20,000, is accepted.
  session.edit(update("a", { prompt: long.slice(1), label: "saved" }));
  await settle(session);
  expect(configs(plane.definition)["a"]).toEqual({ prompt: long.slice(1), label: "saved" });
  session.edit(update("a", { prompt: long, label: "saved" }));
  session.giveUpHeld();
  // Giving up returns to the prompt last saved, not to the one the page was opened with.
  expect(configs(session.definition)["a"]).toEqual({ prompt: long.slice(1), label: "saved" });
  await settle(session);
  expect(kept.isEmpty).toBe(true);
});

test("edits without the right to save them can be put aside, and are offered again", async () => {
  const plane = graphPlane([node("a")]);
  const kept = editsStorage();
  const open = () => new GraphSession(plane.definition, { ...plane.ports, storage: kept.open() });
  const closed = open();
  plane.faults.push("denied");
  closed.edit(update("a", { label: "mine" }));
  closed.edit(add("b"));
  await vi.advanceTimersByTimeAsync(300);
  expect(closed.store.get().status).toBe("blocked");
  closed.putAside();
  expect(configs(closed.definition)).toEqual({ a: {} });

  plane.edit(update("a", { prompt: "theirs" }));
  const session = open();
  // Both edits were put aside together and make one entry.
  expect(session.store.get().archived).toHaveLength(1);
  session.bringBackArchived();
  await settle(session);
  // The edits are rebased when they are brought back, so the label joins the prompt that the
  // colleague has set meanwhile.
  expect(configs(plane.definition)).toEqual({ a: { label: "mine", prompt: "theirs" }, b: {} });
  expect(kept.isEmpty).toBe(true);
});

test.each(["denied", "refused"] as const)(
  "an edit that was %s can be made again, and only it",
  async (fault) => {
    const plane = graphPlane([
      node("a", { prompt: "old" }),
      { ...node("group"), componentKey: "native.group" },
    ]);
    const session = new GraphSession(plane.definition, { ...plane.ports, storage: editsStorage().open() });
    plane.faults.push(fault);
    session.edit(...moveToContainer(session.definition, ["a"], "group"));
    await vi.advanceTimersByTimeAsync(300);
    // A denied edit blocks the queue and has to be put aside by the user, while a refused one is
    // already set apart in the session. Each has its own way back below.
    if (fault === "denied") session.putAside();
    plane.edit(update("a", { prompt: "theirs" }));
    await session.refresh();
    if (fault === "denied") session.bringBackArchived();
    else session.retryRefused();
    await settle(session);
    // The repeated step contains the whole node with the prompt "old". Only a comparison with the
    // graph it was made on shows that the user changed just the group, which lets "theirs" stay.
    expect(plane.definition.nodes.find(({ id }) => id === "a")).toMatchObject({
      groupId: "group",
      config: { prompt: "theirs" },
    });
  },
);
