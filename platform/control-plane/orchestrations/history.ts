import type { EditableGraph } from "@corvane/client-sdk/orchestrations/applyGraphCommand.ts";
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { graphChanges, withGraphChanges } from "@corvane/client-sdk/orchestrations/graphChanges.ts";
import type { GraphChanges } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { ownValue, present, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { openSecret, sealSecret } from "../storage/sealedSecrets.ts";

/**
 * Everybody goes back and forth in their own steps. What somebody else has changed since stays: a step that would
 * take it back is no longer possible.
 */

/** A node without a configuration keeps the one that it has. */
interface HistoryChanges extends Omit<GraphChanges, "nodes"> {
  readonly nodes: readonly (Omit<OrchestrationNode, "config"> & Partial<Pick<OrchestrationNode, "config">>)[];
}

/** To go back, and to go forth again. */
interface HistoryStep {
  readonly undo: HistoryChanges;
  readonly redo: HistoryChanges;
}

export type Direction = keyof HistoryStep;

const byId = <Item extends { readonly id: string }>(items: readonly Item[]) =>
  new Map(items.map((item) => [item.id, item]));

/** Configurations are most of a graph, and most steps leave them as they are. */
function stepBetween(before: EditableGraph, after: EditableGraph): HistoryStep {
  const [former, latter] = [byId(before.nodes), byId(after.nodes)];
  const withoutSame = (changes: GraphChanges): HistoryChanges => ({
    ...changes,
    nodes: changes.nodes.map(({ config, ...node }) =>
      former.get(node.id)?.config === latter.get(node.id)?.config ? node : { ...node, config },
    ),
  });
  return { undo: withoutSame(graphChanges(after, before)), redo: withoutSame(graphChanges(before, after)) };
}

const isSame = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one) === JSON.stringify(other);

const fieldOf = (item: object, key: string) => ownValue(item as ValueRecord, key);

const differingKeys = (one: object, other: object): string[] =>
  [...new Set([...Object.keys(one), ...Object.keys(other)])].filter(
    (key) => !isSame(fieldOf(one, key), fieldOf(other, key)),
  );

/** What both steps change, if that is one setting or place; undefined otherwise. */
function subjectOf({ undo, redo }: HistoryStep): string | undefined {
  const { edges, removedNodeIds, removedEdgeIds, nodes } = redo;
  const isOnlyNodes = [edges, removedNodeIds, removedEdgeIds].every(({ length }) => length === 0);
  if (!isOnlyNodes || nodes.length === 0 || undo.viewport.layoutDirection !== redo.viewport.layoutDirection)
    return undefined;
  const former = byId(undo.nodes);
  const changed = nodes.map((node) => {
    const before = former.get(node.id);
    if (!before) return undefined;
    const [key, ...others] = differingKeys(before, node);
    if (others.length > 0) return undefined;
    if (key !== "config") return key === "position" ? node.id : undefined;
    const settings = differingKeys(before.config ?? {}, node.config ?? {});
    return nodes.length === 1 && settings.length === 1 ? JSON.stringify([node.id, settings[0]]) : undefined;
  });
  return changed.includes(undefined) ? undefined : changed.join();
}

/** `now` with what `to` has in place of `from`; undefined where it no longer is as in `from`. */
function replaceFields<Item extends object>(now: Item, from: Item, to: Item): Item | undefined {
  const next = new Map(Object.entries(now));
  for (const key of differingKeys(from, to)) {
    if (!isSame(fieldOf(now, key), fieldOf(from, key))) return undefined;
    if (Object.hasOwn(to, key)) next.set(key, fieldOf(to, key));
    else next.delete(key);
  }
  return Object.fromEntries(next) as Item;
}

function changeNode(
  now: OrchestrationNode,
  { config: fromConfig, ...from }: HistoryChanges["nodes"][number],
  { config: toConfig, ...to }: HistoryChanges["nodes"][number],
): OrchestrationNode | undefined {
  const { config, ...rest } = now;
  const settings: ValueRecord | undefined =
    fromConfig && toConfig ? replaceFields(config, fromConfig, toConfig) : config;
  const place = replaceFields(rest, from, to);
  return place && settings && { ...place, config: settings };
}

