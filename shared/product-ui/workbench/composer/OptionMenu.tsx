/*
 * Shows a setting as a compact button that opens a menu of its choices. `OptionMenu` supplies the
 * button and the surface, and whatever is passed as children fills it; `Options` is a ready list
 * of which one is chosen. Neither keeps the value: the caller passes it in and hears of changes.
 */
import ChevronDown from "lucide-react/icons/chevron-down";
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../../components/cn.ts";
import { ChoiceRow, type Choice } from "../../components/forms/choice.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";

/**
 * Takes the trigger's props too. They are spread last, so a caller can override the variant, size
 * or accessible name, while `className` is merged.
 */
interface OptionMenuProps extends ComponentProps<typeof DropdownMenuTrigger> {
  /** What is being chosen, for screen readers. */
  readonly label: string;
  /**
   * The text on the button, also part of its accessible name.
   */
  readonly current: string;
  /** In a narrow composer only the icon stays. */
  readonly collapsible?: boolean;
  readonly align?: "start" | "end";
  readonly children: ReactNode;
}

/** A quiet button of the composer that shows a setting and opens its choices. */
export function OptionMenu({
  label,
  current,
  collapsible,
  align = "start",
  className,
  children,
  ...trigger
}: OptionMenuProps) {
  // Avoids saying the label twice: "Mode" with "Plan" gives "Mode: Plan", but "Mode" with "Mode
  // off" stays "Mode off".
  const name = current.startsWith(label) ? current : `${label}: ${current}`;
  return (
    <DropdownMenu>
      <Tooltip content={collapsible && name}>
        <DropdownMenuTrigger
          variant="text"
          size="compact"
          aria-label={name}
          className={cn(
            "max-w-56 min-w-0 shrink gap-1.5 px-2 font-normal text-muted hover:text-ink",
            className,
          )}
          {...trigger}
        >
          <span className={cn("truncate", collapsible && "@max-2xl:hidden")}>{current}</span>
          <ChevronDown
            aria-hidden="true"
            className={cn("size-3 shrink-0", collapsible && "@max-2xl:hidden")}
          />
        </DropdownMenuTrigger>
      </Tooltip>
      <DropdownMenuContent align={align} className="max-w-96">
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface OptionsProps<Value extends string> {
  readonly choices: readonly Choice<Value>[];
  readonly value: Value;
  /**
   * Not called when the value already set is picked again.
   */
  readonly onValueChange: (value: Value) => void;
}

/**
 * The menu hands back a plain string; the cast holds because the items' values all come from
 * `choices`.
 */
export const Options = <Value extends string>({ choices, value, onValueChange }: OptionsProps<Value>) => (
  <DropdownMenuRadioGroup
    value={value}
    onValueChange={(chosen) => chosen !== value && onValueChange(chosen as Value)}
  >
    {choices.map((choice) => (
      <DropdownMenuRadioItem key={choice.value} value={choice.value} disabled={choice.disabled}>
        <ChoiceRow choice={choice} />
      </DropdownMenuRadioItem>
    ))}
  </DropdownMenuRadioGroup>
);
