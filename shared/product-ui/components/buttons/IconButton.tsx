import { memo } from "react";
import { cn } from "../cn.ts";
import type { Icon } from "../icon.tsx";
import { Tooltip } from "../overlays/Tooltip.tsx";
import { ariaShortcut, shortcutName } from "../text/shortcutName.ts";
import { Button, type ButtonProps } from "./Button.tsx";

export interface IconButtonProps extends Omit<ButtonProps, "children" | "iconOnly" | "asChild"> {
  readonly icon: Icon;
  /** The accessible name and the tooltip. */
  readonly label: string;
  /** Its shortcut, such as "Ctrl+Z", which the tooltip shows after the label. */
  readonly keys?: string;
}

/** Drawn again only for other props, as pages have many. */
export const IconButton = memo(function IconButton({
  label,
  keys,
  tone = "ghost",
  className,
  ...rest
}: IconButtonProps) {
  return (
    <Tooltip content={keys ? `${label} (${shortcutName(keys)})` : label}>
      <Button
        iconOnly
        tone={tone}
        aria-label={label}
        aria-keyshortcuts={keys && ariaShortcut(keys)}
        className={cn(tone === "ghost" && "text-muted hover:text-ink", className)}
        {...rest}
      />
    </Tooltip>
  );
});
