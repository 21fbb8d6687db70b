/*
 * Connects React Flow's canvas with the editor's session and model. Nodes and edges come from the
 * canvas store, and changes to them go back to the model, while connections and moves into frames
 * become session edits. A connection that ends in the open leads to the palette, and a component
 * dropped from there is added where it fell. The view starts at the saved viewport if that still
 * shows a node, and otherwise at the beginning of the flow.
 */
import { findComponent } from "@corvane/client-sdk/orchestrations/components/registry.ts";
import {
  ConnectionLineType,
  SelectionMode,
  useReactFlow,
  type Connection as FlowConnection,
  type FinalConnectionState,
  type MiniMapProps,
  type ReactFlowInstance,
} from "@xyflow/react";
import {
  startTransition,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
  type DragEvent,
  type ReactNode,
} from "react";
import { productToast } from "../../../components/feedback/ProductToaster.tsx";
import { GraphCanvas } from "../../../components/graphs/GraphCanvas.tsx";
import { useStore } from "../../../data/store.ts";
import { useStableCallback } from "../../../data/useStableCallback.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { connectionProblem, matchingInput, type Connection, type OpenEnd } from "../connections.ts";
import { useEditor } from "../context.ts";
import { draftEdge, moveToContainer } from "../edits.ts";
import { BLOCKS_ZOOM, BlocksContext } from "./blocks.ts";
import "./canvas.css";
import { findScopeEntryNode, portOfHandle, type EditorEdge, type EditorNode } from "./flow.ts";
import { FlowEdge } from "./FlowEdge.tsx";
import { boundsOf, defaultNodeSize, GRID, isContainer, NODE_WIDTH } from "./geometry.ts";
import { NodeIcons } from "./icons.tsx";
import { ContainerNode, NoteNode, StepNode } from "./StepNode.tsx";
import { readSavedCanvasViewport, saveCanvasViewport, type CanvasViewport } from "./viewport.ts";

/** Of a component that is dragged from the palette. */
export const COMPONENT_DRAG_TYPE = "application/x-corvane-orchestration-component";

/**
 * Kept outside the component, because React Flow expects these maps to stay the same object
 * between renders.
 */
const nodeTypes = { step: StepNode, container: ContainerNode, note: NoteNode };
const edgeTypes = { flow: FlowEdge };
const SNAP: [number, number] = [GRID, GRID];
/** Ctrl or Command adds to a selection, and Shift draws one. */
const ADDITION_KEYS = ["Control", "Meta", "Shift"];

const map: Pick<MiniMapProps<EditorNode>, "nodeColor"> = {
  // An error wins over the node's type, so a container with an error stands out in the map too.
  nodeColor: ({ data: { issue }, type }) => {
    if (issue?.severity === "error") return "var(--color-warning-ink)";
    return type === "container" ? "var(--color-fill)" : "var(--color-edge)";
  },
};

interface EditorCanvasProps {
  /** Remembers where the canvas was left. */
  readonly viewportKey: string;
  /** The canvas shows its beginning, or what was last looked at. */
  readonly onReady?: () => void;
  /**
   * While true, dragging, connecting and dropping are off, but the view can still be moved and
   * nodes opened.
   */
  readonly isWaiting: boolean;
  readonly onOpenNode: (nodeId: string) => void;
  readonly children?: ReactNode;
}

/** Toolbar and grid need some room above the first node. */
const HEADROOM = 48;

