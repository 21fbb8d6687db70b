/*
 * A dropdown for one choice, built on Radix's select, with a trigger that looks like the text
 * controls. The parent holds the value; the trigger shows the icon and label of the choice that
 * matches it. Values are encoded on their way into the primitive and decoded on their way out. The
 * list is mounted at the first focus or opening and stays so from then on.
 */
import Check from "lucide-react/icons/check";
import ChevronDown from "lucide-react/icons/chevron-down";
import * as SelectPrimitive from "radix-ui/select";
import { useState } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { menuItemClass, menuSurfaceClass } from "../overlays/menuClasses.ts";
import { ChoiceRow, type Choice } from "./choice.tsx";
import { useFieldControl } from "./Field.tsx";
import { controlClass } from "./Input.tsx";
import { TabOverlay } from "../overlays/TabOverlay.tsx";

export interface PickerProps {
  /** Required outside a `Field` or `SettingsRow`. */
  readonly "aria-label"?: string;
  /**
   * Shown in muted ink while no choice matches the value; without it a translated default takes
   * its place.
   */
  readonly placeholder?: string;
  /**
   * Only "compact" changes the look; leaving it out is the same as "default".
   */
  readonly size?: "compact" | "default";
  readonly disabled?: boolean;
  /** Fills its container unless given a width, such as `w-40` or `w-auto`. */
  readonly className?: string;
}

/**
 * Builds on the classes of `Input`, so that pickers and text fields in one form share their edge,
 * focus and error look. The error look depends on `aria-invalid`, which the trigger gets from its
 * field.
 */
export const pickerTriggerClass = (size: PickerProps["size"]) =>
  cn(controlClass, "flex items-center gap-2 pr-2 text-left", size === "compact" && "min-h-7 py-0.5 text-sm");

/**
 * `showsName` prints the `aria-label`, so the two belong together.
 */
interface SelectProps<Value extends string> extends PickerProps {
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  /**
   * Their values must differ, as they serve as React keys and the first match is the one shown.
   */
  readonly choices: readonly Choice<Value>[];
  /** Shows its name before the chosen one, as in a row of filters. */
  readonly showsName?: boolean;
}

// The primitive reserves the empty string for "nothing chosen", but filters use it for "all".
const encode = (value: string) => `:${value}`;

/** One of a handful of choices. For many, or for several at once, use `Combobox`. */
export function Select<Value extends string>({
  value,
  onValueChange,
  choices,
  placeholder,
  size,
  disabled,
  showsName = false,
  className,
  ...rest
}: SelectProps<Value>) {
  const t = useTranslate();
  // Undefined also when `value` is in none of the choices. The primitive then gets its own sign
  // for "nothing chosen" rather than a value that no item has.
  const selected = choices.find((choice) => choice.value === value);
  // The primitive also draws the choices of a closed field. Only who has reached it can need them.
  const [isUsed, setUsed] = useState(false);
  // A value "open" goes in as ":open", and `slice(1)` gives "open" back. The primitive's bare
  // empty string is dropped, as it stands for no choice. Opening counts as use besides focus,
  // since some browsers don't focus a button that is clicked.
  return (
    <SelectPrimitive.Root
      value={selected ? encode(selected.value) : ""}
      onValueChange={(next) => next !== "" && onValueChange(next.slice(1) as Value)}
      disabled={disabled}
      onOpenChange={(isOpen) => isOpen && setUsed(true)}
    >
      <SelectPrimitive.Trigger
        data-slot="select-trigger"
        onFocus={() => setUsed(true)}
        {...useFieldControl()}
        className={cn(pickerTriggerClass(size), className)}
        {...rest}
      >
        {showsName && <span className="shrink-0 text-muted">{rest["aria-label"]}</span>}
        {selected?.icon}
        <span className={cn("grow truncate", !selected && "text-muted")}>
          {selected?.label ?? placeholder ?? t("common.select")}
        </span>
        <ChevronDown aria-hidden="true" className="size-4 shrink-0 text-muted" />
      </SelectPrimitive.Trigger>
      {isUsed && (
        <TabOverlay>
          <SelectPrimitive.Portal>
            <SelectPrimitive.Content
              data-slot="select-content"
              position="popper"
              sideOffset={4}
              collisionPadding={8}
              className={cn(
                menuSurfaceClass,
                "max-h-[min(20rem,var(--radix-select-content-available-height))] max-w-120 min-w-(--radix-select-trigger-width)",
              )}
            >
              <SelectPrimitive.Viewport>
                {choices.map((choice) => (
                  <SelectPrimitive.Item
                    key={choice.value}
                    value={encode(choice.value)}
                    textValue={choice.label}
                    disabled={choice.disabled}
                    className={cn(menuItemClass, "pr-8")}
                  >
                    <SelectPrimitive.ItemText asChild>
                      <span className="flex min-w-0 grow items-center gap-2">
                        <ChoiceRow choice={choice} />
                      </span>
                    </SelectPrimitive.ItemText>
                    <SelectPrimitive.ItemIndicator className="absolute right-2.5">
                      <Check aria-hidden="true" className="size-3.5 text-accent-ink" />
                    </SelectPrimitive.ItemIndicator>
                  </SelectPrimitive.Item>
                ))}
              </SelectPrimitive.Viewport>
            </SelectPrimitive.Content>
          </SelectPrimitive.Portal>
        </TabOverlay>
      )}
    </SelectPrimitive.Root>
  );
}
