/*
 * Gives Radix's popover the surface of the menus, drawn in a portal that is hidden along with its
 * tab.
 */
import * as PopoverPrimitive from "radix-ui/popover";
import { cn } from "../cn.ts";
import { keepOpenWhileComposing } from "../forms/composition.ts";
import { menuSurfaceClass } from "./menuClasses.ts";
import { leaveTakenFocus } from "./useReturnFocus.ts";
import { TabOverlay } from "./TabOverlay.tsx";

export const Popover = PopoverPrimitive.Root;
/**
 * Optional: places the popover against another element than its trigger.
 */
export const PopoverAnchor = PopoverPrimitive.Anchor;

/** Makes its only child, a button, open the popover. */
export const PopoverTrigger = (props: PopoverPrimitive.PopoverTriggerProps) => (
  <PopoverPrimitive.Trigger asChild {...props} />
);

/**
 * The props given here come after the defaults, so a caller can change the alignment or replace a
 * handler. The height is limited to the room Radix measures beside the trigger, and longer content
 * scrolls.
 */
export function PopoverContent({ className, ...rest }: PopoverPrimitive.PopoverContentProps) {
  return (
    <TabOverlay>
      <PopoverPrimitive.Portal>
        <PopoverPrimitive.Content
          data-slot="popover-content"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          onEscapeKeyDown={keepOpenWhileComposing}
          onCloseAutoFocus={leaveTakenFocus}
          className={cn(
            menuSurfaceClass,
            "max-h-(--radix-popover-content-available-height) w-72 p-3",
            className,
          )}
          {...rest}
        />
      </PopoverPrimitive.Portal>
    </TabOverlay>
  );
}
