/*
 * Renders a fixed panel that reports a new position when a drag ends, the tab is opened or an
 * arrow key is pressed. During a drag, the pointer handlers share the `drag` ref, with what was
 * measured at the press, and `moving`, the interim place that takes precedence over `position`.
 * After each render, a layout effect fits the place into the bounds from geometry.ts and writes it
 * to the element. The owner must hand back what `onPositionChange` passes, or the panel returns to
 * its old place.
 */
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
  RESIZE_DIRECTIONS,
  resized,
  type DragBounds,
  type FloatingPanelPosition,
  type Point,
  type ResizeDirection,
  type Size,
} from "./geometry.ts";
import { useTrackedShellElement } from "./useTrackedShellElement.ts";

/**
 * Pixels in a straight line from the press: (3, 0) is still a click, while (3, 3), about 4.2, is a
 * drag.
 */
const DRAG_THRESHOLD = 4;
const ARROW_STEPS: Readonly<Record<string, Point>> = {
  ArrowLeft: { x: -16, y: 0 },
  ArrowRight: { x: 16, y: 0 },
  ArrowUp: { x: 0, y: -16 },
  ArrowDown: { x: 0, y: 16 },
};

/**
 * The strips begin 0.5rem from the corners, just where the corner squares end.
 */
const HANDLES: Readonly<Record<ResizeDirection, string>> = {
  n: "inset-x-2 -top-1 h-2 cursor-ns-resize",
  s: "inset-x-2 -bottom-1 h-2 cursor-ns-resize",
  e: "inset-y-2 -right-1 w-2 cursor-ew-resize",
  w: "inset-y-2 -left-1 w-2 cursor-ew-resize",
  ne: "-top-1 -right-1 size-3 cursor-nesw-resize",
  sw: "-bottom-1 -left-1 size-3 cursor-nesw-resize",
  se: "-right-1 -bottom-1 size-3 cursor-nwse-resize",
  nw: "-top-1 -left-1 size-3 cursor-nwse-resize",
};

/**
 * Taken once, at the press. Each move is reckoned from here and not from the move before, so a
 * pointer that has gone 100 px past a limit must come back those 100 px before the panel follows.
 */
interface Drag {
  readonly pointerId: number;
  /** Of the handle; the whole panel moves without one. */
  readonly direction: ResizeDirection | undefined;
  readonly start: Point;
  readonly origin: DOMRect;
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

/**
 * A panel that can be dragged around the shell, and resized at its edges. The arrow keys move it, and with
 * Shift they resize it. Pushed against the right edge, it collapses into a tab.
 */
export function WorkbenchFloatingPanel(props: WorkbenchFloatingPanelProps) {
  const { label, position, onPositionChange, draggable = true } = props;
  const panel = useRef<HTMLElement | null>(null);
  const drag = useRef<Drag>(undefined);
  // Unset until a drag passes the threshold. `hint` comes from moving the whole panel, `size` from
  // a handle.
  const [moving, setMoving] = useState<Point & { readonly hint?: "right"; readonly size?: Size }>();
  const track = useTrackedShellElement();
  const attach = useCallback(
    (element: HTMLElement | null) => {
      panel.current = element;
      track(element);
    },
    [track],
  );
  const collapsed = position?.collapsed === true;
  // A tab is as large as its content. The remembered size stays in `position` until the panel is
  // expanded.
  const size = collapsed ? undefined : (moving?.size ?? position?.size);

  // The remembered position may come from a larger window, or from the panel's other size.
  useLayoutEffect(() => {
    const element = panel.current as HTMLElement;
    // Without a position, `Infinity` is clamped to the far corner: in a window 1024 wide, the
    // limit is 988 and a panel of 200 lands at x 788. Only the style changes, so the remembered
    // position survives a window that is small for a while.
    function place() {
      const wanted = moving ?? position ?? { x: Infinity, y: Infinity };
      const fit = collapsed ? dockedPosition : clampIntoBounds;
      const { x, y } = fit(wanted, element.getBoundingClientRect(), floatingPanelBounds(element, collapsed));
      Object.assign(element.style, { left: `${x}px`, top: `${y}px` });
    }
    place();
    // The effect runs after each render, so the listener sees the current `moving` and `position`.
    addEventListener("resize", place);
    return () => removeEventListener("resize", place);
  });

  const expand = () =>
    position && onPositionChange({ x: position.x, y: position.y, size: position.size, collapsed: false });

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
    // Moves and the release now reach the panel even when the pointer has left it.
    currentTarget.setPointerCapture(pointerId);
    const rectangle = currentTarget.getBoundingClientRect();
    const bounds = floatingPanelBounds(currentTarget, collapsed);
    drag.current = {
      pointerId,
      direction: RESIZE_DIRECTIONS.find((each) => each === (target as HTMLElement).dataset["resize"]),
      start: { x: clientX, y: clientY },
      origin: rectangle,
      size: rectangle,
      bounds,
    };
  }

