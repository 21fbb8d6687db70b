/*
 * Draws a question's options as native checkboxes or radio buttons, which are invisible but cover
 * their whole rows, with a drawn mark beside the text. It holds no choice itself: a change hands
 * the parent a complete new list, which must come back as `chosen` before the mark moves.
 */
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import Check from "lucide-react/icons/check";
import { cn } from "../cn.ts";

interface OptionListProps {
  /** The id of the element that holds the question. */
  readonly questionId: string;
  readonly options: readonly {
    readonly label: string;
    readonly value: string;
    readonly description?: string | undefined;
  }[];
  /**
   * Decides what a change means: with checkboxes it adds or removes one value, with radio buttons
   * it replaces the list by one value.
   */
  readonly multiple: boolean;
  readonly chosen: readonly string[];
  readonly onChange: (chosen: readonly string[]) => void;
  /**
   * Carries no value and chooses nothing: the parent goes by what `onChange` has told it.
   */
  readonly onEnter: () => void;
}

/** The answers that an agent offers with its question. */
export function OptionList({ questionId, options, multiple, chosen, onChange, onEnter }: OptionListProps) {
  // Builds a new array and leaves `chosen` untouched. A value that is added goes to the end: from
  // ["a", "b"], toggling "a" gives ["b"], and toggling it again gives ["b", "a"].
  const toggled = (value: string) =>
    chosen.includes(value) ? chosen.filter((each) => each !== value) : [...chosen, value];
  return (
    <div
      role="group"
      aria-labelledby={questionId}
      className="flex flex-col gap-1 overflow-y-auto empty:hidden"
    >
      {options.map(({ label, value, description }, index) => {
        // Compared by value, so options that share one are checked together.
        const checked = chosen.includes(value);
        return (
          <label
            key={index}
            className={cn(
              "relative flex shrink-0 gap-2.5 rounded-md px-2.5 py-1.5 -outline-offset-2 outline-accent-ink has-focus-visible:outline-2",
              checked ? "bg-accent-soft" : "hover:bg-fill",
            )}
          >
            <input
              type={multiple ? "checkbox" : "radio"}
              name={questionId}
              checked={checked}
              className="absolute inset-0 size-full opacity-0"
              onChange={() => onChange(multiple ? toggled(value) : [value])}
              onKeyDown={({ key }) => key === "Enter" && onEnter()}
            />
            <span
              aria-hidden="true"
              className={cn(
                "mt-0.75 grid size-4 shrink-0 place-items-center border text-on-accent",
                multiple ? "rounded-sm" : "rounded-full",
                checked ? "border-accent bg-accent" : "border-edge",
              )}
            >
              {checked && <Check className="size-3" />}
            </span>
            <span>
              {visibleText(label)}
              {description && <span className="ml-2 text-sm text-muted">{visibleText(description)}</span>}
            </span>
          </label>
        );
      })}
    </div>
  );
}
