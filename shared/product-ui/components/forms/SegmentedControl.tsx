/*
 * A bar of short choices on Radix's radio group, which brings the arrow keys and the single
 * choice. The parent holds the value: a click calls `onValueChange`, and the highlight, which
 * follows the item's `aria-checked`, moves once the new value comes back.
 */
import * as RadioGroup from "radix-ui/radio-group";
import { cn } from "../cn.ts";
import type { Choice } from "./choice.tsx";

interface SegmentedControlProps<Value extends string> {
  readonly "aria-label": string;
  /**
   * Not optional, as the primitive would keep a choice of its own if this were undefined.
   */
  readonly value: Value;
  readonly onValueChange: (value: Value) => void;
  /**
   * With `iconOnly` each one needs an icon, or its segment looks empty. The label then becomes the
   * tooltip and stays readable for screen readers.
   */
  readonly choices: readonly Choice<Value>[];
  /** Shows only the icons; the labels remain as names. */
  readonly iconOnly?: boolean;
  readonly disabled?: boolean;
  readonly className?: string;
}

/** Two to five short choices that are all visible, such as a view mode or a status filter. */
export function SegmentedControl<Value extends string>({
  choices,
  onValueChange,
  iconOnly = false,
  className,
  ...rest
}: SegmentedControlProps<Value>) {
  return (
    <RadioGroup.Root
      data-slot="segmented-control"
      className={cn("inline-flex h-8 w-fit shrink-0 rounded-md bg-fill p-0.5", className)}
      onValueChange={(next) => onValueChange(next as Value)}
      {...rest}
    >
      {choices.map(({ value, label, icon, disabled }) => (
        <RadioGroup.Item
          key={value}
          value={value}
          disabled={disabled}
          title={iconOnly ? label : undefined}
          className="flex items-center gap-1.5 rounded-sm px-2.5 text-sm font-medium whitespace-nowrap text-muted transition-colors hover:text-ink focus-visible:outline-offset-0 disabled:opacity-45 aria-checked:bg-surface aria-checked:text-ink aria-checked:shadow-raised dark:aria-checked:bg-edge/50"
        >
          {icon}
          <span className={cn(iconOnly && "sr-only")}>{label}</span>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
