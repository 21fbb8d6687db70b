/*
 * Shows a short label beside a control that is hovered or focused. Every tooltip brings its own
 * Radix provider, so callers need none, but the wait of 500 ms isn't shared: going from one
 * control to the next starts it again.
 */
import * as TooltipPrimitive from "radix-ui/tooltip";
import type { ReactElement, ReactNode } from "react";

interface TooltipProps {
  readonly label: ReactNode;
  readonly side?: "top" | "right" | "bottom" | "left";
  /**
   * Must be one element that accepts props and a ref, because the trigger is merged into it.
   */
  readonly children: ReactElement;
}

/** A few words on a control that has none of its own; it still needs its aria-label. */
export function Tooltip({ label, side = "top", children }: TooltipProps) {
  return (
    <TooltipPrimitive.Provider delayDuration={500}>
      <TooltipPrimitive.Root>
        <TooltipPrimitive.Trigger asChild>{children}</TooltipPrimitive.Trigger>
        <TooltipPrimitive.Portal>
          <TooltipPrimitive.Content
            data-slot="tooltip"
            side={side}
            sideOffset={6}
            collisionPadding={8}
            className="z-50 max-w-72 rounded-md bg-ink px-2.5 py-1 text-sm text-canvas shadow-overlay animate-appear"
          >
            {label}
          </TooltipPrimitive.Content>
        </TooltipPrimitive.Portal>
      </TooltipPrimitive.Root>
    </TooltipPrimitive.Provider>
  );
}
