/*
 * Offers a searchable list of choices, in a popover behind a button or on its own. `ChoiceList`
 * owns the typed text, filters by it or hands it to the server, and reports a pick. `Combobox`
 * turns that pick into a new value for the parent, which holds the selection, and closes after a
 * single choice. `useSelected` remembers chosen entries, since a server search can replace
 * `choices` with a list that lacks them. Closing sends an empty query, so that the server's
 * choices don't stay narrowed.
 */
import { nameMatchesQuery } from "@corvane/localization/nameSearch.ts";
import { Command } from "cmdk";
import Check from "lucide-react/icons/check";
import ChevronsUpDown from "lucide-react/icons/chevrons-up-down";
import Search from "lucide-react/icons/search";
import * as Slot from "radix-ui/slot";
import { useRef, useState, type ReactNode, type RefObject } from "react";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { Spinner } from "../feedback/Spinner.tsx";
import { menuItemClass } from "../overlays/menuClasses.ts";
import { Popover, PopoverAnchor, PopoverContent } from "../overlays/Popover.tsx";
import { ChoiceRow, type Choice } from "./choice.tsx";
import { useFieldControl } from "./Field.tsx";
import { useLineGuard } from "./Input.tsx";
import { excessError } from "./limits.ts";
import { pickerTriggerClass, type PickerProps } from "./Select.tsx";
import { TextProblem } from "./TextProblem.tsx";

/** Nobody scrolls further; typing finds the rest. */
const MAX_SHOWN_CHOICES = 200;
/**
 * In UTF-16 units, as `length` counts them. Longer text stays in the field with a problem shown,
 * but isn't sent to `onSearch`.
 */
const MAX_QUERY_LENGTH = 200;

interface ComboboxChoice<Value extends string> extends Choice<Value> {
  /** The heading that it is listed under. */
  readonly group?: string;
}

interface ChoiceListProps<Value extends string> {
  /**
   * Each `value` serves as React key and as the item's identity in cmdk, so it must be unique in
   * the list.
   */
  readonly choices: readonly ComboboxChoice<Value>[];
  /** Given when the server searches. `choices` is then shown unfiltered. */
  readonly onSearch?: (query: string) => void;
  readonly loading?: boolean;
  /** Says so while there is nothing to choose from, and what would change that. */
  readonly emptyText?: string;
  /** Below the list, such as a button that creates a choice. */
  readonly footer?: ReactNode;
}

