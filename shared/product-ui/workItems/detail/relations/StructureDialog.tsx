/*
 * Draws the work item with its ancestors and descendants as a tree in a dialog. The layout
 * function decides the position of each card; this code turns the result into React Flow nodes and
 * edges and keeps the whole tree in view as the container changes size. The graph is for reading
 * and navigating only: a click on a card closes the dialog and opens that item. The dialog is open
 * for as long as it is mounted, so the caller must unmount it in onClose.
 */
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { Handle, Position, ReactFlow, useReactFlow, type Node, type NodeProps } from "@xyflow/react";
import "@xyflow/react/dist/base.css";
import { useEffect, useMemo, useRef, type RefObject } from "react";
import { cn } from "../../../components/cn.ts";
import { glide, isMotionReduced } from "../../../components/motion.ts";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "../../../components/overlays/Dialog.tsx";
import { useStableCallback } from "../../../data/useStableCallback.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { WorkStatusIcon } from "../../fields/glyphs.tsx";
import { workStatusLabel } from "../../fields/labels.ts";
import { useWorkItemPorts } from "../ports.ts";
import { layoutWorkItemStructure, type StructureNode } from "./structureLayout.ts";

/**
 * The zoom limit of 1 keeps a tree of two or three cards from being blown up beyond its normal
 * size.
 */
const FIT = { padding: 0.22, maxZoom: 1 };
/**
 * Must stay smaller than the steps in structureLayout. A sibling step of 268 leaves 32 between
 * cards, a level step of 168 leaves 72, and an ancestor step of 152 leaves 56.
 */
const NODE_SIZE = { width: 236, height: 96 };

type ItemNode = Node<{ readonly placed: StructureNode; readonly onOpen: (id: string) => void }>;

/**
 * The handles are invisible but needed, since React Flow attaches edges to them: lines leave a
 * parent at the bottom and enter a child at the top. React Flow turns pointer events off for nodes
 * that can't be dragged or selected, so the button turns them on again for itself.
 */
function ItemCard({ data: { placed, onOpen } }: NodeProps<ItemNode>) {
  const t = useTranslate();
  const { item, caption, current } = placed;
  return (
    <>
      <Handle type="target" position={Position.Top} className="invisible" />
      <button
        type="button"
        aria-current={current}
        className={cn(
          "pointer-events-auto flex size-full flex-col gap-1 rounded-lg border bg-surface px-3 py-2 text-left shadow-raised",
          current ? "border-accent-ink" : "border-line hover:border-edge",
        )}
        onClick={() => onOpen(item.id)}
      >
        <span className="flex justify-between text-xs text-muted">
          <span>{item.identifier}</span>
          {caption}
        </span>
        <span className="line-clamp-2 grow text-sm leading-4.5 font-medium">{item.title}</span>
        <span className="flex items-center gap-1.5 text-xs text-muted">
          <WorkStatusIcon status={item.status} />
          {workStatusLabel(item.status, t)}
        </span>
      </button>
      <Handle type="source" position={Position.Bottom} className="invisible" />
    </>
  );
}

/**
 * Kept outside the component because React Flow expects the same object on each render; a new one
 * would make it mount the cards afresh.
 */
const nodeTypes = { item: ItemCard };

/**
 * Renders nothing. It is a component of its own because useReactFlow has to run below ReactFlow to
 * reach that graph.
 */
function StructureFitView({
  containerRef,
  nodeCount,
}: {
  readonly containerRef: RefObject<HTMLElement | null>;
  readonly nodeCount: number;
}) {
  const { fitView } = useReactFlow();
  // A change in the number of nodes sets up a new observer, and its first report fits the view to
  // the new tree.
  useEffect(() => {
    let frame = 0;
    // It also reports the size that the container has at the start.
    const observer = new ResizeObserver(() => {
      // Several size reports before the next frame end in a single fit, the latest one.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => void fitView({ ...FIT, ...glide(180) }));
    });
    if (containerRef.current) observer.observe(containerRef.current);
    // The pending frame has to go as well, or it would call fitView after the graph is gone.
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [containerRef, nodeCount, fitView]);
  return undefined;
}

interface StructureDialogProps {
  readonly item: WorkItemDetail;
  readonly resources: Pick<WorkItemResources, "ancestors" | "descendants">;
  readonly onClose: () => void;
}

export function StructureDialog({
  item,
  resources: { ancestors, descendants },
  onClose,
}: StructureDialogProps) {
  const t = useTranslate();
  const { onOpenWorkItemDetail } = useWorkItemPorts();
  const container = useRef<HTMLDivElement>(null);
  // The card of the item itself only closes the dialog, since its detail is what the dialog was
  // opened from.
  const onOpen = useStableCallback((id: string) => {
    onClose();
    if (id !== item.id) onOpenWorkItemDetail(id);
  });
  // Builds nodes and edges only when the data, the language function or the handler changes, so
  // that other renders hand React Flow the same arrays.
  const graph = useMemo(() => {
    const layout = layoutWorkItemStructure(item, ancestors, descendants, t);
    const nodes = layout.map((placed): ItemNode => ({
      ...NODE_SIZE,
      id: placed.item.id,
      type: "item",
      position: { x: placed.x, y: placed.y },
      data: { placed, onOpen },
    }));
    // Skipping the first node makes the index point at the node just before the current one in the
    // layout. Ancestors and the item itself form a chain, so each hangs from that previous node;
    // descendants hang from their own parentId. For grandparent, parent, item and child, the edge
    // into the item starts at index 1, the parent. The topmost node gets no edge.
    const edges = layout.slice(1).map((placed, previous) => ({
      id: placed.item.id,
      source: (placed.ancestor || placed.current ? layout[previous]?.item.id : placed.item.parentId) ?? "",
      target: placed.item.id,
      type: "smoothstep",
      style: { stroke: "var(--color-edge)" },
    }));
    return { nodes, edges };
  }, [item, ancestors, descendants, t, onOpen]);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent size="wide" aria-describedby={undefined} className="h-160 overflow-hidden">
        <DialogHeader>
          <DialogTitle>{t("work.structure.title")}</DialogTitle>
        </DialogHeader>
        <div
          ref={container}
          className="min-h-0 grow border-t border-line [--xy-background-color:var(--color-canvas)]"
        >
          <ReactFlow
            {...graph}
            nodeTypes={nodeTypes}
            minZoom={0.1}
            zoomOnDoubleClick={!isMotionReduced()}
            proOptions={{ hideAttribution: true }}
            nodesDraggable={false}
            nodesConnectable={false}
            nodesFocusable={false}
            edgesFocusable={false}
            elementsSelectable={false}
          >
            <StructureFitView containerRef={container} nodeCount={graph.nodes.length} />
          </ReactFlow>
        </div>
      </DialogContent>
    </Dialog>
  );
}
