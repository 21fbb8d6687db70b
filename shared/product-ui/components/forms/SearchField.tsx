/*
 * A search box that keeps what is typed as a draft and reports it after a pause. The draft shows
 * in place of `value`, and each change restarts a timer that ends in `commit`. Enter, Escape and
 * the clear button call `commit` at once. It drops the draft, so the parent has to pass the
 * reported query back as `value` for it to stay visible.
 */
import Search from "lucide-react/icons/search";
import X from "lucide-react/icons/x";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { scrollListToTop } from "../layout/scroll.ts";
import { Input, type InputProps } from "./Input.tsx";

interface SearchFieldProps extends Omit<InputProps, "value" | "onChange" | "onValueChange"> {
  readonly value: string;
  /** The plural of what is searched, which names the field: "Search squads". */
  readonly what?: string;
  /** Called after a pause in typing, and never with an input method's unfinished text. */
  readonly onValueChange: (query: string) => void;
  readonly debounceMs?: number;
}

export function SearchField({
  value,
  onValueChange,
  what,
  debounceMs = 200,
  placeholder,
  className,
  maxLength = 200,
  onKeyDown,
  ...rest
}: SearchFieldProps) {
  const t = useTranslate();
  const locale = useLocale();
  const field = useRef<HTMLDivElement>(null);
  /** What has been typed and not reported yet. */
  const [draft, setDraft] = useState<string>();
  const [composing, setComposing] = useState(false);
  // An empty draft counts as well: whoever deletes the whole text sees an empty field, not the old
  // `value` again.
  const text = draft ?? value;
  const commit = (query: string) => {
    // Too long a query stays a draft, so that the text and the note about its length remain. By
    // default 200 characters pass and 201 don't.
    if (query.length > maxLength) return;
    // Comes before the comparison, as a text typed and taken back leaves a draft equal to `value`,
    // which must go without a report. Dropping it also cancels a waiting timer through the
    // effect's cleanup, so Enter doesn't report twice.
    setDraft(undefined);
    if (query === value) return;
    scrollListToTop(field.current);
    onValueChange(query);
  };
  // Sees the latest props without being a dependency of the effect. Otherwise a callback that is
  // new on each render would restart the pause each time.
  const commitAfterPause = useEffectEvent(commit);
  useEffect(() => {
    // Starting a composition cancels the timer; ending it begins a full pause.
    if (draft === undefined || composing) return;
    const timer = setTimeout(() => commitAfterPause(draft), debounceMs);
    return () => clearTimeout(timer);
  }, [draft, composing, debounceMs]);

  // Headings begin with a capital, which has no place inside an English phrase.
  const noun = locale === "en-US" ? what?.toLowerCase() : what;
  // Serves as both placeholder and accessible name. A given placeholder wins over `what`.
  const label = placeholder ?? (noun ? t("common.searchFor", { what: noun }) : t("common.search"));
  return (
    <div ref={field} data-slot="search-field" className={cn("relative w-64 max-w-full", className)}>
      <Search aria-hidden="true" className="pointer-events-none absolute top-2 left-2.5 size-4 text-muted" />
      <Input
        role="searchbox"
        aria-label={label}
        placeholder={label}
        spellCheck={false}
        maxLength={maxLength}
        className="px-8"
        value={text}
        onValueChange={setDraft}
        onCompositionStart={() => setComposing(true)}
        onCompositionEnd={() => setComposing(false)}
        onKeyDown={(event) => {
          onKeyDown?.(event);
          if (event.key === "Enter") commit(text);
          if (event.key !== "Escape" || text === "") return;
          // Escape clears a filled field and stops here; in an empty one it goes on to the
          // handlers further up.
          event.stopPropagation();
          commit("");
        }}
        {...rest}
      />
      {text !== "" && (
        <button
          type="button"
          tabIndex={-1}
          aria-label={t("common.clear")}
          className="absolute top-1 right-1 grid size-6 place-items-center rounded-sm text-muted hover:text-ink"
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => commit("")}
        >
          <X aria-hidden="true" className="size-3.5" />
        </button>
      )}
    </div>
  );
}
