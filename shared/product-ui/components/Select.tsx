/*
 * Offers a fixed list of options in a Radix select: a trigger that shows the chosen label, and a
 * menu that opens in a portal. The choice is the caller's state, going in as `value` and coming
 * back through `onValueChange`. Inside a `Field` the trigger takes over the field's id and aria
 * attributes, which tie it to the label and the error.
 */
import Check from "lucide-react/icons/check";
import ChevronDown from "lucide-react/icons/chevron-down";
import * as SelectPrimitive from "radix-ui/select";
import { useFieldControl } from "./Field.tsx";
import { controlClass } from "./Input.tsx";
import { menuItemClass, menuSurfaceClass } from "./menuClasses.ts";

/**
 * Values must be unique within a list, as they also serve as React keys.
 */
export interface SelectOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly disabled?: boolean;
}

interface SelectProps<Value extends string> {
  /**
   * Undefined while nothing is chosen. It is replaced before it reaches Radix, which would take an
   * undefined value as leave to keep the state itself.
   */
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  readonly options: readonly SelectOption<Value>[];
  readonly placeholder?: string;
  /**
   * Inside a form, the value is submitted under this name.
   */
  readonly name?: string;
  readonly disabled?: boolean;
  /** Needed outside a `Field`. */
  readonly "aria-label"?: string;
  readonly className?: string;
}

/**
 * `Value` is inferred from the props, so with options "day" and "week" the handler gets that union
 * and not just a string.
 */
export function Select<Value extends string>({
  value,
  onValueChange,
  options,
  placeholder,
  name,
  disabled,
  className = "",
  ...rest
}: SelectProps<Value>) {
  // Undefined outside a field, and spreading it then adds nothing.
  const field = useFieldControl();
  // Radix reports a plain string; the cast relies on it being the value of an item, and the items
  // come from `options`. The menu is at least as wide as the trigger, and `pr-9` keeps labels
  // clear of the check mark.
  return (
    <SelectPrimitive.Root
      value={value ?? ""}
      onValueChange={(next) => onValueChange(next as Value)}
      {...(name === undefined ? {} : { name })}
      {...(disabled === undefined ? {} : { disabled })}
    >
      <SelectPrimitive.Trigger
        data-slot="select-trigger"
        {...field}
        className={`flex items-center justify-between gap-2 text-left data-placeholder:text-muted ${controlClass} ${className}`}
        {...rest}
      >
        <span className="truncate">
          <SelectPrimitive.Value placeholder={placeholder} />
        </span>
        <ChevronDown aria-hidden="true" className="size-4 shrink-0 text-muted" />
      </SelectPrimitive.Trigger>
      <SelectPrimitive.Portal>
        <SelectPrimitive.Content
          data-slot="select-content"
          position="popper"
          sideOffset={4}
          className={`max-h-(--radix-select-content-available-height) min-w-(--radix-select-trigger-width) ${menuSurfaceClass}`}
        >
          <SelectPrimitive.Viewport>
            {options.map((option) => (
              <SelectPrimitive.Item
                key={option.value}
                data-slot="select-item"
                value={option.value}
                disabled={option.disabled ?? false}
                className={`pr-9 ${menuItemClass}`}
              >
                <SelectPrimitive.ItemText>{option.label}</SelectPrimitive.ItemText>
                <SelectPrimitive.ItemIndicator className="absolute right-3">
                  <Check aria-hidden="true" className="size-4 text-accent-ink" />
                </SelectPrimitive.ItemIndicator>
              </SelectPrimitive.Item>
            ))}
          </SelectPrimitive.Viewport>
        </SelectPrimitive.Content>
      </SelectPrimitive.Portal>
    </SelectPrimitive.Root>
  );
}
