import Check from "lucide-react/icons/check";
import Minus from "lucide-react/icons/minus";
import * as CheckboxPrimitive from "radix-ui/checkbox";
import type { ReactNode } from "react";
import { cn } from "../cn.ts";

interface CheckboxProps extends Omit<CheckboxPrimitive.CheckboxProps, "onCheckedChange" | "checked"> {
  readonly checked: boolean | "indeterminate";
  readonly onCheckedChange: (checked: boolean) => void;
  /** The label; without one, give an `aria-label`. */
  readonly children?: ReactNode;
  readonly description?: ReactNode;
}

export function Checkbox({ children, description, onCheckedChange, className, ...rest }: CheckboxProps) {
  const Mark = rest.checked === "indeterminate" ? Minus : Check;
  return (
    <label className={cn("flex w-fit items-start gap-2.5 has-disabled:opacity-45", className)}>
      <CheckboxPrimitive.Root
        data-slot="checkbox"
        className="my-0.75 grid size-4 shrink-0 place-items-center rounded-sm border border-accent bg-accent text-on-accent transition-colors data-[state=unchecked]:border-edge data-[state=unchecked]:bg-surface data-[state=unchecked]:hover:border-ink/60"
        onCheckedChange={(checked) => onCheckedChange(checked === true)}
        {...rest}
      >
        {rest.checked && <Mark aria-hidden="true" strokeWidth={3} className="size-3" />}
      </CheckboxPrimitive.Root>
      {children !== undefined && (
        <span className="min-w-0">
          {children}
          {description !== undefined && <span className="block text-sm text-muted">{description}</span>}
        </span>
      )}
    </label>
  );
}
