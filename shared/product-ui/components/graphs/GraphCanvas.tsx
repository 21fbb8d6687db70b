import {
  Background,
  MiniMap,
  Panel,
  ReactFlow,
  getViewportForBounds,
  useOnViewportChange,
  useReactFlow,
  useReactFlowStoreApi,
  useViewport,
  type Edge,
  type MiniMapProps,
  type Node,
  type ReactFlowProps,
  type Rect,
  type Viewport,
} from "@xyflow/react";
import "@xyflow/react/dist/base.css";
import MapIcon from "lucide-react/icons/map";
import Maximize from "lucide-react/icons/maximize";
import Minus from "lucide-react/icons/minus";
import Plus from "lucide-react/icons/plus";
import { DismissableLayer } from "radix-ui/internal";
import {
  useEffect,
  useId,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
} from "react";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { IconButton } from "../buttons/IconButton.tsx";
import { cn } from "../cn.ts";
import { glide, isMotionReduced } from "../motion.ts";
import "./graphCanvas.css";

const MOVE_MS = 160;
const MIN_ZOOM = 0.05;
/** Keeps the nodes clear of the tools on the canvas. */
const FIT_PADDING = { top: "72px", x: "48px", bottom: "48px" } as const;

/** How much of a node can be read: nothing, its name, or all of it. */
const detailAt = (zoom: number) => {
  if (zoom < 0.25) return "blocks";
  return zoom < 0.5 ? "names" : "all";
};

/** An attribute of the canvas, for styles only: zooming past a limit must not render every node again. */
function ZoomDetail() {
  const marker = useRef<HTMLSpanElement>(null);
  const { getZoom } = useReactFlow();
  const mark = (zoom: number) => {
    const canvas = marker.current?.closest<HTMLElement>("[data-slot=graph-canvas]");
    const detail = detailAt(zoom);
    if (canvas && canvas.dataset["detail"] !== detail) canvas.dataset["detail"] = detail;
  };
  useOnViewportChange({ onChange: ({ zoom }) => mark(zoom), onEnd: ({ zoom }) => mark(zoom) });
  useLayoutEffect(() => mark(getZoom()));
  return <span ref={marker} hidden />;
}

interface Place {
  canvasWidth: number;
  windowWidth: number;
  viewport?: Viewport;
}

/** Where the nodes stand between the edges of a canvas: from 0 at its left to 1 at its right. */
function placeOf({ x, width }: Pick<Rect, "x" | "width">, viewport: Viewport, canvasWidth: number): number {
  const room = canvasWidth - width * viewport.zoom;
  const place = room === 0 ? 0.5 : (x * viewport.zoom + viewport.x) / room;
  return Math.min(1, Math.max(0, place));
}

/** Begins to hold the place, once the canvas itself has begun; the result ends it. */
type HoldPlace = () => () => void;

/**
 * The graph stays where it was left, also when another tab was shown: React Flow then begins anew where it first stood.
 * In another window size it keeps its place between the edges, or what is selected does. A panel beside the canvas moves nothing under the pointer.
 */
function KeepPlace({ ref }: { readonly ref: Ref<HoldPlace> }) {
  const { viewportStore } = useReactFlowStoreApi();
  const { getNodes, getNodesBounds, getViewport, setViewport } = useReactFlow();
  const place = useRef<Place>(undefined);
  useImperativeHandle(
    ref,
    () => () => {
      const last = (place.current ??= {
        canvasWidth: viewportStore.getState().width,
        windowWidth: innerWidth,
      });
      if (last.viewport) void setViewport(last.viewport);
      return viewportStore.subscribe(({ width }) => {
        const { canvasWidth, windowWidth } = last;
        last.viewport = getViewport();
        // A hidden tab has none.
        if (!width || width === canvasWidth) return;
        const isResized = canvasWidth > 0 && innerWidth !== windowWidth;
        [last.canvasWidth, last.windowWidth] = [width, innerWidth];
        if (!isResized) return;
        const nodes = getNodes();
        const selected = nodes.filter((node) => node.selected);
        const bounds = getNodesBounds(selected.length > 0 ? selected : nodes);
        const { x, ...rest } = last.viewport;
        const by = placeOf(bounds, last.viewport, canvasWidth) * (width - canvasWidth);
        void setViewport({ x: x + by, ...rest });
      });
    },
    [viewportStore, getNodes, getNodesBounds, getViewport, setViewport],
  );
  return undefined;
}

