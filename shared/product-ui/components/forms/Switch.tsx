/*
 * A button with the switch role, drawn with classes alone. It holds no state: a click reports the
 * opposite of `checked`, and the thumb moves once the parent passes that back. Its id, description
 * and error state come from the surrounding field, if there is one.
 */
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { useFieldControl } from "./Field.tsx";

/**
 * `on` moves the thumb by the track's width less its padding and the thumb: 7 - 1 - 3 = 3 for
 * compact, 9 - 1 - 4 = 4 for default. Change them together.
 */
const sizes = {
  compact: { track: "h-4 w-7", thumb: "size-3", on: "translate-x-3" },
  default: { track: "h-5 w-9", thumb: "size-4", on: "translate-x-4" },
};

interface SwitchProps extends Omit<ComponentProps<"button">, "children"> {
  readonly size?: keyof typeof sizes;
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
}

/** A setting that applies at once. Outside a `Field` or `SettingsRow` it needs an `aria-label`. */
export function Switch({
  size = "default",
  checked,
  onCheckedChange,
  onClick,
  className,
  ...rest
}: SwitchProps) {
  const { track, thumb, on } = sizes[size];
  return (
    <button
      type="button"
      role="switch"
      aria-checked={checked}
      data-slot="switch"
      data-size={size}
      {...useFieldControl()}
      className={cn(
        "inline-flex shrink-0 items-center rounded-full bg-edge p-0.5 align-middle transition-colors disabled:opacity-45 aria-checked:bg-accent",
        track,
        className,
      )}
      onClick={(event) => {
        // Runs first, but can't hold back the report below.
        onClick?.(event);
        onCheckedChange(!checked);
      }}
      {...rest}
    >
      <span
        className={cn(
          "block rounded-full bg-on-accent shadow-raised transition-transform",
          thumb,
          checked && on,
        )}
      />
    </button>
  );
}
