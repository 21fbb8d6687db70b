/*
 * Draws the link graph of a wiki, either around the open note or as a whole, and lets the user
 * search it and open notes from it. Data flows one way: the loaded graph is trimmed to the
 * neighbourhood when needed, then laid out asynchronously, and only then turned into canvas
 * elements. Hovering and searching bypass that path and mark the drawn DOM elements directly. The
 * drawing has to sit inside the flow provider, since search moves the viewport through its hook.
 */
import {
  Handle,
  Position,
  ReactFlowProvider,
  useReactFlow,
  type Edge,
  type Node,
  type NodeProps,
} from "@xyflow/react";
import { useEffect, useMemo, useRef, useState } from "react";
import { ErrorState, LoadingState } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { SearchField } from "../../components/forms/SearchField.tsx";
import { SegmentedControl } from "../../components/forms/SegmentedControl.tsx";
import { GraphCanvas } from "../../components/graphs/GraphCanvas.tsx";
import { glide } from "../../components/motion.ts";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { OpenWiki } from "../context.ts";
import { personalWikiIndexErrorKey } from "../errors.ts";
import { collectGraphElements } from "./elements.ts";
import { neighbourhood, placeNodes, type Places } from "./layout.ts";
import { useWikiGraph, type WikiLinkGraph } from "./useWikiGraph.ts";

interface NodeData extends Record<string, unknown> {
  readonly label: string;
  readonly linkCount: number;
  readonly isOpen: boolean;
}

type WikiNode = Node<NodeData>;

const SIZE = 12;

/**
 * Both handles sit at the same hidden spot near the dot, so that the straight edges seem to run
 * from dot to dot, whatever their direction.
 */
function Dot({ data: { label, linkCount, isOpen } }: NodeProps<WikiNode>) {
  // The root keeps well-linked notes from dwarfing the rest: 0 links give 12 pixels, 4 give 18, 25
  // give 27, and from 29 on the size stays at 28.
  const size = SIZE + Math.min(16, Math.sqrt(linkCount) * 3);
  return (
    <div className="personal-wiki-graph-node flex w-28 flex-col items-center gap-1 transition-opacity data-far:opacity-20">
      <span
        className={cn("rounded-full border-2 border-surface", isOpen ? "bg-accent" : "bg-edge")}
        style={{ width: size, height: size }}
      />
      <span className={cn("line-clamp-2 max-w-full text-center text-xs", isOpen && "font-semibold")}>
        {label}
      </span>
      <Handle type="target" position={Position.Top} className="invisible top-2!" isConnectable={false} />
      <Handle type="source" position={Position.Top} className="invisible top-2!" isConnectable={false} />
    </div>
  );
}

/**
 * Kept outside the component, as React Flow expects the same object on each render and would
 * otherwise set up its nodes again.
 */
const nodeTypes = { wiki: Dot };

/**
 * Lays out the graph in the background and returns undefined until its places are ready. A new
 * graph or centre aborts the run before it.
 */
function usePlaces(graph: WikiLinkGraph | undefined, centre: string | undefined): Places | undefined {
  const [placed, setPlaced] = useState<{ graph: WikiLinkGraph; places: Places }>();
  useEffect(() => {
    if (!graph) return;
    const controller = new AbortController();
    // An aborted run rejects, so the rejection is swallowed here; the run that replaced it
    // delivers the places.
    placeNodes(graph, centre, controller.signal).then(
      (places) => setPlaced({ graph, places }),
      () => undefined,
    );
    return () => controller.abort();
  }, [graph, centre]);
  // Places are kept together with the graph they were made for. Right after a change the old ones
  // no longer match, and the caller shows the loading state rather than new nodes at old
  // positions.
  return placed?.graph === graph ? placed?.places : undefined;
}

interface WikiGraphProps {
  readonly wiki: OpenWiki;
  readonly path: string | undefined;
  readonly onOpen: (path: string) => void;
}

