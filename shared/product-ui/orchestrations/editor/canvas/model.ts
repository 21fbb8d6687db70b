/*
 * Keeps the drawn nodes and edges in a store of its own, between the session's graph and the flow
 * library. Graph changes come in through `follow` and are projected onto the drawn nodes; changes
 * on the canvas are applied here first and reach the session as one edit in `commitMoves`. While a
 * drag lasts, projection is held back so that older stored positions don't overwrite the drawn
 * ones. Unchanged arrays and objects are reused wherever possible, which spares redrawing.
 */
import type { OrchestrationPoint } from "@corvane/client-sdk/orchestrations/graph.ts";
import type { Translate } from "@corvane/localization/translator.ts";
import { replaceEqualDeep } from "@tanstack/react-query";
import type { EdgeChangeset, NodeChangeset } from "@xyflow/react";
import { createStore, type Store } from "../../../data/store.ts";
import type { OrchestrationEdgeRoute } from "../../layout/edgeRouting.ts";
import type { GraphSession } from "../session/session.ts";
import type { NodeIssue } from "../validation/nodeIssues.ts";
import { isDrawnAlike } from "./drawnAlike.ts";
import {
  measuredSizes,
  toFlowEdges,
  toFlowNodes,
  withFrames,
  type EditorEdge,
  type EditorNode,
} from "./flow.ts";
import type { MeasuredSizes } from "./geometry.ts";
import { propagateGroupMoves } from "./groups.ts";

export interface CanvasState {
  readonly nodes: EditorNode[];
  readonly edges: EditorEdge[];
  readonly selectedNodeIds: readonly string[];
  readonly selectedEdgeIds: readonly string[];
  readonly issues: readonly NodeIssue[];
}

/** What is found out about a graph in a quiet moment. */
export interface GraphAnalysis {
  readonly issues: readonly NodeIssue[];
  readonly edgeIssues: ReadonlySet<string>;
  readonly routes: Readonly<Record<string, OrchestrationEdgeRoute>>;
}

const LEAVE_MS = 250;

const idsOf = (items: readonly { readonly id: string; readonly selected?: boolean | undefined }[]) =>
  items.filter(({ selected }) => selected).map(({ id }) => id);

/** What was expected of its edges gives way to what was found. */
function asMeasured(node: EditorNode): EditorNode {
  // Both have to be there: a node that hasn't been measured yet keeps its expected handles.
  if (!node.handles || !node.measured) return node;
  const { handles: _expected, ...measured } = node;
  return measured;
}

const sameIds = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((id, index) => id === other[index]);

/**
 * Items whose selection stays as it was remain the same objects; a missing flag counts as not
 * selected.
 */
const marked = <Item extends { readonly id: string; selected?: boolean }>(
  items: readonly Item[],
  ids: ReadonlySet<string>,
): Item[] =>
  items.map((item) =>
    (item.selected ?? false) === ids.has(item.id) ? item : { ...item, selected: ids.has(item.id) },
  );

/**
 * A route is stale as soon as either of its ends has moved. If none is, the same object comes
 * back.
 */
const without = (
  routes: Readonly<Record<string, OrchestrationEdgeRoute>>,
  edges: readonly EditorEdge[],
  moved: ReadonlySet<string>,
) => {
  const stale = new Set(
    edges.filter(({ source, target }) => moved.has(source) || moved.has(target)).map(({ id }) => id),
  );
  return stale.size === 0
    ? routes
    : Object.fromEntries(Object.entries(routes).filter(([id]) => !stale.has(id)));
};

/** What the canvas draws of a session's graph: positions during a drag, sizes and the selection are only here. */
export class CanvasModel {
  readonly store: Store<CanvasState>;
  readonly #session: GraphSession;
  /**
   * One issue for each node, the first in the order of the analysis.
   */
  #issues: ReadonlyMap<string, NodeIssue> = new Map();
  #edgeIssues: ReadonlySet<string> = new Set();
  #routes: Readonly<Record<string, OrchestrationEdgeRoute>> = {};
  /** Until it ends, the graph's own positions are out of date. */
  #isDragging = false;
  #hoveredEdgeId: string | undefined;
  /**
   * The pending end of a hover; there is at most one.
   */
  #leaving: ReturnType<typeof setTimeout> | undefined;

  readonly #t: Translate | undefined;

