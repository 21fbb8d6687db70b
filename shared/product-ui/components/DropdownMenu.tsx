/*
 * Gives Radix's dropdown menu the product's look, with a trigger drawn as a `Button`. The root
 * makes an id and hands it down by context, and the trigger writes it to a data attribute, which
 * ties the two together in the DOM. Opening, focus and keys are left to Radix.
 */
import * as Menu from "radix-ui/dropdown-menu";
import { createContext, use, useId } from "react";
import { Button, type ButtonProps } from "./Button.tsx";
import { menuItemClass, menuSurfaceClass } from "./menuClasses.ts";

/**
 * Holds the id of the nearest menu root, so the trigger of a nested menu gets that menu's own.
 */
const MenuOwner = createContext<string | undefined>(undefined);

export function DropdownMenu(props: Menu.DropdownMenuProps) {
  return (
    <MenuOwner value={useId()}>
      <Menu.Root {...props} />
    </MenuOwner>
  );
}

/**
 * `icon` and `text` share a tone; what sets them apart is that `icon` makes the button a square.
 */
const triggerTones = { primary: "primary", field: "secondary", icon: "ghost", text: "ghost" } as const;

interface TriggerProps extends Omit<ButtonProps, "tone" | "iconOnly"> {
  readonly variant?: keyof typeof triggerTones;
}

/**
 * `Button` spreads these attributes after its own, so an undefined data-tone removes the one it
 * would write.
 */
export function DropdownMenuTrigger({ size = "default", variant = "icon", ...rest }: TriggerProps) {
  return (
    <Menu.Trigger asChild>
      <Button
        tone={triggerTones[variant]}
        size={size}
        iconOnly={variant === "icon"}
        data-slot="dropdown-menu-trigger"
        data-icon-only={variant === "icon" ? "true" : undefined}
        data-size={size}
        data-tone={variant === "primary" ? "primary" : undefined}
        data-dropdown-menu-owner={use(MenuOwner)}
        {...rest}
      />
    </Menu.Trigger>
  );
}

/**
 * The portal keeps an ancestor that clips or scrolls from cutting the menu off.
 */
export function DropdownMenuContent({ className = "", ...rest }: Menu.DropdownMenuContentProps) {
  return (
    <Menu.Portal>
      <Menu.Content
        data-slot="dropdown-menu-content"
        sideOffset={4}
        collisionPadding={8}
        className={`max-h-(--radix-dropdown-menu-content-available-height) min-w-44 ${menuSurfaceClass} ${className}`}
        {...rest}
      />
    </Menu.Portal>
  );
}

export function DropdownMenuItem({ className = "", ...rest }: Menu.DropdownMenuItemProps) {
  return <Menu.Item data-slot="dropdown-menu-item" className={`${menuItemClass} ${className}`} {...rest} />;
}

export function DropdownMenuSeparator() {
  return <Menu.Separator className="-mx-1 my-1 h-px bg-line" />;
}