function Graph({ wiki, path, onOpen }: WikiGraphProps) {
  const t = useTranslate();
  const [scope, setScope] = useState<"near" | "all">("near");
  const [search, setSearch] = useState("");
  // Without an open note there is nothing to be near to, so the whole wiki is drawn although the
  // scope still says "near".
  const isNear = scope === "near" && path !== undefined;
  const loaded = useWikiGraph(wiki, isNear ? path : undefined, true);
  // The loaded graph may hold more than the surroundings of the note, so it is trimmed here. The
  // memo matters beyond its own cost: a new object would start the layout again.
  const graph = useMemo(
    () => (loaded.data && isNear ? neighbourhood(loaded.data, path) : loaded.data),
    [loaded.data, isNear, path],
  );
  const places = usePlaces(graph, isNear ? path : undefined);
  const canvas = useRef<HTMLDivElement>(null);
  const { setCenter } = useReactFlow();

  // Opening another note while the whole wiki is shown only changes which node is marked as open;
  // the places stay as they are.
  const elements = useMemo(() => {
    if (!graph || !places) return undefined;
    const nodes = graph.graphNodes.map(({ id, label, linkCount }): WikiNode => ({
      id,
      type: "wiki",
      position: places.get(id) ?? { x: 0, y: 0 },
      data: { label, linkCount, isOpen: id === path },
      ariaLabel: label,
    }));
    const edges = graph.graphEdges.map(({ id, sourceNodeId, targetNodeId }): Edge => ({
      id,
      source: sourceNodeId,
      target: targetNodeId,
      type: "straight",
      focusable: false,
    }));
    return { nodes, edges };
  }, [graph, places, path]);

  /** Marks the drawn elements themselves, as drawing a thousand nodes again would take too long. */
  function highlight(id: string | undefined): void {
    if (!canvas.current || !graph) return;
    // Without an id no edge counts as near and no node as far, so the same loops also clear
    // earlier marks.
    const near = new Set([id]);
    const drawn = collectGraphElements(canvas.current);
    for (const edge of graph.graphEdges) {
      const isNearEdge = edge.sourceNodeId === id || edge.targetNodeId === id;
      if (isNearEdge) near.add(edge.sourceNodeId).add(edge.targetNodeId);
      // The canvas may leave out elements that are off screen, so an edge of the graph need not
      // have a drawn element.
      drawn.edges.get(edge.id)?.toggleAttribute("data-near", isNearEdge);
    }
    for (const [nodeId, element] of drawn.nodes)
      element.toggleAttribute("data-far", id !== undefined && !near.has(nodeId));
  }

  const query = search.trim().toLowerCase();
  // The first match in graph order, as in the search handler below, so that Enter opens the note
  // the view has moved to.
  const found =
    query === "" ? undefined : graph?.graphNodes.find(({ label }) => label.toLowerCase().includes(query));
  // Works with the text it is given, since the search state still holds the former value during
  // this call. An empty text finds nothing, which clears the highlight and leaves the view where
  // it is.
  function find(text: string): void {
    setSearch(text);
    const wanted = text.trim().toLowerCase();
    const node = graph?.graphNodes.find(({ label }) => wanted !== "" && label.toLowerCase().includes(wanted));
    const place = node && places?.get(node.id);
    highlight(node?.id);
    // A place is the top left corner of a node. Nodes are 112 pixels wide at the usual font size,
    // so adding 56 reaches their middle.
    if (place) void setCenter(place.x + 56, place.y + 20, { zoom: 1, ...glide(300) });
  }

  function content() {
    // An error replaces the canvas only when there is no graph to show; a failed reload leaves the
    // present picture standing.
    if (loaded.error !== undefined && !graph)
      return (
        <ErrorState
          message={t(personalWikiIndexErrorKey(loaded.error, "personalWiki.indexQueryFailed"))}
          onRetry={loaded.refetch}
        />
      );
    if (!elements) return <LoadingState />;
    if (elements.nodes.length === 0) return <EmptyState title={t("personalWiki.emptyGraph")} />;
    // The key mounts a new canvas for each note in the near scope, so that the view is fitted to
    // its surroundings again. The whole wiki has one key throughout and keeps the user's position.
    // Above 200 nodes, only those in view are rendered.
    return (
      <GraphCanvas<WikiNode>
        key={isNear ? path : "all"}
        label={t("personalWiki.graph")}
        nodes={elements.nodes}
        edges={elements.edges}
        nodeTypes={nodeTypes}
        fitView
        fitViewOptions={{ maxZoom: 1.2, padding: 0.15 }}
        nodesDraggable={false}
        nodesConnectable={false}
        onlyRenderVisibleElements={elements.nodes.length > 200}
        onNodeClick={(_event, { id }) => onOpen(id)}
        onNodeMouseEnter={(_event, { id }) => highlight(id)}
        onNodeMouseLeave={() => highlight(undefined)}
        onKeyDown={(event) => {
          // React Flow puts the node's id on the focusable wrapper, so Enter on a focused node
          // opens it like a click.
          const id = (event.target as HTMLElement).dataset["id"];
          if (event.key === "Enter" && id !== undefined) onOpen(id);
        }}
      />
    );
  }

  return (
    <div className="flex min-h-0 grow flex-col">
      <div className="flex h-11 shrink-0 items-center gap-2 px-3">
        <SearchField
          placeholder={t("personalWiki.findInGraph")}
          value={search}
          onValueChange={find}
          onKeyDown={(event) => event.key === "Enter" && found && onOpen(found.id)}
        />
        {loaded.data?.graphTruncated && (
          <span className="min-w-0 truncate text-sm text-muted">{t("personalWiki.graphTruncated")}</span>
        )}
        <span className="grow" />
        {path !== undefined && (
          <SegmentedControl
            aria-label={t("personalWiki.graph")}
            value={scope}
            onValueChange={setScope}
            choices={[
              { value: "near", label: t("personalWiki.graphNear") },
              { value: "all", label: t("personalWiki.graphAll") },
            ]}
          />
        )}
      </div>
      <div ref={canvas} className="min-h-0 grow">
        {content()}
      </div>
    </div>
  );
}

/** The wiki's notes and the links between them; it begins with the open note. */
export const WikiGraph = (props: WikiGraphProps) => (
  <ReactFlowProvider>
    <Graph {...props} />
  </ReactFlowProvider>
);
