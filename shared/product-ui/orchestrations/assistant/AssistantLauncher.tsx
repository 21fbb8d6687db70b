/*
 * Shows a floating button over the canvas that opens the assistant and can be dragged to the left
 * or right edge. A press notes its pointer and starting point in a ref, moves shift the button by
 * a temporary offset, and the release turns the pointer's place into a side and a share of the
 * canvas's height. That position is kept in state and in localStorage, from which the next mount
 * reads it. Moves and releases count only for the pointer whose press was noted.
 */
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import WandSparkles from "lucide-react/icons/wand-sparkles";
import { useRef, useState, type PointerEvent } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { cn } from "../../components/cn.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";

const POSITION_KEY = "cvn.orchestration.assistantLauncher";
/** The toolbar is above it, and the canvas's controls below. */
const HIGHEST = 0.12;
const LOWEST = 0.86;
/** What these controls take of a low canvas. */
const CONTROLS_HEIGHT = "72px";
const CLICK_PAUSE_MS = 400;
/** Less is a click with an unsteady hand. */
const DRAG_DISTANCE = 4;

interface LauncherPosition {
  readonly side: "left" | "right";
  /** Of the canvas's height. */
  readonly y: number;
}

/**
 * Keeps a share of the height in range: 0.05 becomes 0.12, 0.95 becomes 0.86 and 0.5 stays.
 */
const within = (y: number) => Math.max(HIGHEST, Math.min(LOWEST, y));

function readPosition(): LauncherPosition {
  // What is stored may be anything, so each field is checked by itself: an unknown side gives the
  // right edge and a missing or non-finite height gives LOWEST.
  const stored = parseJson(localStorage.getItem(POSITION_KEY) ?? "");
  const { side, y } = isRecord(stored) ? stored : {};
  return {
    side: side === "left" ? "left" : "right",
    y: typeof y === "number" && Number.isFinite(y) ? within(y) : LOWEST,
  };
}

/**
 * Snaps a pointer to the nearer edge. In a canvas at left 100, top 50, 800 wide and 600 high, a
 * pointer at 450, 590 is left of the middle at 500, and 540 / 600 = 0.9 is cut to 0.86. A canvas
 * without height would mean dividing by zero, so it gets LOWEST.
 */
export function launcherPositionAt(
  { clientX, clientY }: Pick<PointerEvent, "clientX" | "clientY">,
  { left, top, width, height }: Pick<DOMRect, "left" | "top" | "width" | "height">,
): LauncherPosition {
  return {
    side: clientX < left + width / 2 ? "left" : "right",
    y: within(height > 0 ? (clientY - top) / height : LOWEST),
  };
}

/** Opens the assistant. It can be dragged out of the way. */
export function AssistantLauncher({
  hasNews,
  takesFocus,
  onOpen,
}: {
  readonly hasNews: boolean;
  /** The assistant has just been closed. */
  readonly takesFocus: boolean;
  readonly onOpen: () => void;
}) {
  const t = useTranslate();
  const [position, setPosition] = useState(readPosition);
  const [offset, setOffset] = useState<{ readonly x: number; readonly y: number }>();
  const drag = useRef<{ readonly pointerId: number; readonly x: number; readonly y: number }>(undefined);
  // A browser sends a click after the release of a drag too; until this time such a click doesn't
  // open the assistant.
  const ignoreClicksUntil = useRef(0);
  const hasMoved = ({ clientX, clientY }: PointerEvent) =>
    drag.current !== undefined &&
    Math.hypot(clientX - drag.current.x, clientY - drag.current.y) >= DRAG_DISTANCE;

  const drop = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.pointerId !== drag.current?.pointerId) return;
    // Has to be measured before the ref is cleared, because hasMoved answers false without a drag.
    const moved = hasMoved(event);
    drag.current = undefined;
    setOffset(undefined);
    const host = event.currentTarget.offsetParent;
    if (!moved || !host) return;
    const next = launcherPositionAt(event, host.getBoundingClientRect());
    setPosition(next);
    ignoreClicksUntil.current = Date.now() + CLICK_PAUSE_MS;
    try {
      localStorage.setItem(POSITION_KEY, JSON.stringify(next));
    } catch {
      // It only means that it is back in its place next time.
    }
  };
  return (
    <Button
      icon={WandSparkles}
      autoFocus={takesFocus}
      data-launcher={position.side}
      className={cn(
        "absolute z-10 -translate-y-1/2 touch-none rounded-full bg-surface text-accent-ink shadow-raised",
        position.side === "left" ? "left-3" : "right-3",
        offset && "cursor-grabbing",
      )}
      style={{
        top: `min(${position.y * 100}%, 100% - ${CONTROLS_HEIGHT})`,
        ...(offset && { translate: `${offset.x}px calc(-50% + ${offset.y}px)` }),
      }}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY };
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={(event) => {
        if (!drag.current || event.pointerId !== drag.current.pointerId) return;
        // Once the button has an offset it follows each move, even back within the four pixels
        // where a drag would not yet begin.
        if (offset || hasMoved(event))
          setOffset({ x: event.clientX - drag.current.x, y: event.clientY - drag.current.y });
      }}
      onPointerUp={drop}
      onPointerCancel={() => {
        drag.current = undefined;
        setOffset(undefined);
      }}
      onClick={() => Date.now() >= ignoreClicksUntil.current && onOpen()}
    >
      {t("orchestration.assistant.title")}
      {hasNews && <span aria-hidden="true" className="size-2 rounded-full bg-accent-ink" />}
    </Button>
  );
}
