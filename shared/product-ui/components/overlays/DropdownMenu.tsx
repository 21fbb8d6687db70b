/*
 * Wraps Radix's dropdown menu in the product's look. `DropdownMenu` holds the state and hands an
 * id down by context, which both kinds of trigger write into the page as an attribute. Content and
 * submenus are drawn in portals, each within its own `TabOverlay`, and share one set of surface
 * classes, as the items share theirs. Props from the caller are mostly spread last, so they
 * replace the defaults set here.
 */
import Check from "lucide-react/icons/check";
import ChevronRight from "lucide-react/icons/chevron-right";
import * as Menu from "radix-ui/dropdown-menu";
import * as Portal from "radix-ui/portal";
import { createContext, use, useId } from "react";
import { Button, type ButtonProps } from "../buttons/Button.tsx";
import { cn } from "../cn.ts";
import { decorativeIcon, type Icon } from "../icon.tsx";
import { menuItemClass, menuSurfaceClass } from "./menuClasses.ts";
import { leaveTakenFocus } from "./useReturnFocus.ts";
import { TabOverlay } from "./TabOverlay.tsx";

export const DropdownMenuRadioGroup = Menu.RadioGroup;
export const DropdownMenuSub = Menu.Sub;

/**
 * Links a trigger to its menu by id. Outside of a `DropdownMenu` it is undefined, and the
 * attribute is left out.
 */
const MenuOwner = createContext<string | undefined>(undefined);

/**
 * The provider stands around the root, so a trigger finds the id even when it is drawn through a
 * portal: context follows the React tree, not the DOM.
 */
export function DropdownMenu(props: Menu.DropdownMenuProps) {
  return (
    <MenuOwner value={useId()}>
      <Menu.Root {...props} />
    </MenuOwner>
  );
}

/**
 * From the menu's variants to the tones of `Button`. `icon` and `text` share a tone and differ in
 * `iconOnly`.
 */
const triggerTones = { primary: "primary", field: "secondary", icon: "ghost", text: "ghost" } as const;

/**
 * `tone` and `iconOnly` are left out because they follow from `variant`, and a caller's value
 * would contradict the data attributes.
 */
interface TriggerProps extends Omit<ButtonProps, "tone" | "iconOnly"> {
  readonly variant?: keyof typeof triggerTones;
}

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

interface VirtualTriggerProps extends Menu.DropdownMenuTriggerProps {
  /**
   * Measured from the window's edges in pixels, like `clientX` and `clientY`, since the trigger
   * has a fixed position.
   */
  readonly x: number;
  readonly y: number;
  /**
   * Where the trigger is drawn. Null or undefined means the document's body.
   */
  readonly container?: Element | null;
}

/** Anchors a controlled menu at a point of the window, as for a context menu. */
export function DropdownMenuVirtualTrigger({
  x,
  y,
  container,
  className,
  style,
  ...rest
}: VirtualTriggerProps) {
  // Radix places a menu against its trigger, so a transparent one of a single pixel is put at the
  // point. It takes no pointer events and is no tab stop, hence the menu has to be opened through
  // its `open` prop. `left` and `top` come after `style`, so the point wins over a caller's
  // position.
  return (
    <Portal.Root asChild container={container}>
      <Menu.Trigger
        aria-hidden="true"
        tabIndex={-1}
        data-slot="dropdown-menu-virtual-trigger"
        data-dropdown-menu-owner={use(MenuOwner)}
        className={cn("pointer-events-none fixed size-px opacity-0", className)}
        style={{ ...style, left: x, top: y }}
        {...rest}
      />
    </Portal.Root>
  );
}

/**
 * Radix sets this variable to the room left beside the trigger. A longer menu scrolls within it,
 * instead of running off the window.
 */
const contentClass = cn(menuSurfaceClass, "max-h-(--radix-dropdown-menu-content-available-height) min-w-44");