export function EditorCanvas({ viewportKey, onReady, isWaiting, onOpenNode, children }: EditorCanvasProps) {
  const t = useTranslate();
  const { session, canvas, isEditable, openPalette, addComponent } = useEditor();
  const nodes = useStore(canvas.store, (state) => state.nodes);
  const edges = useStore(canvas.store, (state) => state.edges);
  const { screenToFlowPosition, setViewport } = useReactFlow();
  const container = useRef<HTMLDivElement>(null);
  const saved = useMemo(() => readSavedCanvasViewport(viewportKey), [viewportKey]);

  // Starts true just for a saved zoom below BLOCKS_ZOOM. Zooming in past that limit turns it off,
  // and nothing turns it on again while the canvas is mounted.
  const [hasBlocks, setBlocks] = useState(saved !== undefined && saved.zoom < BLOCKS_ZOOM);
  const fillNearby = (zoom: number) => {
    // The first check keeps the many move events from setting state once the blocks are gone. As a
    // transition, the redraw of the nodes can be interrupted by the ongoing gesture.
    if (hasBlocks && zoom >= BLOCKS_ZOOM) startTransition(() => setBlocks(false));
  };

  /** Shows the flow's first nodes in a readable size. */
  const showBeginning = ({ setViewport }: Pick<ReactFlowInstance<EditorNode, EditorEdge>, "setViewport">) => {
    const { nodes: all } = session.definition;
    const { clientWidth: width = 0, clientHeight: height = 0 } = container.current ?? {};
    const content = boundsOf(all.map((node) => ({ ...node.position, ...defaultNodeSize(node) })));
    // An empty graph has no bounds, and a width of 0 means that the container isn't laid out, so
    // there is nothing to fit.
    if (!content || width === 0) return;
    const entry = findScopeEntryNode(all)?.position ?? content;
    // Fits the content with 48 pixels to spare on each side, but stays between 0.85 and 1. In a
    // 1200 by 800 canvas, content of 600 by 1000 gives 1200 / 696 = 1.72 and 800 / 1096 = 0.73,
    // which is raised to 0.85. The flow then runs out at the bottom instead of becoming too small
    // to read.
    const zoom = Math.max(0.85, Math.min(1, width / (content.width + 96), height / (content.height + 96)));
    // Narrow content is centred as a whole. In wider content the entry node is centred instead, as
    // the middle of the graph could leave it out of sight.
    const isNarrow = content.width * zoom < width - 48;
    const centre = isNarrow ? content.x + content.width / 2 : entry.x + NODE_WIDTH / 2;
    // Puts the content's top 64 pixels below the canvas's edge at any zoom. With content.y 100 and
    // zoom 0.85, y is 64 - 85 = -21, and the top appears at 85 - 21 = 64.
    void setViewport({ x: width / 2 - centre * zoom, y: HEADROOM + 16 - content.y * zoom, zoom });
  };

  /** What was left in a larger window may show nothing in this one. */
  const showsNodes = ({ x, y, zoom }: CanvasViewport) => {
    const { clientWidth: width = 0, clientHeight: height = 0 } = container.current ?? {};
    // True if any part overlaps the canvas. At a width of 1000, a node from 1500 is out of sight,
    // while one from -100 with an extent of 200 is in. A canvas without a width can't be judged,
    // so the saved view counts as good.
    const isInSight = (start: number, extent: number, room: number) => start < room && start + extent > 0;
    const { nodes: all } = session.definition;
    return (
      width === 0 ||
      all.some((node) => {
        const size = defaultNodeSize(node);
        const { position } = node;
        return (
          isInSight(position.x * zoom + x, size.width * zoom, width) &&
          isInSight(position.y * zoom + y, size.height * zoom, height)
        );
      })
    );
  };

  // A template or a file has filled the empty canvas.
  const showFilled = useEffectEvent(
    () => session.definition.nodes.length > 1 && showBeginning({ setViewport }),
  );
  const isEmpty = nodes.length === 0;
  // Starts with the current state, so a graph that has nodes from the outset doesn't trigger the
  // effect below. Its first view is set in onInit.
  const wasEmpty = useRef(isEmpty);
  useEffect(() => {
    // Acts on the change from empty to filled. A single new node leaves the view alone, because
    // showFilled asks for more than one.
    if (wasEmpty.current && !isEmpty) showFilled();
    wasEmpty.current = isEmpty;
  }, [isEmpty]);

  const nodeOf = (id: string | null | undefined) => session.definition.nodes.find((node) => node.id === id);

  const connectionOf = ({
    source,
    target,
    sourceHandle,
    targetHandle,
  }: FlowConnection): Connection | undefined => {
    // A source that has left the definition gives undefined, which connect ignores.
    const node = nodeOf(source);
    return (
      node && {
        sourceNodeId: source,
        sourcePort: portOfHandle(node, sourceHandle),
        targetNodeId: target,
        targetPort: targetHandle ?? "in",
      }
    );
  };

  const connect = (connection: Connection | undefined) => {
    if (!connection) return;
    // The rules are checked against the definition at this moment. A problem is shown as a message
    // and no edge is added.
    const problem = connectionProblem(session.definition, connection);
    if (problem) productToast.error(t(`orchestration.problem.${problem}`));
    else session.edit({ type: "ADD_EDGE", edge: draftEdge(connection) });
  };

  /** Dropped on a node, it is connected with what fits there; on the canvas, a new node is chosen for it. */
  const endConnection = (event: MouseEvent | TouchEvent, state: FinalConnectionState) => {
    const { fromNode, fromHandle, toHandle } = state;
    const from = nodeOf(fromNode?.id);
    // A valid connection to a handle has already gone through onConnect, and handling it here too
    // would try to add the edge twice.
    if (!from || !fromHandle || (toHandle && state.isValid)) return;
    // When a touch ends, its finger is found in changedTouches and no longer in touches.
    const { clientX: x, clientY: y } =
      "changedTouches" in event ? (event.changedTouches[0] ?? { clientX: 0, clientY: 0 }) : event;
    // A connection can be drawn from either end. Drawn from an input, the node it started at is
    // the target of the new edge.
    const isAfter = fromHandle.type === "source";
    const port = isAfter ? portOfHandle(from, fromHandle.id) : (fromHandle.id ?? "in");
    const under = document.elementFromPoint(x, y)?.closest<HTMLElement>(".react-flow__node");
    const other = nodeOf(under?.dataset["id"]);
    // An open container counts as canvas, since a drop inside it is meant for the space between
    // its nodes. A minimized one takes the connection like any other node.
    if (other && other !== from && !(isContainer(other) && !other.minimized)) {
      connect(
        isAfter
          ? {
              sourceNodeId: from.id,
              sourcePort: port,
              targetNodeId: other.id,
              targetPort: matchingInput(from, port, other) ?? "in",
            }
          : {
              sourceNodeId: other.id,
              sourcePort: portOfHandle(other, undefined),
              targetNodeId: from.id,
              targetPort: port,
            },
      );
      return;
    }
    // A click on a handle has its own meaning.
    const start = state.from && screenToFlowPosition({ x, y }, { snapToGrid: false });
    // Back on its own node, or moved by less than two grid steps, the gesture opens nothing. The
    // start is measured without snapping, as rounding to the grid would distort so short a
    // distance.
    if (other === from || !start || Math.hypot(start.x - state.from.x, start.y - state.from.y) < 2 * GRID)
      return;
    const end: OpenEnd = { node: from, port, side: isAfter ? "after" : "before" };
    const at = screenToFlowPosition({ x, y });
    // After a node, the pointer marks the new node's top centre, so half a width is taken off. The
    // anchor stays in window coordinates, while the position is in the flow's.
    openPalette({ anchor: { x, y }, position: isAfter ? { x: at.x - NODE_WIDTH / 2, y: at.y } : at, end });
  };

  /** A node dropped into another frame belongs there from now on. */
  const endDrag = (_event: unknown, _node: EditorNode, dragged: EditorNode[]) => {
    // Comes first, because the frame test and moveToContainer below read the store and the
    // definition after the move.
    canvas.commitMoves();
    const flow = canvas.store.get().nodes;
    const moving = new Set(dragged.map(({ id }) => id));
    // Frames that are being dragged are left out, so a frame can't be taken for its own target.
    const frames = flow.filter(({ id, type, hidden }) => type === "container" && !hidden && !moving.has(id));
    if (frames.length === 0) return;
    // The node's centre decides. At x 300 with a width of 200 it is 400, which lies in a frame
    // from 350 to 800 although the node's left edge doesn't. Of nested frames, the one with the
    // highest zIndex wins, and a node that hasn't been measured is judged by its corner.
    const frameAt = ({ position, measured }: EditorNode) => {
      const x = position.x + (measured?.width ?? 0) / 2;
      const y = position.y + (measured?.height ?? 0) / 2;
      return frames
        .filter(
          (frame) =>
            x > frame.position.x &&
            y > frame.position.y &&
            x < frame.position.x + (frame.width ?? 0) &&
            y < frame.position.y + (frame.height ?? 0),
        )
        .toSorted((one, other) => (other.zIndex ?? 0) - (one.zIndex ?? 0))[0]?.id;
    };
    // Nodes whose group is dragged as well stay with that group and aren't moved into a frame by
    // themselves.
    const outer = dragged.filter(({ data }) => !moving.has(data.node.groupId ?? ""));
    // Collects the nodes by the frame they enter. A node dropped outside all frames keeps its
    // group, and one that stays within its own needs no edit.
    const entering = Map.groupBy(
      outer.filter((node) => frameAt(node) !== undefined && frameAt(node) !== node.data.node.groupId),
      frameAt,
    );
    // Reads session.definition anew for each frame, so a later move builds on the earlier ones.
    for (const [frameId, members] of entering)
      session.edit(
        ...moveToContainer(
          session.definition,
          members.map(({ id }) => id),
          frameId,
        ),
      );
  };

  const dropComponent = (event: DragEvent) => {
    const key = event.dataTransfer.getData(COMPONENT_DRAG_TYPE);
    // Other data dragged onto the canvas gives a key that findComponent doesn't know, and is
    // ignored.
    if (!isEditable || isWaiting || !findComponent(key)) return;
    event.preventDefault();
    const at = screenToFlowPosition({ x: event.clientX, y: event.clientY }, { snapToGrid: false });
    addComponent(key, { position: at });
  };

  const openNode = useStableCallback((_event: unknown, { id }: EditorNode) => onOpenNode(id));
  const canEdit = isEditable && !isWaiting;
  return (
    <div ref={container} className="relative size-full">
      <BlocksContext value={hasBlocks}>
        <GraphCanvas<EditorNode, EditorEdge>
          map={map}
          data-waiting={isWaiting || undefined}
          nodes={nodes}
          edges={edges}
          nodeTypes={nodeTypes}
          edgeTypes={edgeTypes}
          {...(saved && { defaultViewport: saved })}
          onInit={(instance) => {
            // The saved viewport is already in place as the default, so it is replaced just when
            // it shows no node at the container's present size.
            if (!saved || !showsNodes(saved)) showBeginning(instance);
            onReady?.();
          }}
          onlyRenderVisibleElements
          snapToGrid
          snapGrid={SNAP}
          nodesDraggable={canEdit}
          nodesConnectable={canEdit}
          nodesFocusable={false}
          edgesFocusable={false}
          elevateNodesOnSelect={false}
          connectOnClick={false}
          connectionLineType={ConnectionLineType.SmoothStep}
          deleteKeyCode={null}
          selectionMode={SelectionMode.Partial}
          multiSelectionKeyCode={ADDITION_KEYS}
          panOnScroll
          zoomOnDoubleClick={false}
          connectionRadius={28}
          nodeDragThreshold={3}
          onNodesChange={useStableCallback((changes) => canvas.changeNodes(changes))}
          onEdgesChange={useStableCallback((changes) => canvas.changeEdges(changes))}
          onConnect={(connection) => connect(connectionOf(connection))}
          onConnectEnd={endConnection}
          onNodeDragStop={endDrag}
          onSelectionDragStop={(event, dragged) => dragged[0] && endDrag(event, dragged[0], dragged)}
          onNodeClick={openNode}
          // Each edge gets these, and would be drawn again with every new function.
          onEdgeMouseEnter={useStableCallback((_event, { id }) => canvas.hoverEdge(id))}
          onEdgeMouseLeave={useStableCallback(() => canvas.hoverEdge(undefined))}
          onMove={(_event, { zoom }) => fillNearby(zoom)}
          onMoveEnd={(_event, viewport) => {
            fillNearby(viewport.zoom);
            // Saved when a movement ends, not during it, which spares a write for each step.
            saveCanvasViewport(viewportKey, viewport);
          }}
          onDragOver={(event) => {
            // Browsers allow a drop just where dragover is cancelled. The data itself can't be
            // read until the drop, so the type has to do here.
            if (event.dataTransfer.types.includes(COMPONENT_DRAG_TYPE)) event.preventDefault();
          }}
          onDrop={dropComponent}
        >
          {children}
          <NodeIcons />
        </GraphCanvas>
      </BlocksContext>
    </div>
  );
}