/** The graph after one step back or forth; undefined if somebody else has changed the same things since. */
function travel(
  graph: EditableGraph,
  { undo, redo }: HistoryStep,
  direction: Direction,
): EditableGraph | undefined {
  const [from, to] = direction === "undo" ? [redo, undo] : [undo, redo];
  const [nodesNow, nodesFrom] = [byId(graph.nodes), byId(from.nodes)];
  const [edgesNow, edgesFrom] = [byId(graph.edges), byId(from.edges)];

  const isAsLeft = to.removedNodeIds.every((id) => {
    const [now, left] = [nodesNow.get(id), nodesFrom.get(id)];
    return now && left && differingKeys(now, { config: now.config, ...left }).length === 0;
  });
  if (!isAsLeft) return undefined;
  const nodes = to.nodes.map((node) => {
    const [now, left] = [nodesNow.get(node.id), nodesFrom.get(node.id)];
    if (now && left) return changeNode(now, left, node);
    return now || left ? undefined : { config: {}, ...node };
  });
  const edges = to.edges.map((edge) => {
    const [now, left] = [edgesNow.get(edge.id), edgesFrom.get(edge.id)];
    if (now && left) return replaceFields(now, left, edge);
    return now || left ? undefined : edge;
  });
  if (nodes.includes(undefined) || edges.includes(undefined)) return undefined;

  const ids = new Set([...nodesNow.keys(), ...to.nodes.map(({ id }) => id)]);
  for (const id of to.removedNodeIds) ids.delete(id);
  const isLayout = from.viewport.layoutDirection !== to.viewport.layoutDirection;
  const { layoutDirection } = isLayout ? to.viewport : graph.viewport;
  const next = withGraphChanges(graph, {
    ...to,
    // Their container, or the other end, may have been deleted meanwhile.
    nodes: nodes.flatMap((node) => {
      if (!node) return [];
      const { groupId, ...free } = node;
      return [groupId === undefined || ids.has(groupId) ? node : free];
    }),
    edges: edges.flatMap((edge) =>
      edge && ids.has(edge.sourceNodeId) && ids.has(edge.targetNodeId) ? [edge] : [],
    ),
    // Not where somebody looked.
    selectedNodeIds: graph.selectedNodeIds.filter((id) => ids.has(id)),
    viewport: present({ ...graph.viewport, layoutDirection }),
  });
  // What others have connected to a node, or put into a group, is theirs.
  const removed = new Set(to.removedNodeIds);
  const isInUse =
    next.nodes.some(({ groupId }) => groupId !== undefined && removed.has(groupId)) ||
    next.edges.some(
      ({ sourceNodeId, targetNodeId }) => removed.has(sourceNodeId) || removed.has(targetNodeId),
    );
  return isInUse ? undefined : next;
}

interface KnownStep {
  readonly position: number;
  readonly content: string;
  readonly step: HistoryStep;
  readonly subject: string | undefined;
  readonly changedAt: number;
}

const MAX_KNOWN_STEPS = 100;
/** Each person's last step in a graph, as it was written. */
const knownSteps = new WeakMap<ControlPlane, Map<string, KnownStep>>();

const stepKey = ({ actorId }: WorkspaceCaller, id: string) => `${id}:${actorId}`;

function remember(plane: ControlPlane, caller: WorkspaceCaller, id: string, known: KnownStep): void {
  const steps = knownSteps.get(plane) ?? new Map<string, KnownStep>();
  knownSteps.set(plane, steps);
  steps.delete(stepKey(caller, id));
  steps.set(stepKey(caller, id), known);
  for (const [oldest] of steps) if (steps.size > MAX_KNOWN_STEPS) steps.delete(oldest);
}

/** Each is sealed with a number of its own, with which it begins. */
const SEAL_LENGTH = 16;

/** The caller's next step in a direction. What they have undone follows on what they haven't. */
function nextStep(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  direction: Direction,
): Pick<KnownStep, "position" | "step"> | undefined {
  const { sql } = plane;
  const row =
    direction === "undo"
      ? sql.get`SELECT max(position) AS position FROM orchestration_history
          WHERE orchestration_id = ${id} AND actor_id = ${caller.actorId} AND undone = 0`
      : sql.get`SELECT min(position) AS position FROM orchestration_history
          WHERE orchestration_id = ${id} AND actor_id = ${caller.actorId} AND undone = 1`;
  if (typeof row?.["position"] !== "number") return undefined;
  const { position } = row;
  const known = knownSteps.get(plane)?.get(stepKey(caller, id));
  // A transaction that was undone has left another one behind.
  if (known?.position === position && sealAt(plane, id, position) === known.content.slice(0, SEAL_LENGTH))
    return known;
  const stored = sql.get`SELECT content FROM orchestration_history
    WHERE orchestration_id = ${id} AND position = ${position}`;
  const step = JSON.parse(openSecret(plane, id, String(stored?.["content"]))) as HistoryStep;
  return { position, step };
}

const sealAt = ({ sql }: ControlPlane, id: string, position: number) =>
  sql.get`SELECT substr(content, 1, ${SEAL_LENGTH}) AS seal FROM orchestration_history
    WHERE orchestration_id = ${id} AND position = ${position}`?.["seal"];

