/*
 * Two looks for choosing one of a few values with Radix's radio group: rows with a dot, and whole
 * cards. Both go through `Group`, which ties the parent's value to the primitive, and both draw an
 * item for each choice with its texts from `Words`. The parent holds the choice, so a click shows
 * only after the new value comes back.
 */
import * as RadioGroupPrimitive from "radix-ui/radio-group";
import type { ReactNode } from "react";
import { cn } from "../cn.ts";
import type { Choice } from "./choice.tsx";

interface RadioGroupProps<Value extends string> {
  /** What is being chosen. */
  readonly "aria-label": string;
  /**
   * Undefined while nothing is chosen.
   */
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  readonly choices: readonly Choice<Value>[];
  readonly disabled?: boolean;
  readonly className?: string;
}

/**
 * Radix sets `data-state` on the item, so the colours follow the choice without a condition here.
 */
const dotClass =
  "mt-0.75 grid size-4 shrink-0 place-items-center rounded-full border border-edge bg-surface transition-colors data-[state=checked]:border-accent data-[state=checked]:bg-accent";

/**
 * Radix mounts the indicator only while its item is checked.
 */
const Dot = () => <RadioGroupPrimitive.Indicator className="size-1.5 rounded-full bg-on-accent" />;

/**
 * Spans throughout, as the words stand inside a label or a button, where block elements aren't
 * valid.
 */
const Words = ({ label, description }: Choice<string>) => (
  <span className="min-w-0">
    <span className="block font-medium">{label}</span>
    {description !== undefined && <span className="block text-sm text-muted">{description}</span>}
  </span>
);

/**
 * Turns an undefined value into null, as Radix takes undefined for a group that keeps its own
 * choice. `choices` is taken out so that it doesn't reach the primitive with `rest`. The cast
 * holds because the items carry only values from `choices`.
 */
function Group<Value extends string>({
  onValueChange,
  value,
  disabled = false,
  choices: _choices,
  ...rest
}: RadioGroupProps<Value> & { readonly children: ReactNode }) {
  return (
    <RadioGroupPrimitive.Root
      data-slot="radio-group"
      value={value ?? null}
      onValueChange={(next) => onValueChange(next as Value)}
      disabled={disabled}
      {...rest}
    />
  );
}

/**
 * The label around each item names the radio button and makes the words clickable, too.
 */
export function RadioGroup<Value extends string>(props: RadioGroupProps<Value>) {
  return (
    <Group {...props} className={cn("grid gap-2.5", props.className)}>
      {props.choices.map((choice) => (
        <label key={choice.value} className="flex w-fit items-start gap-2.5 has-disabled:opacity-45">
          <RadioGroupPrimitive.Item
            value={choice.value}
            disabled={choice.disabled ?? false}
            data-slot="radio-item"
            className={dotClass}
          >
            <Dot />
          </RadioGroupPrimitive.Item>
          <Words {...choice} />
        </label>
      ))}
    </Group>
  );
}

/** One choice of a few that deserve a look each: the cards are the radio buttons. */
export function ChoiceCards<Value extends string>(props: RadioGroupProps<Value>) {
  // No label is needed here: the item contains the words, so they name it and a click on them
  // lands on it.
  return (
    <Group {...props} className={cn("grid gap-3", props.className)}>
      {props.choices.map((choice) => (
        <RadioGroupPrimitive.Item
          key={choice.value}
          value={choice.value}
          disabled={choice.disabled ?? false}
          data-slot="choice-card"
          className="flex items-start gap-3 rounded-lg border border-edge/60 bg-surface p-3.5 text-left shadow-raised transition-colors hover:border-edge disabled:opacity-45 data-[state=checked]:border-accent-ink data-[state=checked]:bg-accent-soft data-[state=checked]:ring-1 data-[state=checked]:ring-accent-ink"
        >
          {choice.icon}
          <Words {...choice} />
        </RadioGroupPrimitive.Item>
      ))}
    </Group>
  );
}
