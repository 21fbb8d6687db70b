/*
 * Shows the total, a choice of page size and buttons for the pages. It keeps no state: each
 * control goes through `change`, which hands the caller a complete page and size, and the caller
 * passes them back as props. The page count is derived from the total on every render.
 */
import ChevronLeft from "lucide-react/icons/chevron-left";
import ChevronRight from "lucide-react/icons/chevron-right";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { Button } from "../buttons/Button.tsx";
import { IconButton } from "../buttons/IconButton.tsx";
import { cn } from "../cn.ts";
import { Select } from "../forms/Select.tsx";

export interface Paging {
  /** Counted from 1. */
  readonly page: number;
  readonly pageSize: number;
}

export interface NumberedPaginationProps extends Paging {
  readonly total: number;
  /** An empty list hides the choice. */
  readonly pageSizes?: readonly number[];
  readonly disabled?: boolean;
  readonly onChange: (paging: Paging) => void;
  readonly onScrollToTop?: () => void;
  readonly className?: string;
}

/**
 * Both ends are included: 4 and 6 give 4, 5, 6.
 */
const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);

/** At most seven slots, so that the buttons stay under the pointer while paging. */
export function pageSlots(page: number, pageCount: number): (number | "gap")[] {
  if (pageCount <= 7) return range(1, pageCount);
  // From here on there are exactly seven slots. Page 3 of 20 gives 1 2 3 4 5 gap 20.
  if (page <= 4) return [...range(1, 5), "gap", pageCount];
  // The mirror image: page 17 of 20 gives 1 gap 16 17 18 19 20.
  if (page >= pageCount - 3) return [1, "gap", ...range(pageCount - 4, pageCount)];
  // Page 10 of 20 gives 1 gap 9 10 11 gap 20.
  return [1, "gap", ...range(page - 1, page + 1), "gap", pageCount];
}

export function NumberedPagination({
  page,
  pageSize,
  total,
  pageSizes = [20, 50, 100],
  disabled = false,
  onChange,
  onScrollToTop,
  className,
}: NumberedPaginationProps) {
  const t = useTranslate();
  const format = useFormat();
  // An empty list still has one page; 101 entries at 20 each make 6. `page` can lie beyond the
  // count when the total has shrunk: on page 9 of 3, the next button is disabled and the previous
  // one leads to 3.
  const pageCount = Math.max(1, Math.ceil(total / pageSize));
  // Fills in what a control leaves out. A new size also sends page 1, since the old page number
  // would point to other entries or past the end.
  const change = (paging: Partial<Paging>) => {
    onChange({ page, pageSize, ...paging });
    onScrollToTop?.();
  };
  // The current size joins the choices even if the caller doesn't offer it, so that the select has
  // an entry for its value: a size of 30 gives 20, 30, 50, 100. The set drops it where it is there
  // already.
  const sizeChoices = [...new Set([...pageSizes, pageSize])]
    .toSorted((first, second) => first - second)
    .map((count) => ({ value: String(count), label: t("common.pagination.pageSize", { count }) }));
  return (
    <nav
      aria-label={t("common.pagination.label")}
      className={cn("flex shrink-0 flex-wrap items-center gap-1 text-sm", className)}
    >
      <span className="mr-auto text-muted">{t("common.pagination.total", { count: total })}</span>
      {pageSizes.length > 0 && (
        <Select
          size="compact"
          aria-label={t("common.pagination.pageSizeLabel")}
          className="mr-2 w-auto border-edge/50"
          disabled={disabled}
          value={String(pageSize)}
          choices={sizeChoices}
          onValueChange={(size) => change({ page: 1, pageSize: Number(size) })}
        />
      )}
      <IconButton
        size="compact"
        icon={ChevronLeft}
        label={t("common.pagination.previous")}
        disabled={disabled || page <= 1}
        onClick={() => change({ page: Math.min(page - 1, pageCount) })}
      />
      {pageSlots(page, pageCount).map((slot, index) =>
        slot === "gap" ? (
          <span key={`gap-${index}`} aria-hidden="true" className="w-7 text-center text-muted">
            …
          </span>
        ) : (
          <Button
            key={slot}
            tone="ghost"
            size="compact"
            aria-current={slot === page ? "page" : undefined}
            disabled={disabled}
            className={cn("min-w-7 px-1.5 tabular-nums", slot === page && "bg-accent-soft text-accent-ink")}
            onClick={() => change({ page: slot })}
          >
            {format.number(slot)}
          </Button>
        ),
      )}
      <IconButton
        size="compact"
        icon={ChevronRight}
        label={t("common.pagination.next")}
        disabled={disabled || page >= pageCount}
        onClick={() => change({ page: page + 1 })}
      />
    </nav>
  );
}
