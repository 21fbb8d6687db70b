import { useEffect, useEffectEvent, useRef, type MouseEvent, type PointerEvent } from "react";

const DRAG_DISTANCE = 5;
const MOVE_INTERVAL_MS = 16;
/** Within it a second click makes a double click of the first. */
const CLICK_DELAY_MS = 360;

export interface PetActions {
  /** A drag begins or ends. */
  readonly onDragging: (dragging: boolean) => void;
  /** The window's new top left corner on the screen. */
  readonly onMove: (position: { readonly x: number; readonly y: number }) => void;
  readonly onOpenChat: () => void;
  readonly onOpenApplication: () => void;
}

interface Drag {
  readonly target: HTMLElement;
  readonly pointerId: number;
  readonly start: { readonly x: number; readonly y: number };
  /** Where the pointer holds the window. */
  readonly grab: { readonly x: number; readonly y: number };
  moved: boolean;
  lastMoveAt: number;
}

/** Tells a drag of the figure's window from clicks on it: one opens the chat, three the application. */
export function usePetGestures({ onDragging, onMove, onOpenChat, onOpenApplication }: PetActions) {
  const drag = useRef<Drag>(undefined);
  const ignoresClick = useRef(false);
  const clickTimer = useRef<number>(undefined);

  function cancel(): void {
    const current = drag.current;
    if (!current) return;
    // First, since giving up the pointer reports its loss.
    drag.current = undefined;
    const { target, pointerId, moved } = current;
    ignoresClick.current = moved;
    delete target.dataset["dragging"];
    if (target.hasPointerCapture(pointerId)) target.releasePointerCapture(pointerId);
    onDragging(false);
  }

  const place = ({ grab }: Drag, { screenX, screenY }: PointerEvent) =>
    onMove({ x: screenX - grab.x, y: screenY - grab.y });

  const leave = useEffectEvent(cancel);
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener("blur", () => leave(), listening);
    document.addEventListener("visibilitychange", () => document.hidden && leave(), listening);
    return () => {
      listening.abort();
      clearTimeout(clickTimer.current);
      leave();
    };
  }, []);

  return {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      if (event.button !== 0) return;
      cancel();
      ignoresClick.current = false;
      clearTimeout(clickTimer.current);
      const { currentTarget: target, pointerId } = event;
      target.setPointerCapture(pointerId);
      drag.current = {
        target,
        pointerId,
        start: { x: event.screenX, y: event.screenY },
        grab: { x: event.clientX, y: event.clientY },
        moved: false,
        lastMoveAt: 0,
      };
      onDragging(true);
    },
    onPointerMove(event: PointerEvent<HTMLElement>) {
      const current = drag.current;
      if (current?.pointerId !== event.pointerId) return;
      // The release went elsewhere: a hovering pointer must not take the window along.
      if ((event.buttons & 1) === 0 || !current.target.hasPointerCapture(event.pointerId)) return cancel();
      const { start } = current;
      const distance = Math.hypot(event.screenX - start.x, event.screenY - start.y);
      if (!current.moved && distance < DRAG_DISTANCE) return;
      current.moved = true;
      current.target.dataset["dragging"] = "true";
      if (event.timeStamp - current.lastMoveAt < MOVE_INTERVAL_MS) return;
      current.lastMoveAt = event.timeStamp;
      place(current, event);
    },
    onPointerUp(event: PointerEvent<HTMLElement>) {
      const current = drag.current;
      if (current?.pointerId !== event.pointerId) return;
      if (current.moved) place(current, event);
      cancel();
    },
    onPointerCancel: cancel,
    onLostPointerCapture: cancel,
    onClick({ detail: count }: MouseEvent) {
      clearTimeout(clickTimer.current);
      if (ignoresClick.current) return;
      if (count >= 3) onOpenApplication();
      else if (count === 1) clickTimer.current = window.setTimeout(onOpenChat, CLICK_DELAY_MS);
      // A screen reader and the keyboard press without a pointer.
      else if (count === 0) onOpenChat();
    },
  };
}