/** How far the caller can go each way, as long as nobody else changes the same things. */
export function countOwnSteps(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  graph: EditableGraph,
): { readonly undoCount: number; readonly redoCount: number } {
  const counts = plane.sql
    .get`SELECT count(*) FILTER (WHERE undone = 0) AS undo, count(*) FILTER (WHERE undone = 1) AS redo
    FROM orchestration_history WHERE orchestration_id = ${id} AND actor_id = ${caller.actorId}`;
  const count = (direction: Direction) => {
    const steps = Number(counts?.[direction] ?? 0);
    const next = steps > 0 ? nextStep(plane, caller, id, direction) : undefined;
    return next && travel(graph, next.step, direction) ? steps : 0;
  };
  return { undoCount: count("undo"), redoCount: count("redo") };
}

/** The graph after the caller's next step back or forth, or as it is where none is possible. */
export function travelHistory(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  id: string,
  graph: EditableGraph,
  direction: Direction,
): EditableGraph {
  const next = nextStep(plane, caller, id, direction);
  const travelled = next && travel(graph, next.step, direction);
  if (!travelled) return graph;
  plane.sql.run`UPDATE orchestration_history SET undone = ${Number(direction === "undo")}
    WHERE orchestration_id = ${id} AND position = ${next.position}`;
  return travelled;
}

/** As far as the history goes back. */
export const hasForeignEdits = ({ sql }: ControlPlane, actorId: string, orchestrationId: string): boolean =>
  sql.get`SELECT 1 FROM orchestration_history
    WHERE orchestration_id = ${orchestrationId} AND actor_id IS NOT ${actorId}` !== undefined;

/** Of each person. */
const MAX_STEPS = 100;
/** Steps that change a whole graph are large. */
const MAX_HISTORY_BYTES = 32 * 1024 * 1024;
/** What is typed in one go, or moved with a key that is held, is one step. */
const SAME_STEP_MS = 3000;

/** Forgets what the caller had undone, and the oldest steps. */
export function addStep(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  {
    id,
    before,
    after,
    isWhole,
  }: {
    readonly id: string;
    readonly before: EditableGraph;
    readonly after: EditableGraph;
    /** Several commands: it is undone by itself. */
    readonly isWhole: boolean;
  },
): void {
  const { sql } = plane;
  const step = stepBetween(before, after);
  const { nodes, edges, removedNodeIds, removedEdgeIds, viewport } = step.redo;
  const isEmpty = [nodes, edges, removedNodeIds, removedEdgeIds].every(({ length }) => length === 0);
  if (isEmpty && before.viewport.layoutDirection === viewport.layoutDirection) return;

  const { actorId, workspaceId } = caller;
  sql.run`DELETE FROM orchestration_history
    WHERE orchestration_id = ${id} AND actor_id = ${actorId} AND undone = 1`;
  const changedAt = plane.now();
  const subject = isWhole ? undefined : subjectOf(step);
  const last = knownSteps.get(plane)?.get(stepKey(caller, id));
  const continues =
    subject !== undefined &&
    last?.subject === subject &&
    changedAt - last.changedAt < SAME_STEP_MS &&
    isSame(last.step.redo.nodes, step.undo.nodes) &&
    nextStep(plane, caller, id, "undo") === last;
  if (continues) {
    const whole = { undo: last.step.undo, redo: step.redo };
    const content = sealSecret(plane, id, JSON.stringify(whole));
    sql.run`UPDATE orchestration_history SET content = ${content}
      WHERE orchestration_id = ${id} AND position = ${last.position}`;
    remember(plane, caller, id, { ...last, content, step: whole, changedAt });
    return;
  }
  const latest = sql.get`SELECT max(position) AS position FROM orchestration_history WHERE orchestration_id = ${id}`;
  const position = Number(latest?.["position"] ?? 0) + 1;
  const content = sealSecret(plane, id, JSON.stringify(step));
  sql.run`INSERT INTO orchestration_history (orchestration_id, position, workspace_id, content, actor_id)
    VALUES (${id}, ${position}, ${workspaceId}, ${content}, ${actorId})`;
  remember(plane, caller, id, { position, content, step, subject, changedAt });
  sql.run`DELETE FROM orchestration_history WHERE orchestration_id = ${id} AND position IN (
    SELECT position FROM (
      SELECT position, row_number() OVER (PARTITION BY actor_id ORDER BY position DESC) AS number,
        sum(octet_length(content)) OVER (ORDER BY position DESC) AS bytes
      FROM orchestration_history WHERE orchestration_id = ${id})
    WHERE position < ${position} AND (bytes > ${MAX_HISTORY_BYTES} OR number > ${MAX_STEPS}))`;
}

export function deleteHistory({ sql }: ControlPlane, id: string): void {
  sql.run`DELETE FROM orchestration_history WHERE orchestration_id = ${id}`;
}
