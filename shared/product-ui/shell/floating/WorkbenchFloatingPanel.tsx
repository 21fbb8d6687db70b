import {
  useCallback,
  useLayoutEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
} from "react";
import { cn } from "../../components/cn.ts";
import {
  clampIntoBounds,
  dockedPosition,
  dockHint,
  floatingPanelBounds,
  type DragBounds,
  type FloatingPanelPosition,
  type Point,
  type Size,
} from "./geometry.ts";
import { useTrackedShellElement } from "./useTrackedShellElement.ts";

const DRAG_THRESHOLD = 4;
const ARROW_STEPS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -16, y: 0 },
  ArrowRight: { x: 16, y: 0 },
  ArrowUp: { x: 0, y: -16 },
  ArrowDown: { x: 0, y: 16 },
};

interface Drag {
  readonly pointerId: number;
  readonly start: Point;
  readonly origin: Point;
  readonly size: Size;
  readonly bounds: DragBounds;
}

interface WorkbenchFloatingPanelProps {
  readonly label: string;
  /** The remembered position; the bottom right corner without one. */
  readonly position: FloatingPanelPosition | undefined;
  readonly onPositionChange: (position: FloatingPanelPosition) => void;
  /** What the docked tab shows, such as an icon. */
  readonly tab: ReactNode;
  readonly draggable?: boolean;
  readonly className?: string;
  readonly children: ReactNode;
}

/** A panel that can be dragged around the shell. Pushed against the right edge, it collapses into a tab. */
export function WorkbenchFloatingPanel(props: WorkbenchFloatingPanelProps) {
  const { label, position, onPositionChange, draggable = true } = props;
  const panel = useRef<HTMLElement | null>(null);
  const drag = useRef<Drag>(undefined);
  const [moving, setMoving] = useState<Point & { readonly hint?: "right" }>();
  const track = useTrackedShellElement();
  const attach = useCallback(
    (element: HTMLElement | null) => {
      panel.current = element;
      track(element);
    },
    [track],
  );
  const collapsed = position?.collapsed === true;

  // The remembered position may come from a larger window, or from the panel's other size.
  useLayoutEffect(() => {
    const element = panel.current as HTMLElement;
    function place() {
      const wanted = moving ?? position ?? { x: Infinity, y: Infinity };
      const fit = collapsed ? dockedPosition : clampIntoBounds;
      const { x, y } = fit(wanted, element.getBoundingClientRect(), floatingPanelBounds(element, collapsed));
      Object.assign(element.style, { left: `${x}px`, top: `${y}px` });
    }
    place();
    addEventListener("resize", place);
    return () => removeEventListener("resize", place);
  });

  const expand = () => position && onPositionChange({ x: position.x, y: position.y, collapsed: false });

  function startDrag({
    button,
    isPrimary,
    pointerId,
    clientX,
    clientY,
    currentTarget,
    target,
  }: PointerEvent<HTMLElement>) {
    if (button !== 0 || !isPrimary || !draggable || drag.current) return;
    // Capturing the pointer would take the click from a control.
    if (!collapsed && (target as Element).closest("button, a, input, textarea, [contenteditable]")) return;
    currentTarget.focus({ preventScroll: true });
    currentTarget.setPointerCapture(pointerId);
    const rectangle = currentTarget.getBoundingClientRect();
    const bounds = floatingPanelBounds(currentTarget, collapsed);
    drag.current = {
      pointerId,
      start: { x: clientX, y: clientY },
      origin: rectangle,
      size: rectangle,
      bounds,
    };
  }

  function moveDrag(event: PointerEvent) {
    if (drag.current?.pointerId !== event.pointerId) return;
    const { start, origin, size, bounds } = drag.current;
    const [dx, dy] = [event.clientX - start.x, event.clientY - start.y];
    if (!moving && Math.hypot(dx, dy) < DRAG_THRESHOLD) return;
    event.preventDefault();
    const candidate = { x: origin.x + dx, y: origin.y + dy };
    setMoving(
      collapsed
        ? dockedPosition(candidate, size, bounds)
        : { ...clampIntoBounds(candidate, size, bounds), hint: dockHint(candidate, size, bounds) },
    );
  }

  function endDrag({ pointerId, type }: PointerEvent) {
    if (drag.current?.pointerId !== pointerId) return;
    const { size, bounds } = drag.current;
    drag.current = undefined;
    setMoving(undefined);
    if (type === "pointercancel") return;
    if (!moving) return collapsed ? expand() : undefined;
    const docks = collapsed || moving.hint === "right";
    onPositionChange(
      docks ? dockedPosition(moving, size, bounds) : { x: moving.x, y: moving.y, collapsed: false },
    );
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>) {
    const step = ARROW_STEPS[event.key];
    if (!step || !draggable || event.target !== event.currentTarget) return;
    event.preventDefault();
    const { x, y } = event.currentTarget.getBoundingClientRect();
    onPositionChange({ ...position, x: x + step.x, y: y + step.y, collapsed });
  }

  return (
    <section
      ref={attach}
      tabIndex={0}
      aria-label={label}
      data-slot="workbench-floating-panel"
      data-dragging={moving ? true : undefined}
      data-dock-hint={moving?.hint}
      className={cn(
        "fixed z-30 touch-none border border-line bg-raised shadow-overlay data-dock-hint:opacity-70 data-dragging:cursor-grabbing data-dragging:select-none",
        collapsed ? "rounded-l-lg" : cn("rounded-lg", props.className),
      )}
      onPointerDown={startDrag}
      onPointerMove={moveDrag}
      onPointerUp={endDrag}
      onPointerCancel={endDrag}
      onKeyDown={moveByKey}
    >
      {collapsed && (
        <button
          type="button"
          aria-label={label}
          aria-expanded="false"
          className="grid h-12 w-8.5 place-items-center"
          onClick={expand}
        >
          {props.tab}
        </button>
      )}
      <div hidden={collapsed}>{props.children}</div>
    </section>
  );
}
