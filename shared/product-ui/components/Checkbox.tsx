/*
 * Puts a Radix checkbox and its texts into one label, so that a press on the text toggles the box
 * too. The state is the caller's: it comes in as `checked`, and a press only reports the value
 * wanted.
 */
import Check from "lucide-react/icons/check";
import * as CheckboxPrimitive from "radix-ui/checkbox";
import type { ReactNode } from "react";

/**
 * Radix also has an "indeterminate" state. Both props are narrowed to booleans, and the handler
 * below reports whatever isn't true as false.
 */
interface CheckboxProps extends Omit<CheckboxPrimitive.CheckboxProps, "onCheckedChange" | "checked"> {
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
  /** The label. */
  readonly children: ReactNode;
  readonly description?: ReactNode;
}

/**
 * `checked` isn't named here but reaches Radix within `rest`, while `className` goes to the label
 * and not to the box.
 */
export function Checkbox({ children, description, onCheckedChange, className = "", ...rest }: CheckboxProps) {
  return (
    <label className={`flex w-fit items-start gap-2.5 has-disabled:opacity-45 ${className}`}>
      <CheckboxPrimitive.Root
        data-slot="checkbox"
        className="mt-0.5 grid size-4.5 shrink-0 place-items-center rounded-sm border border-edge bg-surface text-on-accent transition-colors hover:border-ink/60 data-[state=checked]:border-accent data-[state=checked]:bg-accent"
        onCheckedChange={(checked) => onCheckedChange(checked === true)}
        {...rest}
      >
        <CheckboxPrimitive.Indicator>
          <Check aria-hidden="true" strokeWidth={3} className="size-3.5" />
        </CheckboxPrimitive.Indicator>
      </CheckboxPrimitive.Root>
      <span className="min-w-0">
        {children}
        {description !== undefined && <span className="block text-sm text-muted">{description}</span>}
      </span>
    </label>
  );
}