export function ChoiceList<Value extends string>({
  choices,
  onSearch,
  loading = false,
  emptyText,
  footer,
  selected,
  onPick,
}: ChoiceListProps<Value> & {
  readonly selected: readonly Value[];
  /**
   * Also called for a value that is already selected, so the caller decides whether that removes
   * it.
   */
  readonly onPick: (value: Value) => void;
}) {
  const t = useTranslate();
  const [text, setText] = useState("");
  const input = useRef<HTMLInputElement>(null);
  const problem = excessError(text, MAX_QUERY_LENGTH, t);
  // `onInput` leaves out text that is still being composed and `onCompositionEnd` sends the
  // result, so the server doesn't get half-typed syllables.
  const search = (typed: string) => typed.length <= MAX_QUERY_LENGTH && onSearch?.(typed);
  // The server has matched already, perhaps by fields that aren't here, so a local query could
  // drop its results.
  const query = onSearch ? "" : text.trim().toLowerCase();
  // The empty defaults matter: a missing field would otherwise stand in the searched text as
  // "undefined" and could match a query such as "fine".
  const matches = choices.filter(({ label, description = "", group = "", keywords = "" }) =>
    nameMatchesQuery(`${label} ${description} ${group} ${keywords}`.toLowerCase(), query),
  );
  // Groups come in the order of their first choice; choices without a group share the key
  // undefined and get no heading. The cut comes before the grouping, so a group may be incomplete.
  const groups = Map.groupBy(matches.slice(0, MAX_SHOWN_CHOICES), (choice) => choice.group);
  // 250 matches leave 50 to mention; 120 give -80, and the line is left out.
  const hidden = matches.length - MAX_SHOWN_CHOICES;
  return (
    <Command loop shouldFilter={false} label={t("common.search")} className="flex min-h-0 flex-col">
      <div className="flex shrink-0 items-center gap-2 border-b border-line px-3 text-muted">
        {loading ? <Spinner /> : <Search aria-hidden="true" className="size-4 shrink-0" />}
        <Command.Input
          ref={input}
          placeholder={t("common.search")}
          {...useLineGuard({})}
          className="h-9 w-full text-ink outline-none placeholder:text-muted/80"
          value={text}
          onValueChange={setText}
          onInput={({ currentTarget, nativeEvent }) => nativeEvent.isComposing || search(currentTarget.value)}
          onCompositionEnd={({ currentTarget }) => search(currentTarget.value)}
        />
        {problem !== undefined && <TextProblem text={problem} />}
      </div>
      <Command.List label={t("common.select")} className="max-h-72 scroll-py-1 overflow-y-auto p-1">
        {matches.length === 0 && (
          <p className="px-4 py-6 text-center text-balance text-muted">
            {loading
              ? t("common.loading")
              : text.trim() === ""
                ? (emptyText ?? t("common.nothingToChoose"))
                : t("common.noResults")}
          </p>
        )}
        {[...groups].map(([group, members]) => (
          <Command.Group
            key={group ?? ""}
            heading={group && <div className="px-2.5 pt-2 pb-1 text-xs text-muted">{group}</div>}
          >
            {members.map((choice) => (
              <Command.Item
                key={choice.value}
                value={`:${choice.value}`}
                disabled={choice.disabled}
                aria-checked={selected.includes(choice.value)}
                className={cn(menuItemClass, "data-[selected=true]:bg-fill")}
                onSelect={() => {
                  // Of several choices, the next is often one by another name. This takes the focus, so it comes before
                  // a pick that moves it on.
                  input.current?.select();
                  onPick(choice.value);
                }}
              >
                <ChoiceRow choice={choice} />
                {selected.includes(choice.value) && (
                  <Check aria-hidden="true" className="size-3.5 shrink-0 text-accent-ink" />
                )}
              </Command.Item>
            ))}
          </Command.Group>
        ))}
        {hidden > 0 && (
          <p className="px-2.5 py-2 text-sm text-muted">{t("common.moreItems", { count: hidden })}</p>
        )}
      </Command.List>
      {footer && <div className="shrink-0 border-t border-line p-1">{footer}</div>}
    </Command>
  );
}

/**
 * `multiple` decides the shape of the other two: checking it on `props` narrows `value` and
 * `onValueChange` together. Left out, it means a single choice.
 */
type Selection<Value> =
  | {
      readonly multiple?: false;
      readonly value: Value | undefined;
      readonly onValueChange: (value: Value) => void;
    }
  | {
      readonly multiple: true;
      readonly value: readonly Value[];
      readonly onValueChange: (value: Value[]) => void;
    };

type ComboboxProps<Value extends string> = PickerProps &
  ChoiceListProps<Value> &
  Selection<Value> & {
    /** A button to open it with, in place of the field. */
    readonly trigger?: ReactNode;
    /** For choices that are read only then. */
    readonly onOpen?: (() => void) | undefined;
  };

/** The chosen ones, also while a search leaves them out of the choices. */
function useSelected<Value extends string>(
  choices: readonly ComboboxChoice<Value>[],
  values: readonly Value[],
): readonly ComboboxChoice<Value>[] {
  const listed = choices.filter(({ value }) => values.includes(value));
  // Starts with what is listed at the first render. A selected value that no list has contained
  // yet has no label to show and is missing from the result.
  const [known, setKnown] = useState(listed);
  // A changed label counts as new, so a renamed choice replaces its remembered entry.
  const isNew = ({ value, label }: ComboboxChoice<Value>) =>
    !known.some((each) => each.value === value && each.label === label);
  // Listed entries come first and win over remembered ones. With values a and b and a search that
  // returns only b, this gives b from the list and a from `known`.
  const selected = [
    ...listed,
    ...known.filter(
      ({ value }) => values.includes(value) && !listed.some((choice) => choice.value === value),
    ),
  ];
  // Setting state while rendering makes React render again at once. It ends there, because `known`
  // then holds each listed entry with its label and `isNew` finds none.
  if (listed.some(isNew)) setKnown(selected);
  return selected;
}

