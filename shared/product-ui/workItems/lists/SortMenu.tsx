/*
 * Draws an icon button with a menu of sort orders, of which one is active. The value belongs to
 * the caller: a pick goes out through `onValueChange`, and the mark and label follow when the new
 * `value` comes back.
 */
import ArrowDownWideNarrow from "lucide-react/icons/arrow-down-wide-narrow";
import type { Choice } from "../../components/forms/choice.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface SortMenuProps<Value extends string> {
  readonly value: Value;
  readonly choices: readonly Choice<Value>[];
  readonly onValueChange: (value: Value) => void;
}

export function SortMenu<Value extends string>({ value, choices, onValueChange }: SortMenuProps<Value>) {
  const t = useTranslate();
  // Names the active order, because the button itself shows only an icon; the tooltip and the
  // accessible name share this text.
  const label = `${t("workItems.sort.label")}: ${choices.find((choice) => choice.value === value)?.label}`;
  // The radio group hands back a plain string. The cast to `Value` holds because each item's value
  // comes from `choices`.
  return (
    <DropdownMenu>
      <Tooltip content={label}>
        <DropdownMenuTrigger
          icon={ArrowDownWideNarrow}
          aria-label={label}
          className="text-muted hover:text-ink"
        />
      </Tooltip>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup value={value} onValueChange={(next) => onValueChange(next as Value)}>
          {choices.map((choice) => (
            <DropdownMenuRadioItem key={choice.value} value={choice.value}>
              {choice.label}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
