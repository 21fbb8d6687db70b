/*
 * Draws an on/off switch from Radix's track and thumb. Inside a `Field` it takes that field's id
 * and aria attributes, which the caller's props, spread later, can replace.
 */
import * as SwitchPrimitive from "radix-ui/switch";
import { useFieldControl } from "./Field.tsx";

/**
 * Change track and thumb together: 9 wide less 1 of padding and a thumb of 4 leaves the 4 that it
 * moves.
 */
const sizes = {
  compact: { track: "h-4 w-7", thumb: "size-3 data-[state=checked]:translate-x-3" },
  default: { track: "h-5 w-9", thumb: "size-4 data-[state=checked]:translate-x-4" },
};

interface SwitchProps extends SwitchPrimitive.SwitchProps {
  readonly size?: keyof typeof sizes;
}

export function Switch({ size = "default", className = "", ...rest }: SwitchProps) {
  return (
    <SwitchPrimitive.Root
      data-slot="switch"
      {...useFieldControl()}
      className={`inline-flex shrink-0 items-center rounded-full bg-edge p-0.5 transition-colors data-[state=checked]:bg-accent disabled:opacity-45 ${sizes[size].track} ${className}`}
      {...rest}
    >
      <SwitchPrimitive.Thumb
        data-slot="switch-thumb"
        className={`rounded-full bg-on-accent shadow-raised transition-transform ${sizes[size].thumb}`}
      />
    </SwitchPrimitive.Root>
  );
}
