/*
 * Shows a popover at a point of the screen in which a component is searched for, narrowed by
 * category, and then chosen or dragged out. The request's open ends and the typed words decide the
 * full list, and the category only filters that list further. One index marks the active choice
 * for the keyboard, the mouse and screen readers alike. While typing, focus stays in the search
 * field and only the index moves; in the two columns, the arrow keys move real focus.
 */
import type { OrchestrationComponentCatalog } from "@corvane/client-sdk/orchestrations/productRecords.ts";
import { useId, useRef, useState, type KeyboardEvent } from "react";
import { cn } from "../../../components/cn.ts";
import { isComposing } from "../../../components/forms/composition.ts";
import { Input } from "../../../components/forms/Input.tsx";
import { decorativeIcon } from "../../../components/icon.tsx";
import { Popover, PopoverAnchor, PopoverContent } from "../../../components/overlays/Popover.tsx";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { componentIcon } from "../../componentIcons.ts";
import { COMPONENT_DRAG_TYPE } from "../canvas/EditorCanvas.tsx";
import { endsOfEdge } from "../connections.ts";
import { useEditor, type PaletteRequest } from "../context.ts";
import { CATEGORIES, categoryName, paletteChoices, type PaletteChoice } from "./choices.ts";

interface PaletteProps {
  readonly request: PaletteRequest;
  /** Undefined while it loads. */
  readonly catalog: OrchestrationComponentCatalog | undefined;
  /**
   * Gets the key of an available choice. The palette doesn't call onClose along with it, so
   * closing after a choice is up to the caller.
   */
  readonly onChoose: (componentKey: string) => void;
  readonly onClose: () => void;
}

const focusItem = (list: HTMLElement | null, from: Element, step: number) => {
  // Disabled buttons can't take focus, so they are left out before the steps are counted.
  const items = [...(list?.querySelectorAll<HTMLElement>("button:not(:disabled)") ?? [])];
  // Wraps at both ends. From the last of five, (4 + 1) % 5 is 0, the first; from the first, (0 -
  // 1) % 5 is -1, which at() reads as the last. An empty list focuses nothing.
  items.at((items.indexOf(from as HTMLElement) + step) % items.length)?.focus();
};

