/*
 * Renders a controlled three-state checkbox as a button inside a label, so that a click on the
 * text reaches the button too. It keeps no state: a click reports the wanted value, and the mark
 * changes once the parent passes a new `checked`.
 */
import Check from "lucide-react/icons/check";
import Minus from "lucide-react/icons/minus";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";

interface CheckboxProps extends Omit<ComponentProps<"button">, "children" | "onClick"> {
  readonly checked: boolean | "indeterminate";
  /**
   * Gets true from an unchecked or indeterminate box and false from a checked one.
   */
  readonly onCheckedChange: (checked: boolean) => void;
  /** The label; without one, give an `aria-label`. */
  readonly children?: ReactNode;
  /**
   * Shown only together with `children`.
   */
  readonly description?: ReactNode;
}

/**
 * `rest` goes to the button after its own props, so a caller's `disabled` lands there and a
 * caller's `onKeyDown` replaces the one that holds Enter back; `className` goes to the label.
 */
export function Checkbox({
  checked,
  children,
  description,
  onCheckedChange,
  className,
  ...rest
}: CheckboxProps) {
  const Mark = checked === "indeterminate" ? Minus : Check;
  return (
    <label className={cn("flex w-fit items-start gap-2.5 has-disabled:opacity-45", className)}>
      <button
        type="button"
        role="checkbox"
        aria-checked={checked === "indeterminate" ? "mixed" : checked}
        data-slot="checkbox"
        className="my-0.75 grid size-4 shrink-0 place-items-center rounded-sm border border-accent bg-accent text-on-accent transition-colors aria-[checked=false]:border-edge aria-[checked=false]:bg-surface aria-[checked=false]:hover:border-ink/60"
        // Enter doesn't change a checkbox.
        onKeyDown={(event) => event.key === "Enter" && event.preventDefault()}
        onClick={() => onCheckedChange(checked !== true)}
        {...rest}
      >
        {checked && <Mark aria-hidden="true" strokeWidth={3} className="size-3" />}
      </button>
      {children !== undefined && (
        <span className="min-w-0">
          {children}
          {description !== undefined && <span className="block text-sm text-muted">{description}</span>}
        </span>
      )}
    </label>
  );
}
