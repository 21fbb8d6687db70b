/*
 * Flies a short note from a point on the screen to the top edge of the companion's composer, then
 * calls onShown. The goal is measured once, in a layout effect, so the note doesn't flash in the
 * corner before it moves. It is rendered into the body, and its transforms count from the
 * viewport's top left corner.
 */
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { useSaidText } from "../../components/feedback/useSaidText.ts";
import { isMotionReduced } from "../../components/motion.ts";
import type { ScreenPoint } from "../../externalTodos/LoginNotices.tsx";

export interface MessageFlight {
  readonly id: string;
  readonly label: string;
  /** Where the member asked for it. */
  readonly origin: ScreenPoint;
  readonly onShown: () => void;
}

const FLIGHT_MS = 1100;
const CONVERSATION = "[data-slot=today-companion] [data-slot=workbench-composer]";

/** Flies from where something was asked for to the conversation, in which the companion goes on with it. */
export function FlyingMessage({ label, origin, onShown }: MessageFlight) {
  useSaidText(label);
  const note = useRef<HTMLParagraphElement>(null);
  // Calls the latest onShown without making it a dependency, so a new callback doesn't restart the
  // flight.
  const finish = useEffectEvent(onShown);
  useLayoutEffect(() => {
    const goal = document.querySelector(CONVERSATION)?.getBoundingClientRect();
    // Without a composer on the page, the note goes to the middle, 60 pixels above the lower edge.
    const x = goal ? goal.left + goal.width / 2 : innerWidth / 2;
    const y = goal ? goal.top : innerHeight - 60;
    const isStill = isMotionReduced();
    const at = (left: number, top: number, opacity: number) => ({
      transform: `translate(${left}px, ${top}px) translate(-50%, -50%)`,
      opacity,
    });
    // The note rises 24 pixels while it fades in, travels, rests at the goal and fades out. Under
    // reduced motion it stands at the goal from the start and only fades. The offsets are shares
    // of the eased progress, not of the clock.
    const flight = note.current?.animate(
      [
        isStill ? at(x, y, 1) : at(origin.x, origin.y, 0),
        { ...(isStill ? at(x, y, 1) : at(origin.x, origin.y - 24, 1)), offset: 0.25 },
        { ...at(x, y, 1), offset: 0.85 },
        at(x, y, 0),
      ],
      { duration: FLIGHT_MS, easing: "ease-in-out", fill: "both" },
    );
    // Cancelling rejects this promise. The empty handler swallows that, so a flight that was cut
    // short doesn't call onShown.
    flight?.finished.then(finish, () => undefined);
    return () => flight?.cancel();
  }, [origin]);
  return createPortal(
    <p
      ref={note}
      className="pointer-events-none fixed top-0 left-0 z-50 rounded-lg border border-line bg-raised px-3 py-1.5 font-medium shadow-overlay"
    >
      {label}
    </p>,
    document.body,
  );
}