/** The components that fit at a place: typed for, or picked by category. Each can also be dragged out. */
export function Palette({ request, catalog, onChoose, onClose }: PaletteProps) {
  const t = useTranslate();
  const listId = useId();
  const [query, setQuery] = useState("");
  // Undefined stands for all categories.
  const [category, setCategory] = useState<PaletteChoice["category"]>();
  // An index into the choices shown, not into all of them, so it goes back to 0 whenever the query
  // or the category changes.
  const [active, setActive] = useState(0);
  const categories = useRef<HTMLDivElement>(null);
  const options = useRef<HTMLDivElement>(null);
  const { session } = useEditor();
  const { anchor, end, edge } = request;
  // A component put into an edge has to fit both of its ends, and one added at a single end only
  // that one. With neither, the list is empty and rules nothing out.
  const ends = edge ? endsOfEdge(session.definition, edge) : end ? [end] : [];
  const all = paletteChoices(catalog, ends, query.trim(), t);
  const shown = category === undefined ? all : all.filter((choice) => choice.category === category);
  // Taken from the choices before the category filter; otherwise picking one category would make
  // the other buttons vanish.
  const present = CATEGORIES.filter((each) => all.some((choice) => choice.category === each));
  // The list can shrink without a reset, as when the catalogue arrives: an active 9 among four
  // choices becomes 3. With no choices this is -1, which finds nothing, so Enter has no effect.
  const activeIndex = Math.min(active, shown.length - 1);
  // A disabled button can't be clicked, but the search field's arrows do stop on unavailable
  // choices, so Enter needs this check.
  const choose = (choice: PaletteChoice | undefined) => choice?.isAvailable && onChoose(choice.key);

  const searchKeys = (event: KeyboardEvent) => {
    if (isComposing(event)) return;
    const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    if (step !== undefined && shown.length > 0) {
      event.preventDefault();
      // Adding the length keeps the index from going negative: up from 0 among five gives (0 - 1 +
      // 5) % 5 = 4. The check for an empty list above avoids a remainder by zero.
      const next = (activeIndex + step + shown.length) % shown.length;
      setActive(next);
      // Focus stays in the field, so the browser won't scroll by itself. This counts on the
      // options being the list's direct children, in the order shown.
      options.current?.children[next]?.scrollIntoView({ block: "nearest" });
    } else if (event.key === "Enter") {
      event.preventDefault();
      choose(shown[activeIndex]);
    }
  };

  // Up and down move through the categories without picking one; right crosses over to the first
  // option that can be used. Other keys, Enter and Tab among them, keep their usual effect.
  const categoryKeys = (event: KeyboardEvent) => {
    const { key, currentTarget } = event;
    if (key === "ArrowDown" || key === "ArrowUp")
      focusItem(categories.current, currentTarget, key === "ArrowDown" ? 1 : -1);
    else if (key === "ArrowRight")
      options.current?.querySelector<HTMLElement>("button:not(:disabled)")?.focus();
    else return;
    event.preventDefault();
  };

  // The counterpart for options. Left returns to the pressed category, not to the one that focus
  // came from. Enter needs no case here, since it clicks a focused button anyway.
  const optionKeys = (event: KeyboardEvent) => {
    const { key, currentTarget } = event;
    if (key === "ArrowDown" || key === "ArrowUp")
      focusItem(options.current, currentTarget, key === "ArrowDown" ? 1 : -1);
    else if (key === "ArrowLeft")
      categories.current?.querySelector<HTMLElement>("[aria-pressed=true]")?.focus();
    else return;
    event.preventDefault();
  };

  // Serves the button for all categories too, with undefined as its value. The aria-pressed it
  // sets is also what the left arrow looks for when it returns from the options.
  const categoryButton = (value: PaletteChoice["category"] | undefined, label: string) => (
    <button
      key={label}
      type="button"
      aria-pressed={category === value}
      className={cn(
        "block w-full truncate rounded-md px-2.5 py-1.5 text-left text-sm text-muted hover:text-ink",
        category === value && "bg-fill font-medium text-ink",
      )}
      onKeyDown={categoryKeys}
      onClick={() => {
        setCategory(value);
        setActive(0);
      }}
    >
      {label}
    </button>
  );

  // The popover is open for as long as it is rendered, so a wish to close is only passed on, and
  // the parent has to take the palette away. The anchor is an empty fixed element, which makes its
  // x and y window coordinates.
  return (
    <Popover open onOpenChange={onClose}>
      <PopoverAnchor className="fixed size-0" style={{ left: anchor.x, top: anchor.y }} />
      <PopoverContent
        aria-label={t("orchestration.palette.title")}
        collisionPadding={12}
        className="flex h-96 w-124 flex-col gap-2 overflow-hidden p-2"
        onOpenAutoFocus={(event) => {
          // Replaces the popover's own choice of first focus, so that typing goes straight into
          // the search.
          event.preventDefault();
          (event.currentTarget as HTMLElement).querySelector("input")?.focus();
        }}
        onCloseAutoFocus={(event) => event.preventDefault()}
      >
        <Input
          role="combobox"
          aria-expanded="true"
          aria-controls={listId}
          aria-activedescendant={shown[activeIndex] && `${listId}-${activeIndex}`}
          aria-label={t("orchestration.palette.search")}
          placeholder={t("orchestration.palette.search")}
          value={query}
          onValueChange={(next) => {
            setQuery(next);
            setActive(0);
          }}
          onKeyDown={searchKeys}
        />
        <div className="flex min-h-0 grow gap-2">
          <div
            ref={categories}
            role="group"
            aria-label={t("orchestration.palette.categories")}
            className="w-36 shrink-0 space-y-0.5 overflow-y-auto p-0.5"
          >
            {categoryButton(undefined, t("common.all"))}
            {present.map((each) => categoryButton(each, categoryName(each, t)))}
          </div>
          <div
            ref={options}
            id={listId}
            role="listbox"
            aria-label={t("orchestration.palette.title")}
            className="min-w-0 grow overflow-y-auto p-0.5"
          >
            {shown.map((choice, index) => (
              <button
                key={choice.key}
                id={`${listId}-${index}`}
                type="button"
                role="option"
                aria-selected={index === activeIndex}
                disabled={!choice.isAvailable}
                draggable={choice.isAvailable}
                className={cn(
                  "flex w-full items-start gap-2.5 rounded-md px-2 py-1.5 text-left disabled:opacity-45",
                  index === activeIndex && "bg-fill",
                )}
                onMouseMove={() => setActive(index)}
                onFocus={() => setActive(index)}
                onKeyDown={optionKeys}
                onClick={() => choose(choice)}
                onDragStart={({ dataTransfer }) => {
                  // Only the component's key travels with the drag, under the type that the canvas
                  // module defines.
                  dataTransfer.setData(COMPONENT_DRAG_TYPE, choice.key);
                  dataTransfer.effectAllowed = "copy";
                }}
                onDragEnd={onClose}
              >
                <span className="mt-0.5 grid size-7 shrink-0 place-items-center rounded-md border border-line bg-surface text-muted">
                  {decorativeIcon(componentIcon(choice.key))}
                </span>
                <span className="min-w-0">
                  <span className="block truncate font-medium">{choice.name}</span>
                  <span className="line-clamp-2 text-xs text-muted">{choice.description}</span>
                </span>
              </button>
            ))}
            {shown.length === 0 && (
              <p className="px-3 py-8 text-center text-muted">
                {t(ends.length > 0 && !query ? "orchestration.palette.nothingFits" : "common.noResults")}
              </p>
            )}
          </div>
        </div>
      </PopoverContent>
    </Popover>
  );
}
