/*
 * Runs `GraphSession` with its real queue, rebase and draft storage against a small control plane
 * in memory. That one checks versions, remembers command ids, keeps an undo history with authors
 * and can lose a request or a response. The tests edit through the session, let a colleague edit
 * the plane directly, and use fake timers to let the queue send. At the end they compare what the
 * plane holds with what the session shows.
 */
import { OrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { OrchestrationDefinition, OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { GraphBatchResult } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { beforeEach, expect, test, vi } from "vitest";
import { graphDraftStore } from "./draftStore.ts";
import { isHistoryCommand, type GraphTransaction } from "./queue.ts";
import { withEdits } from "./rebase.ts";
import { GraphSession } from "./session.ts";

const node = (id: string, config = {}): OrchestrationNode => ({
  id,
  componentKey: "native.output",
  position: { x: 0, y: 0 },
  config,
  frozen: false,
  minimized: false,
});
const add = (id: string) => ({ type: "ADD_NODE", node: node(id) }) as const;
const update = (nodeId: string, config: Record<string, unknown>) =>
  ({ type: "UPDATE_NODE", nodeId, config }) as const;

const refusal = (status: number, code: string) =>
  new OrchestrationApiError({ status, code, message: code, details: {} });

/** Applies each batch once, and can lose a request or its response. */
function controlPlane(nodes: readonly OrchestrationNode[] = []) {
  let definition: OrchestrationDefinition = {
    id: "o",
    name: "Flow",
    description: "",
    version: 1,
    nodes,
    edges: [],
    selectedNodeIds: [],
    viewport: { x: 0, y: 0, zoom: 1 },
    undoCount: 0,
    redoCount: 0,
    createdAt: "",
    updatedAt: "",
  };
  const history: { readonly before: OrchestrationDefinition; readonly author: string }[] = [];
  const applied = new Map<string, GraphBatchResult>();
  const batches: GraphTransaction[] = [];
  const faults: ("request" | "response")[] = [];
  // Counts the steps at the end of the history that are mine. For me, colleague, me that is 3 - 1
  // - 1 = 1; with no colleague at all `findLastIndex` gives -1 and every step counts.
  const undoCount = () => history.length - 1 - history.findLastIndex(({ author }) => author !== "me");
  const result = (): GraphBatchResult => ({
    version: definition.version,
    undoCount: undoCount(),
    redoCount: 0,
    updatedAt: "",
  });
  function apply(
    { commandId, expectedVersion, commands, atomicHistory }: GraphTransaction,
    author = "me",
  ): GraphBatchResult {
    // Must come before the version check: a batch whose response was lost is repeated with its old
    // `expectedVersion`, and would be refused as a conflict although it has been applied.
    const known = applied.get(commandId);
    if (known) return known;
    if (expectedVersion !== definition.version) throw refusal(409, "ORCHESTRATION_VERSION_CONFLICT");
    // One bad command refuses the whole batch before anything is changed.
    if (commands.some((command) => command.type === "UPDATE_NODE" && command.config["bad"]))
      throw refusal(422, "ORCHESTRATION_CONFIGURATION_INVALID");
    const version = definition.version + 1;
    if (commands.some(isHistoryCommand)) definition = history.pop()?.before ?? definition;
    else {
      // An atomic batch becomes one step of the history, any other batch one step for each
      // command.
      for (const step of atomicHistory ? [commands] : commands.map((command) => [command])) {
        history.push({ before: definition, author });
        definition = withEdits(definition, step);
      }
    }
    // Set last, since an undo restores a definition with its old version number. The version has
    // to grow with every batch, also with one that goes back.
    definition = { ...definition, version };
    const { nodes: all, edges, selectedNodeIds, viewport } = definition;
    const removedNodeIds = ["a", "b", "c"].filter((id) => !all.some((each) => each.id === id));
    // Stored without `changes`, so a repeated batch also takes the session through its other way
    // of accepting: replaying the commands and then refreshing.
    applied.set(commandId, result());
    return {
      ...result(),
      changes: { nodes: all, edges, removedNodeIds, removedEdgeIds: [], selectedNodeIds, viewport },
    };
  }
  return {
    batches,
    faults,
    get definition() {
      return definition;
    },
    /** As a colleague. */
    edit: (...commands: OrchestrationGraphCommand[]) =>
      apply(
        {
          commandId: crypto.randomUUID(),
          expectedVersion: definition.version,
          commands,
          atomicHistory: false,
        },
        "colleague",
      ),
    ports: {
      async send(batch: GraphTransaction) {
        batches.push(batch);
        // Each batch that is sent uses up one fault, in the order they were pushed.
        const fault = faults.shift();
        await Promise.resolve();
        // Lost before it was applied, while the fault below strikes after the plane has changed.
        // The sender sees the same error both times.
        if (fault === "request") throw new Error("fetch failed");
        const answer = apply(batch);
        if (fault === "response") throw new Error("fetch failed");
        return answer;
      },
      loadLatest: () =>
        Promise.resolve({
          definition: { ...definition, undoCount: undoCount() },
          changedBy: "colleague",
        }),
    },
  };
}

const configs = ({ nodes }: OrchestrationDefinition) =>
  Object.fromEntries(nodes.map(({ id, config }) => [id, config]));

/** Until nothing is left to send. */
async function settle(session: GraphSession): Promise<void> {
  while (session.queue.hasPendingChanges) await vi.runOnlyPendingTimersAsync();
  // One more round for what the last answer has started, such as a refresh.
  await vi.runOnlyPendingTimersAsync();
}

beforeEach(() => {
  vi.useFakeTimers();
  // A draft left by one test would otherwise be loaded by the session of the next.
  sessionStorage.clear();
  return () => vi.useRealTimers();
});

test("100 edits made during one round trip need two batches", async () => {
  const plane = controlPlane();
  const session = new GraphSession(plane.definition, plane.ports);
  session.edit(add("0"));
  // Not awaited, so the 99 edits below are made while the first batch is under way.
  const first = session.queue.flush();
  for (let index = 1; index < 100; index += 1) session.edit(add(String(index)));
  await first;
  expect(plane.batches.map(({ commands }) => commands.length)).toEqual([1, 99]);
  expect(plane.definition.nodes).toEqual(session.definition.nodes);
});

test("each edit is applied once, wherever the connection breaks and the page is reloaded", async () => {
  const plane = controlPlane([node("a", { count: 0 })]);
  const drafts = graphDraftStore({ actorId: "me", workspaceId: "w", orchestrationId: "o" });
  const never = new Promise<never>(() => undefined);
  /** Once closed, it stores, sends and receives nothing; what it has sent may still arrive. */
  function openPage() {
    let isOpen = true;
    const session = new GraphSession(plane.definition, {
      drafts: {
        ...drafts,
        // Both pages share one storage key, so a closed page must not overwrite or clear the draft
        // that its successor works with.
        save: (draft) => isOpen && drafts.save(draft),
        clear: () => isOpen && drafts.clear(),
      },
      loadLatest: () => (isOpen ? plane.ports.loadLatest() : never),
      async send(batch) {
        // If the page closes while the batch is out, the plane has applied it but the answer never
        // arrives. The next page has just the draft to go by.
        const result = isOpen ? await plane.ports.send(batch) : await never;
        return isOpen ? result : never;
      },
    });
    return { session, close: () => void (isOpen = false) };
  }
  let page = openPage();
  for (let index = 1; index <= 200; index += 1) {
    // Batches fail by turns: index 3 loses a response, index 6 a request, index 9 a response
    // again.
    if (index % 3 === 0) plane.faults.push(index % 2 === 0 ? "request" : "response");
    page.session.edit(add(`n${index}`), update("a", { count: index }));
    // Raises the version behind the session's back, so that its next batch has to be rebased.
    if (index % 7 === 0) plane.edit(add(`other${index}`));
    if (index % 5 === 0) await vi.advanceTimersByTimeAsync(300);
    if (index % 11 === 0) {
      void page.session.queue.flush();
      page.close();
      page = openPage();
    }
  }
  await settle(page.session);
  const ids = plane.definition.nodes.map(({ id }) => id);
  // A lost edit would make this fewer than 200; one applied twice would show up as a repeated id
  // below.
  expect(ids.filter((id) => id.startsWith("n"))).toHaveLength(200);
  expect(new Set(ids).size).toBe(ids.length);
  expect(configs(plane.definition)["a"]).toEqual({ count: 200 });
  expect(page.session.definition.nodes.map(({ id }) => id).toSorted()).toEqual(ids.toSorted());
  expect(drafts.load()).toBeUndefined();
});

test("an edit keeps what a colleague has changed beside it, and names what both have changed", async () => {
  const plane = controlPlane([node("a", { prompt: "old", model: "old" }), node("b", {})]);
  const session = new GraphSession(plane.definition, plane.ports);
  // Takes the plane to version 2 while the session still stands at 1, so its first batch meets a
  // conflict.
  plane.edit(update("a", { prompt: "old", model: "theirs", extra: 1 }), {
    type: "DELETE_NODES",
    nodeIds: ["b"],
  });
  session.edit(update("a", { prompt: "mine", model: "mine" }));
  session.edit(update("b", { label: "kept" }));
  await settle(session);
  // The colleague left `prompt` as it was, so only `model` is contested. `extra` stays, and b
  // isn't put back without being asked for.
  expect(configs(plane.definition)).toEqual({ a: { prompt: "mine", model: "mine", extra: 1 } });
  expect(session.definition.nodes).toEqual(plane.definition.nodes);
  expect(session.store.get().colleagueChange).toMatchObject({
    changedBy: "colleague",
    contested: [{ nodeId: "a", field: "model", theirs: "theirs" }],
    deletedNodes: [{ id: "b", config: { label: "kept" } }],
  });
});

test("an edit that can't be saved keeps no other from being saved", async () => {
  const plane = controlPlane([node("a"), node("b")]);
  const session = new GraphSession(plane.definition, plane.ports);
  session.edit(update("a", { label: "good" }));
  session.edit(update("b", { bad: true }));
  session.edit(add("c"));
  await settle(session);
  expect(configs(plane.definition)).toEqual({ a: { label: "good" }, b: {}, c: {} });
  // The session drops the refused edit from its own picture too; it lives on only in `refused`,
  // for a retry.
  expect(configs(session.definition)).toEqual(configs(plane.definition));
  expect(session.store.get().refused?.commands).toEqual([update("b", { bad: true })]);
});

test("one undo takes back a whole layout, and never what a colleague did after it", async () => {
  const plane = controlPlane([node("a"), node("b")]);
  const session = new GraphSession(plane.definition, plane.ports);
  session.applyLayout([
    { type: "MOVE_NODES", positions: { a: { x: 100, y: 0 } } },
    { type: "MOVE_NODES", positions: { b: { x: 0, y: 100 } } },
  ]);
  // Possible before anything is confirmed, because unsent edits count for `canUndo` as well.
  session.undo();
  session.edit(add("ignored while the undo is under way"));
  expect(session.store.get().isHistoryPending).toBe(true);
  await settle(session);
  expect(session.definition.nodes).toEqual([node("a"), node("b")]);

  session.edit(add("c"));
  await settle(session);
  plane.edit(update("b", { label: "theirs" }));
  // The session doesn't know of the colleague's edit yet and sends the undo. The version conflict
  // then makes the rebase drop it, so c stays.
  session.undo();
  await settle(session);
  expect(configs(session.definition)).toEqual({ a: {}, b: { label: "theirs" }, c: {} });

  // Now the loaded undo count is 0, as the last step is the colleague's, and `undo` does nothing.
  session.undo();
  await settle(session);
  expect(configs(session.definition)).toEqual({ a: {}, b: { label: "theirs" }, c: {} });
  session.edit(update("a", { label: "mine" }));
  await settle(session);
  // Takes back the label on a and stops there: the step before it is the colleague's.
  session.undo();
  await settle(session);
  expect(configs(session.definition)).toEqual({ a: {}, b: { label: "theirs" }, c: {} });
  expect(session.store.get().canUndo).toBe(false);
});