/** Picks one or several of many choices, by any part of a name or its pinyin initials. */
export function Combobox<Value extends string>(props: ComboboxProps<Value>) {
  const { choices, onSearch, loading, emptyText, footer, trigger, placeholder, size, disabled, className } =
    props;
  const t = useTranslate();
  const format = useFormat();
  const field = useFieldControl();
  // Undefined until the first opening, which keeps the popover unmounted; afterwards true or
  // false.
  const [open, setOpen] = useState<boolean>();
  // Places the popover and gets the focus back. A custom `trigger` must therefore be one element
  // that takes a ref and the props from `Slot.Root`.
  const anchor = useRef<HTMLButtonElement>(null);
  // One shape for both modes, so that `useSelected` and `ChoiceList` needn't tell them apart:
  // undefined gives [] and "a" gives ["a"].
  const values = props.multiple ? props.value : props.value === undefined ? [] : [props.value];
  const selected = useSelected(choices, values);

  const changeOpen = (next: boolean) => {
    setOpen(next);
    if (next) props.onOpen?.();
    else onSearch?.("");
  };
  const pick = (value: Value) => {
    // Toggles in a new array and stays open: with [a, b], picking a gives [b] and picking c gives
    // [a, b, c].
    if (props.multiple) {
      props.onValueChange(
        values.includes(value) ? values.filter((each) => each !== value) : [...values, value],
      );
    } else {
      // Picking the current value reports it again and closes; it doesn't clear the selection.
      props.onValueChange(value);
      changeOpen(false);
    }
  };
  return (
    <>
      <Slot.Root
        ref={anchor}
        aria-haspopup="dialog"
        aria-expanded={open ?? false}
        {...(disabled && { disabled })}
        onClick={() => changeOpen(!open)}
      >
        {trigger ?? (
          <button
            type="button"
            role="combobox"
            aria-label={props["aria-label"]}
            data-slot="combobox-trigger"
            {...field}
            className={cn(pickerTriggerClass(size), className)}
          >
            {selected.length === 1 && selected[0]?.icon}
            <span className={cn("grow truncate", selected.length === 0 && "text-muted")}>
              {format.list(selected.map(({ label }) => label)) || (placeholder ?? t("common.select"))}
            </span>
            {selected.length > 1 && <span className="shrink-0 text-xs text-muted">{selected.length}</span>}
            <ChevronsUpDown aria-hidden="true" className="size-4 shrink-0 text-muted" />
          </button>
        )}
      </Slot.Root>
      {/* Lists have two in each row, so it comes with the first use. */}
      {open !== undefined && (
        // Modal, or a surrounding dialog's scroll lock would swallow the wheel.
        <Popover modal open={open} onOpenChange={changeOpen}>
          <PopoverAnchor virtualRef={anchor as RefObject<HTMLButtonElement>} />
          <PopoverContent
            aria-label={props["aria-label"] ?? placeholder ?? t("common.select")}
            className="flex w-(--radix-popover-trigger-width) min-w-64 flex-col p-0"
            onCloseAutoFocus={(event) => {
              // The popover has only a virtual anchor here and no trigger of its own to return to,
              // so the default is stopped and the button focused by hand.
              event.preventDefault();
              anchor.current?.focus();
            }}
          >
            <ChoiceList
              {...{ choices, onSearch, loading, emptyText, footer }}
              selected={values}
              onPick={pick}
            />
          </PopoverContent>
        </Popover>
      )}
    </>
  );
}