  function moveDrag(event: PointerEvent) {
    if (drag.current?.pointerId !== event.pointerId) return;
    const { direction, start, origin, size, bounds } = drag.current;
    const [dx, dy] = [event.clientX - start.x, event.clientY - start.y];
    // Asked only until the drag has begun; after that, the panel also follows back to where it
    // started.
    if (!moving && Math.hypot(dx, dy) < DRAG_THRESHOLD) return;
    event.preventDefault();
    // A resize carries no `hint`, so pulling a handle to the right edge never docks the panel.
    if (direction) return setMoving(resized(origin, direction, { x: dx, y: dy }, bounds));
    const candidate = { x: origin.x + dx, y: origin.y + dy };
    // The hint needs the unclamped candidate. With a limit of 988, a panel of 200 dragged to x 900
    // is shown at 788, but it is 112 past the limit and so gets the hint.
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
    // The captured pointer can keep the click from the tab's button, so a release without a drag
    // expands the panel here. The button's `onClick` serves the keyboard, and the pointer when
    // `draggable` is false.
    if (!moving) return collapsed ? expand() : undefined;
    // Dragging a tab only slides it along the right edge; it stays collapsed.
    const docks = collapsed || moving.hint === "right";
    // `dockedPosition` returns no size, so the remembered one is added for the panel to regain
    // when it expands.
    onPositionChange({
      ...(docks ? dockedPosition(moving, size, bounds) : { x: moving.x, y: moving.y, collapsed: false }),
      size: moving.size ?? position?.size,
    });
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>) {
    const step = ARROW_STEPS[event.key];
    // Arrow keys pressed in a control inside the panel bubble up to here, but belong to that
    // control.
    if (!step || !draggable || event.target !== event.currentTarget) return;
    event.preventDefault();
    const rectangle = event.currentTarget.getBoundingClientRect();
    if (event.shiftKey && !collapsed) {
      const bounds = floatingPanelBounds(event.currentTarget, false);
      return onPositionChange({ ...resized(rectangle, "se", step, bounds), collapsed });
    }
    const { x, y } = rectangle;
    // The step is not clamped here: `place` does that, and the next key starts from the rectangle
    // on screen, so steps past an edge do not add up.
    onPositionChange({ ...position, x: x + step.x, y: y + step.y, collapsed });
  }

  // The children are hidden and not unmounted while the panel is collapsed, so they keep their
  // state. Without `touch-none`, the browser could take a touch drag for scrolling and cancel it.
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
      style={size}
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
      <div hidden={collapsed} className="max-h-full overflow-auto">
        {props.children}
      </div>
      {draggable &&
        !collapsed &&
        RESIZE_DIRECTIONS.map((direction) => (
          <span key={direction} data-resize={direction} className={cn("absolute", HANDLES[direction])} />
        ))}
    </section>
  );
}
