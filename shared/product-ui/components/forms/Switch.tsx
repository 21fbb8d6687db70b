import * as SwitchPrimitive from "radix-ui/switch";
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { useFieldControl } from "./Field.tsx";

const sizes = {
  compact: { track: "h-4 w-7", thumb: "size-3 data-[state=checked]:translate-x-3" },
  default: { track: "h-5 w-9", thumb: "size-4 data-[state=checked]:translate-x-4" },
};

interface SwitchProps extends ComponentProps<typeof SwitchPrimitive.Root> {
  readonly size?: keyof typeof sizes;
}

/** A setting that applies at once. Outside a `Field` or `SettingsRow` it needs an `aria-label`. */
export function Switch({ size = "default", className, ...rest }: SwitchProps) {
  return (
    <SwitchPrimitive.Root
      data-slot="switch"
      data-size={size}
      {...useFieldControl()}
      className={cn(
        "inline-flex shrink-0 items-center rounded-full bg-edge p-0.5 align-middle transition-colors disabled:opacity-45 data-[state=checked]:bg-accent",
        sizes[size].track,
        className,
      )}
      {...rest}
    >
      <SwitchPrimitive.Thumb
        className={cn(
          "block rounded-full bg-on-accent shadow-raised transition-transform",
          sizes[size].thumb,
        )}
      />
    </SwitchPrimitive.Root>
  );
}