  constructor(session: GraphSession, t?: Translate) {
    this.#session = session;
    this.#t = t;
    const { definition } = session;
    const context = { issues: this.#issues, t };
    this.store = createStore<CanvasState>({
      nodes: toFlowNodes(definition, context),
      edges: toFlowEdges(definition, context),
      selectedNodeIds: [],
      selectedEdgeIds: [],
      issues: [],
    });
  }

  get sizes(): MeasuredSizes {
    return measuredSizes(this.store.get().nodes);
  }

  /** Call the result to stop. */
  follow(): () => void {
    // The definition last compared with. Nodes, edges and viewport are compared by reference, so a
    // change to anything else in the session draws nothing.
    let shown = this.#session.definition;
    this.#project();
    return this.#session.store.subscribe(() => {
      const { definition } = this.#session;
      if (
        definition.nodes === shown.nodes &&
        definition.edges === shown.edges &&
        definition.viewport === shown.viewport
      )
        return;
      // What a setting says on its node comes with its problems, once the keys are quiet.
      const isTyping = definition.viewport === shown.viewport && isDrawnAlike(definition, shown);
      // Moves on even when drawing is skipped, so that the next change is compared with the latest
      // definition. What was skipped is drawn with the next projection, such as the one in
      // `showAnalysis`.
      shown = definition;
      if (!isTyping) this.#project();
    });
  }

  showAnalysis({ issues, edgeIssues, routes }: GraphAnalysis): void {
    const first = new Map<string, NodeIssue>();
    for (const issue of issues)
      if (issue.nodeId !== undefined && !first.has(issue.nodeId)) first.set(issue.nodeId, issue);
    // What says the same stays the same object, so that its node isn't drawn again.
    for (const [id, issue] of first) {
      const known = this.#issues.get(id);
      if (known?.id === issue.id && known.message === issue.message) first.set(id, known);
    }
    // These three fields have to be set before projecting, which reads them to build nodes and
    // edges.
    this.#issues = first;
    this.#edgeIssues = edgeIssues;
    this.#routes = replaceEqualDeep(this.#routes, routes);
    // Set separately, because `#show` passes on only nodes, edges and the selection. This is the
    // full list, including issues that belong to no node.
    this.store.set({ issues });
    this.#project();
  }

  changeNodes(changes: NodeChangeset<EditorNode>): void {
    const { nodes } = this.store.get();
    // Position changes without a position are left out, so they neither start a drag nor count as
    // a step of one.
    const moves = new Map(
      changes
        .getByType("position")
        .flatMap(({ id, position }) => (position ? [[id, position] as const] : [])),
    );
    const changed = changes.applyTo(nodes);
    if (moves.size === 0) {
      const isMeasured = changes.getByType("dimensions").length > 0;
      // Frames are worked out again only when sizes came in; a mere change of selection can't
      // alter them.
      this.#show({ nodes: isMeasured ? withFrames(changed.map(asMeasured)) : changed });
      return;
    }
    // Members are moved first, so that the frames are worked out from where they stand now.
    const next = withFrames(this.#withMembersMoved(nodes, changed, moves));
    // The edges were rebuilt at the first step of the drag, so later steps leave them alone.
    if (this.#isDragging) {
      this.#show({ nodes: next });
      return;
    }
    // From here until `commitMoves`, `#project` does nothing. The old routes have to go before the
    // edges are rebuilt, or the edges would still be built from them.
    this.#isDragging = true;
    this.#leaveRoutes(new Set(moves.keys()));
    this.#show({ nodes: next, edges: this.#flowEdges() });
  }

  changeEdges(changes: EdgeChangeset<EditorEdge>): void {
    this.#show({ edges: changes.applyTo(this.store.get().edges) });
  }

  select(nodeIds: Iterable<string>, edgeIds: Iterable<string> = []): void {
    const { nodes, edges } = this.store.get();
    // Selects exactly these and deselects everything else, edges too when none are given.
    this.#show({ nodes: marked(nodes, new Set(nodeIds)), edges: marked(edges, new Set(edgeIds)) });
  }

  /** Leaving an edge counts only after a moment, since its button stands beside it. */
  hoverEdge(edgeId: string | undefined): void {
    // Pointing at something again within the 250 ms cancels the leaving, so the edge stays active
    // without a flicker.
    clearTimeout(this.#leaving);
    const show = () => {
      this.#hoveredEdgeId = edgeId;
      // An empty change is enough, as `#show` works out the active edge each time.
      this.#show({});
    };
    if (edgeId === undefined) this.#leaving = setTimeout(show, LEAVE_MS);
    else if (edgeId !== this.#hoveredEdgeId) show();
  }

  /** Writes where the nodes have been dragged to. */
  commitMoves(): void {
    // Has to come first, since `#project` returns at once while the flag is set.
    this.#isDragging = false;
    const moved = this.store.get().nodes.flatMap(({ id, position, data: { node } }) => {
      // A node stored at 100 and dragged to 100.4 rounds back to 100 and isn't written.
      const { x, y } = { x: Math.round(position.x), y: Math.round(position.y) };
      return x === node.position.x && y === node.position.y ? [] : [[id, { x, y }] as const];
    });
    if (moved.length > 0) this.#session.edit({ type: "MOVE_NODES", positions: Object.fromEntries(moved) });
    // Needed even when nothing has moved, because graph changes that arrived during the drag were
    // not drawn.
    this.#project();
  }

  moveBy(nodeIds: readonly string[], { x, y }: OrchestrationPoint): void {
    const { nodes } = this.#session.definition;
    // A frozen node isn't moved for its own sake, but it still goes along when a container around
    // it moves.
    const moves = new Map(
      nodes.flatMap(({ id, position, frozen }) =>
        nodeIds.includes(id) && !frozen ? [[id, { x: position.x + x, y: position.y + y }] as const] : [],
      ),
    );
    const positions = Object.fromEntries(propagateGroupMoves(nodes, moves));
    if (moves.size > 0) this.#session.edit({ type: "MOVE_NODES", positions });
  }

  #withMembersMoved(
    before: readonly EditorNode[],
    after: EditorNode[],
    moves: ReadonlyMap<string, OrchestrationPoint>,
  ): EditorNode[] {
    // Only a container, or a node with hidden ones, can carry others along. Other drags skip the
    // walk through the groups.
    if (!before.some(({ id, type, data }) => moves.has(id) && (type === "container" || data.hiddenCount > 0)))
      return after;
    // Starts from the drawn positions, as the session's are behind during a drag. For a container
    // stored at 100, drawn at 110 and now going to 115, members must move by 5, not 15.
    const placed = before.map(({ position, data: { node } }) => ({ ...node, position }));
    const all = propagateGroupMoves(placed, moves);
    return after.map((node) => {
      // Nodes in `moves` already got their position when the changes were applied.
      const position = all.get(node.id);
      return position && !moves.has(node.id) ? { ...node, position } : node;
    });
  }

  #leaveRoutes(moved: ReadonlySet<string>): void {
    this.#routes = without(this.#routes, this.store.get().edges, moved);
  }

  #flowEdges(): EditorEdge[] {
    const context = { issues: this.#issues, edgeIssues: this.#edgeIssues, routes: this.#routes, t: this.#t };
    return toFlowEdges(this.#session.definition, context, this.store.get().edges);
  }

  #project(): void {
    if (this.#isDragging) return;
    const former = this.store.get().nodes;
    // Remembered to tell which nodes the new projection puts elsewhere. A node that wasn't drawn
    // before doesn't count as moved.
    const places = new Map(former.map(({ id, position }) => [id, position]));
    const nodes = toFlowNodes(this.#session.definition, { issues: this.#issues }, former);
    const moved = nodes.flatMap(({ id, position }) => {
      const before = places.get(id);
      return before && (before.x !== position.x || before.y !== position.y) ? [id] : [];
    });
    // Before `#flowEdges`, which reads the routes that are left.
    if (moved.length > 0) this.#leaveRoutes(new Set(moved));
    this.#show({ nodes, edges: this.#flowEdges() });
  }

  /** An edge that is pointed at, or the only one on from the selected node. */
  #withActiveEdge(edges: EditorEdge[], selectedNodeIds: readonly string[]): EditorEdge[] {
    // With nothing selected, `selected` is undefined and no edge matches; with two or more nodes
    // selected, none is looked for.
    const [selected, ...others] = selectedNodeIds;
    const next = others.length === 0 ? edges.filter(({ source }) => source === selected) : [];
    // A node with two outgoing edges has no obvious next one, so neither becomes active.
    const nextId = next.length === 1 ? next[0]?.id : undefined;
    const isActive = (id: string) => id === nextId || id === this.#hoveredEdgeId;
    // Returns the same array when no edge changes, so that the store sees no new edges.
    if (edges.every(({ id, data }) => data?.isActive === isActive(id))) return edges;
    return edges.map((edge) =>
      !edge.data || edge.data.isActive === isActive(edge.id)
        ? edge
        : { ...edge, data: { ...edge.data, isActive: isActive(edge.id) } },
    );
  }

  /**
   * Brings selection and active edge into line with the change before writing all of it at once.
   * The selected ids are read from the items' own flags, and the former arrays stay when they hold
   * the same ids in the same order.
   */
  #show(change: Partial<Pick<CanvasState, "nodes" | "edges">>): void {
    const state = this.store.get();
    const nodeIds = change.nodes ? idsOf(change.nodes) : state.selectedNodeIds;
    const selectedNodeIds = sameIds(nodeIds, state.selectedNodeIds) ? state.selectedNodeIds : nodeIds;
    // After the node selection, on which the active edge depends.
    const edges = this.#withActiveEdge(change.edges ?? state.edges, selectedNodeIds);
    const edgeIds = change.edges ? idsOf(edges) : state.selectedEdgeIds;
    this.store.set({
      ...change,
      edges,
      selectedNodeIds,
      selectedEdgeIds: sameIds(edgeIds, state.selectedEdgeIds) ? state.selectedEdgeIds : edgeIds,
    });
  }
}
