/*
 * Shows a short hint beside a control, with Radix mounted just while the hint is there. Event
 * handlers merged into the child decide when, and pass the control's element to state, which
 * mounts a `Hint` positioned against it. Module variables shared by all tooltips keep track of the
 * hint on screen and of when the last one went, so that one replaces another and neighbours follow
 * without delay.
 */
import * as Slot from "radix-ui/slot";
import * as TooltipPrimitive from "radix-ui/tooltip";
import {
  useEffect,
  useId,
  useLayoutEffect,
  useState,
  type FocusEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
} from "react";
import { Anchor } from "./Anchor.tsx";

const DELAY_MS = 400;
/** From one control to the next, hints follow at once. */
const NEXT_WITHIN_MS = 300;

let closeShown: (() => void) | undefined;
/**
 * Minus infinity makes the first hint wait, as no time since then is below the limit.
 */
let closedAt = -Infinity;

interface HintProps {
  readonly id: string;
  readonly trigger: Element;
  readonly side: TooltipPrimitive.TooltipContentProps["side"];
  /**
   * Must stay the same function between renders, or the effect would take the hint for a new one.
   */
  readonly onClose: () => void;
  readonly children: ReactNode;
}

function Hint({ id, trigger, side, onClose, children }: HintProps) {
  useEffect(() => {
    closeShown?.();
    closeShown = onClose;
    return () => {
      // The next hint may have registered itself by now, and its entry must stay.
      if (closeShown === onClose) closeShown = undefined;
      closedAt = performance.now();
    };
  }, [onClose]);
  // Without dependencies, so it runs after each render: a control that was replaced would leave
  // its hint behind.
  useLayoutEffect(() => {
    if (!trigger.isConnected) onClose();
  });
  return (
    <TooltipPrimitive.Provider disableHoverableContent>
      <TooltipPrimitive.Root open onOpenChange={onClose}>
        <TooltipPrimitive.Trigger asChild>
          <Anchor trigger={trigger} />
        </TooltipPrimitive.Trigger>
        <TooltipPrimitive.Portal>
          <TooltipPrimitive.Content
            id={id}
            data-slot="tooltip-content"
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className="z-60 max-w-72 rounded-md bg-ink px-2 py-1 text-xs text-canvas animate-fade"
          >
            {children}
          </TooltipPrimitive.Content>
        </TooltipPrimitive.Portal>
      </TooltipPrimitive.Root>
    </TooltipPrimitive.Provider>
  );
}

/** What makes a hint appear and go. Until then, its control costs no more than these. */
function hintEvents(show: (trigger: Element | undefined) => void) {
  // Kept in the closure and not in state, so that moving over a control draws nothing.
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isInside = false;
  let isPressed = false;
  const close = () => {
    clearTimeout(timer);
    show(undefined);
  };
  const released = () => (isPressed = false);
  return {
    onPointerMove({ currentTarget, pointerType }: PointerEvent) {
      if (isInside || pointerType === "touch") return;
      // Marks the visit as handled, so a hint closed by Escape or a click doesn't return until the
      // pointer has left.
      isInside = true;
      // With the last hint closed at 1000 ms, a pointer arriving at 1200 gets the next at once,
      // while one at 1350 waits 400 ms more.
      if (closeShown || performance.now() - closedAt < NEXT_WITHIN_MS) show(currentTarget);
      else timer = setTimeout(() => currentTarget.isConnected && show(currentTarget), DELAY_MS);
    },
    onPointerLeave() {
      isInside = false;
      close();
    },
    onPointerDown() {
      isPressed = true;
      // Listens on the document, as the pointer may be released elsewhere. Until then, focus that
      // comes from the press shows no hint.
      document.addEventListener("pointerup", released, { once: true });
      close();
    },
    onFocus({ currentTarget, relatedTarget }: FocusEvent) {
      // Focus that returns from a menu or dialog is no request for a hint.
      if (!isPressed && relatedTarget && currentTarget.matches(":focus-visible")) show(currentTarget);
    },
    onBlur: close,
    onClick: close,
  };
}

/** A hint that only shows the control's name, perhaps with its shortcut, has nothing to add for who hears it. */
function repeatsName(trigger: Element, content: ReactNode): boolean {
  // For a control named "Save", the hint "Save Ctrl+S" starts with the name and is left out of its
  // description, while "For everybody" on "Delete" is kept. Content that isn't a string is kept
  // too.
  const name = trigger.ariaLabel ?? trigger.textContent;
  return typeof content === "string" && (content.startsWith(name) || name.includes(content));
}

interface TooltipProps {
  readonly content: ReactNode;
  readonly side?: HintProps["side"];
  readonly children: ReactElement;
}

export function Tooltip({ content, side = "top", children }: TooltipProps) {
  const id = useId();
  const [trigger, setTrigger] = useState<Element>();
  // Created once, so that the timer and flags outlast a render and `onClose` stays the same.
  const [events] = useState(() => hintEvents(setTrigger));
  const isShown = trigger && content;
  return (
    <>
      <Slot.Root aria-describedby={isShown && !repeatsName(trigger, content) ? id : undefined} {...events}>
        {children}
      </Slot.Root>
      {isShown && (
        <Hint id={id} trigger={trigger} side={side} onClose={events.onClick}>
          {content}
        </Hint>
      )}
    </>
  );
}