export function DropdownMenuContent({ className, ...rest }: Menu.DropdownMenuContentProps) {
  return (
    <TabOverlay>
      <Menu.Portal>
        <Menu.Content
          data-slot="dropdown-menu-content"
          sideOffset={4}
          collisionPadding={8}
          onCloseAutoFocus={leaveTakenFocus}
          className={cn(contentClass, className)}
          {...rest}
        />
      </Menu.Portal>
    </TabOverlay>
  );
}

/**
 * Has to stand inside a `DropdownMenuSub`. Unlike the main content it passes no
 * `onCloseAutoFocus`, which Radix doesn't accept for a submenu.
 */
export function DropdownMenuSubContent({ className, ...rest }: Menu.DropdownMenuSubContentProps) {
  return (
    <TabOverlay>
      <Menu.Portal>
        <Menu.SubContent
          data-slot="dropdown-menu-sub-content"
          sideOffset={6}
          collisionPadding={8}
          className={cn(contentClass, className)}
          {...rest}
        />
      </Menu.Portal>
    </TabOverlay>
  );
}

/**
 * `asChild` is ruled out as it needs a single child, while an item renders an icon beside its
 * children.
 */
interface ItemProps extends Omit<Menu.DropdownMenuItemProps, "asChild"> {
  readonly icon?: Icon;
  readonly dangerous?: boolean;
}

/**
 * The icon of a dangerous item gets no muted colour, so that it can follow the item's text.
 */
export function DropdownMenuItem({ icon, dangerous = false, className, children, ...rest }: ItemProps) {
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      className={cn(menuItemClass, dangerous && "text-danger-ink data-highlighted:bg-danger-soft", className)}
      {...rest}
    >
      {decorativeIcon(icon, dangerous ? undefined : "text-muted")}
      {children}
    </Menu.Item>
  );
}

/**
 * The right padding keeps the label clear of the check mark. The tint for a checked item gives way
 * while the item is highlighted, so that the highlight stays visible.
 */
const checkableClass = cn(menuItemClass, "pr-8 not-data-highlighted:data-[state=checked]:bg-accent-soft");

/**
 * One element serves both checkable kinds: the indicator learns from the item around it whether to
 * appear. It is positioned against that item, which is `relative` through `menuItemClass`.
 */
const checkMark = (
  <Menu.ItemIndicator className="absolute right-2.5">
    <Check aria-hidden="true" size={13} className="text-accent-ink" />
  </Menu.ItemIndicator>
);

export function DropdownMenuCheckboxItem({
  className,
  children,
  ...rest
}: Menu.DropdownMenuCheckboxItemProps) {
  return (
    <Menu.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
      className={cn(checkableClass, className)}
      {...rest}
    >
      {children}
      {checkMark}
    </Menu.CheckboxItem>
  );
}

/**
 * Needs a `DropdownMenuRadioGroup` around it: the item is checked when its `value` equals that of
 * the group.
 */
export function DropdownMenuRadioItem({ className, children, ...rest }: Menu.DropdownMenuRadioItemProps) {
  return (
    <Menu.RadioItem data-slot="dropdown-menu-radio-item" className={cn(checkableClass, className)} {...rest}>
      {children}
      {checkMark}
    </Menu.RadioItem>
  );
}

/**
 * Keeps its fill while the submenu is open, when the highlight has moved on to the submenu's
 * items.
 */
export function DropdownMenuSubTrigger({ className, children, ...rest }: Menu.DropdownMenuSubTriggerProps) {
  return (
    <Menu.SubTrigger
      data-slot="dropdown-menu-sub-trigger"
      className={cn(menuItemClass, "data-[state=open]:bg-fill", className)}
      {...rest}
    >
      {children}
      <ChevronRight aria-hidden="true" size={13} className="ml-auto shrink-0 text-muted" />
    </Menu.SubTrigger>
  );
}

export function DropdownMenuLabel({ className, ...rest }: Menu.DropdownMenuLabelProps) {
  return <Menu.Label className={cn("px-2.5 pt-2 pb-1 text-xs text-muted", className)} {...rest} />;
}

/**
 * The negative margin cancels the surface's padding, so the line runs from edge to edge.
 */
export function DropdownMenuSeparator() {
  return <Menu.Separator className="-mx-1 my-1 h-px bg-line" />;
}