function ZoomLevel() {
  const t = useTranslate();
  const format = useFormat();
  const { zoom } = useViewport();
  const { zoomTo } = useReactFlow();
  return (
    <button
      type="button"
      title={t("graph.actualSize")}
      className="w-12 rounded-md text-center text-sm text-muted tabular-nums hover:text-ink"
      onClick={() => void zoomTo(1, glide(MOVE_MS))}
    >
      {format.percent(Math.round(zoom * 100) / 100)}
    </button>
  );
}

/** Zooms out to the whole graph. The canvas's own way to fit it leaves out what hasn't been on screen yet. */
export function useShowAll(): () => void {
  const { getNodes, getNodesBounds, setViewport } = useReactFlow();
  const { viewportStore } = useReactFlowStoreApi();
  return () => {
    const nodes = getNodes().filter(({ hidden }) => !hidden);
    if (nodes.length === 0) return;
    const { width, height } = viewportStore.getState();
    const viewport = getViewportForBounds(getNodesBounds(nodes), width, height, MIN_ZOOM, 1, FIT_PADDING);
    void setViewport(viewport, glide(MOVE_MS));
  };
}

function MinimapToggle({
  mapId,
  isShown,
  onChange,
}: {
  readonly mapId: string;
  readonly isShown: boolean;
  readonly onChange: (isShown: boolean) => void;
}) {
  const t = useTranslate();
  return (
    <IconButton
      size="compact"
      icon={MapIcon}
      label={t(`orchestration.canvas.minimap.${isShown ? "collapse" : "expand"}`)}
      aria-expanded={isShown}
      aria-controls={isShown ? mapId : undefined}
      onClick={() => onChange(!isShown)}
    />
  );
}

function Controls({ map }: { readonly map: ReactNode }) {
  const t = useTranslate();
  const { zoomIn, zoomOut } = useReactFlow();
  const showAll = useShowAll();
  const [isMapShown, setMapShown] = useState(false);
  const mapId = useId();
  return (
    <>
      {isMapShown && <div id={mapId}>{map}</div>}
      <Panel
        position="bottom-right"
        className="m-3! flex items-center rounded-lg border border-line bg-raised p-0.5 shadow-raised"
      >
        {map !== undefined && <MinimapToggle mapId={mapId} isShown={isMapShown} onChange={setMapShown} />}
        <IconButton
          size="compact"
          icon={Minus}
          label={t("graph.zoomOut")}
          onClick={() => void zoomOut(glide(MOVE_MS))}
        />
        <ZoomLevel />
        <IconButton
          size="compact"
          icon={Plus}
          label={t("graph.zoomIn")}
          onClick={() => void zoomIn(glide(MOVE_MS))}
        />
        <IconButton size="compact" icon={Maximize} label={t("graph.showAll")} onClick={showAll} />
      </Panel>
    </>
  );
}

interface GraphCanvasProps<NodeType extends Node, EdgeType extends Edge> extends ReactFlowProps<
  NodeType,
  EdgeType
> {
  /** Names the canvas, unless an element around it does. */
  readonly label?: string;
  /** Offers an overview map, drawn with these. */
  readonly map?: Pick<MiniMapProps<NodeType>, "nodeColor" | "nodeClassName"> | undefined;
}

/**
 * The frame of every node graph: colours, grid, zoom and overview. Below 50 % and 25 % its `data-detail` is "names"
 * and "blocks", for the styles of what nodes show then. Hooks of the graph need a `ReactFlowProvider` around it.
 */
export function GraphCanvas<NodeType extends Node = Node, EdgeType extends Edge = Edge>({
  label,
  map,
  className,
  children,
  ...flow
}: GraphCanvasProps<NodeType, EdgeType>) {
  const holdPlace = useRef<HoldPlace>(null);
  // Here, since effects run after those of the canvas only around it.
  useEffect(() => holdPlace.current?.(), []);
  // It keeps presses to itself, and would else leave a popover open that was clicked away.
  const surface = DismissableLayer.useDismissableLayerSurface();
  return (
    <ReactFlow<NodeType, EdgeType>
      ref={surface}
      data-slot="graph-canvas"
      aria-label={label}
      className={cn("graph-canvas", className)}
      minZoom={MIN_ZOOM}
      maxZoom={2}
      // It always glides, unlike the buttons.
      zoomOnDoubleClick={!isMotionReduced()}
      proOptions={{ hideAttribution: true }}
      {...flow}
    >
      <div aria-hidden="true" className="contents">
        <Background gap={24} size={2} />
      </div>
      <ZoomDetail />
      <KeepPlace ref={holdPlace} />
      <Controls
        map={
          map && (
            <MiniMap<NodeType>
              pannable
              zoomable
              position="bottom-right"
              className="mb-14! mr-3! overflow-hidden rounded-lg border border-line shadow-raised"
              {...map}
            />
          )
        }
      />
      {children}
    </ReactFlow>
  );
}
