import * as TooltipPrimitive from "radix-ui/tooltip";
import type { ReactElement, ReactNode } from "react";

interface TooltipProps extends Omit<TooltipPrimitive.TooltipTriggerProps, "content"> {
  readonly content: ReactNode;
  readonly side?: TooltipPrimitive.TooltipContentProps["side"];
  readonly children: ReactElement;
}

export function Tooltip({ content, side = "top", ...trigger }: TooltipProps) {
  return (
    <TooltipPrimitive.Provider delayDuration={400} disableHoverableContent>
      <TooltipPrimitive.Root>
        <TooltipPrimitive.Trigger
          asChild
          // Focus that returns from a menu or dialog is no request for a hint.
          onFocus={(event) => {
            if (!event.relatedTarget || !event.currentTarget.matches(":focus-visible"))
              event.preventDefault();
          }}
          {...trigger}
        />
        {content && (
          <TooltipPrimitive.Portal>
            <TooltipPrimitive.Content
              data-slot="tooltip-content"
              side={side}
              sideOffset={6}
              collisionPadding={8}
              className="z-60 max-w-72 rounded-md bg-ink px-2 py-1 text-xs text-canvas animate-fade"
            >
              {content}
            </TooltipPrimitive.Content>
          </TooltipPrimitive.Portal>
        )}
      </TooltipPrimitive.Root>
    </TooltipPrimitive.Provider>
  );
}
