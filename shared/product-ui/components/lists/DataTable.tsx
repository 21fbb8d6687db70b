/*
 * Renders records as a table with sorting, selection, groups, pagination and a remembered scroll
 * position. Rows are sorted first, then flattened with their group headings into one list of
 * lines, which one of three bodies draws: a skeleton while there are no rows yet, plain rows, or a
 * virtual window over a long list. The plain and the virtual body share one line renderer, so
 * clicks, keys and selection work alike in both. The selection belongs to the caller, and so does
 * the sort if `onSortChange` is given; otherwise the table keeps its own.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import ArrowDown from "lucide-react/icons/arrow-down";
import ArrowUp from "lucide-react/icons/arrow-up";
import ChevronsUpDown from "lucide-react/icons/chevrons-up-down";
import {
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type ComponentProps,
  type CSSProperties,
  type MouseEvent,
  type ReactNode,
  type SyntheticEvent,
} from "react";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { cn } from "../cn.ts";
import { Skeleton, skeletonLineWidth } from "../feedback/Skeleton.tsx";
import { Checkbox } from "../forms/Checkbox.tsx";
import { decorativeIcon } from "../icon.tsx";
import { NumberedPagination, type NumberedPaginationProps } from "./NumberedPagination.tsx";
import { RowNameContext } from "./rowName.ts";
import { RowsBelow, useFirstRows } from "./RowsBelow.tsx";
import type { ScrollMemory } from "./scrollMemory.ts";
import { nextSort, sortRows, type Sort } from "./sorting.ts";
import { useScrollAnchor } from "./useScrollAnchor.ts";

const ROW_HEIGHT = 40;
/**
 * Counted in lines, so group headings add to it: 99 rows in two groups make 101 lines and are
 * virtualized.
 */
const MAX_UNVIRTUALIZED_ROWS = 100;
/** A window's tabs, a page's title and search, and a table's header. */
const BESIDE_ROWS_PX = 230;
const PAGINATION_PX = 50;
/**
 * Stands in for a column with neither `width` nor `minWidth` when the table's minimum width is
 * added up.
 */
const MIN_FLEXIBLE_COLUMN_WIDTH = 160;
const SELECTION_COLUMN_WIDTH = 40;
const SKELETON_ROWS = 8;

export interface Column<Row> {
  readonly id: string;
  readonly header: string;
  /** Keeps the header for screen readers only, as above row actions. */
  readonly hideHeader?: boolean;
  readonly cell: (row: Row) => ReactNode;
  /** In pixels. Columns without a width share the rest. */
  readonly width?: number;
  /** For a column without a width: the table scrolls sideways before it gets narrower. */
  readonly minWidth?: number;
  readonly align?: "start" | "end";
  /** Left out while the table is narrow, so that the other columns need no scrolling. */
  readonly secondary?: boolean;
  /** Makes the column sortable in the page. */
  readonly sortBy?: (row: Row) => string | number | undefined;
  /** Makes the column sortable by the server, through the table's `sort` and `onSortChange`. */
  readonly sortable?: boolean;
  readonly className?: string;
}

/** Rows under a heading of their own. */
export interface RowGroup<Row> {
  readonly id: string;
  readonly heading: ReactNode;
  readonly has: (row: Row) => boolean;
}

interface DataTableProps<Row> {
  readonly "aria-label": string;
  readonly columns: readonly Column<Row>[];
  /** Undefined shows skeleton rows. */
  readonly rows: readonly Row[] | undefined;
  /**
   * Must be unique and stay the same for a record: it is the React key, the entry in
   * `selection.keys`, the match for `activeKey` and the key given to the scroll anchor.
   */
  readonly rowKey: (row: Row) => string;
  /** In pixels, for rows of more than one line. */
  readonly rowHeight?: number;
  /** Shown in this order, each row in the first group that has it. */
  readonly groups?: readonly RowGroup<Row>[];
  /** A click on the row or Enter; controls inside the row are excepted. */
  readonly onOpen?: (row: Row) => void;
  /** A click with Ctrl or ⌘, or with the middle button. Such rows hold a `RowLink`. */
  readonly onOpenNewTab?: ((row: Row) => void) | undefined;
  /** The row whose detail is shown. */
  readonly activeKey?: string | undefined;
  /**
   * `onChange` gets the whole new set, not the difference, and the caller has to pass it back as
   * `keys`.
   */
  readonly selection?: { readonly keys: ReadonlySet<string>; readonly onChange: (keys: Set<string>) => void };
  readonly sort?: Sort | undefined;
  /**
   * Its presence decides who sorts: with it the table only reports a click on a header and shows
   * the `sort` it is given.
   */
  readonly onSortChange?: (sort: Sort | undefined) => void;
  readonly pagination?: NumberedPaginationProps;
  /** The table opens where it was left. */
  readonly scrollMemory?: ScrollMemory;
  /** Below the last row, such as `LoadMore` or an `EmptyState`. */
  readonly footer?: ReactNode;
  readonly className?: string;
}

/**
 * Headings and rows share one list, so that an index means the same to the plain body, the
 * virtualizer and `aria-rowindex`.
 */
type Line<Row> = { readonly row: Row } | { readonly group: RowGroup<Row> };

/**
 * Keeps the sorted order within each group. With rows a, b, c, where the first group has a and c
 * and the second has none, the result is the first heading, a, c: a group without rows loses its
 * heading, and b, which no group has, is left out.
 */
function linesOf<Row>(rows: readonly Row[], groups: readonly RowGroup<Row>[] | undefined): Line<Row>[] {
  if (!groups) return rows.map((row) => ({ row }));
  const members = Map.groupBy(rows, (row) => groups.find(({ has }) => has(row)));
  return groups.flatMap((group) => {
    const lines = members.get(group)?.map((row) => ({ row }));
    return lines ? [{ group }, ...lines] : [];
  });
}

/** From row to row, past the headings of groups. */
function focusRow(from: HTMLElement, direction: "nextElementSibling" | "previousElementSibling") {
  // Only rows that can be opened carry a `tabindex`, so headings and the virtual body's spacer
  // rows are passed over. At either end `row` becomes null and the focus stays where it is.
  let row = from[direction];
  while (row && !row.hasAttribute("tabindex")) row = row[direction];
  (row as HTMLElement | null)?.focus();
}

/**
 * Just the fields that don't depend on the record type, so that columns of any `Row` fit, and so
 * does the checkbox column, which is no `Column` at all.
 */
type CellLayout = Pick<Column<never>, "align" | "secondary" | "width" | "minWidth">;

const cellClass = ({ align, secondary }: CellLayout) =>
  cn(
    "truncate border-b border-line px-3",
    align === "end" ? "text-right tabular-nums" : "text-left",
    secondary && "@max-[820px]/table:hidden",
  );

const totalWidth = (columns: readonly CellLayout[]) =>
  `${columns.reduce((sum, { width, minWidth }) => sum + (width ?? minWidth ?? MIN_FLEXIBLE_COLUMN_WIDTH), 0)}px`;

/** React events also bubble out of the menus and dialogs that a cell renders into portals. */
function isOnRowItself({ target, currentTarget }: SyntheticEvent): boolean {
  // A `RowLink` passes this test and opens its row like the space around it. Other links and form
  // controls keep their clicks to themselves.
  const element = target as Element;
  return (
    currentTarget.contains(element) &&
    !element.closest("a:not([data-row-link]), button, input, label, textarea")
  );
}

/** Names the row that it stands in, which handles its clicks. */
export const RowLink = (props: ComponentProps<"a">) => (
  <a data-row-link="" tabIndex={-1} draggable={false} {...props} />
);

function HeaderCell<Row>({
  column,
  sort,
  onSort,
}: {
  readonly column: Column<Row>;
  readonly sort: Sort | undefined;
  readonly onSort: (sort: Sort | undefined) => void;
}) {
  // Undefined unless this column is the sorted one, which leaves `aria-sort` out and shows the
  // faint double arrow. The two directions are themselves valid `aria-sort` values.
  const direction = sort?.columnId === column.id ? sort.direction : undefined;
  const arrow = direction ? { ascending: ArrowUp, descending: ArrowDown }[direction] : ChevronsUpDown;
  return (
    <th
      scope="col"
      aria-sort={direction}
      style={{ width: column.width }}
      className={cn(cellClass(column), "h-9 text-sm font-medium text-muted")}
    >
      {column.sortBy || column.sortable ? (
        <button
          type="button"
          className={cn(
            "group inline-flex items-center gap-1 rounded-sm hover:text-ink",
            column.align === "end" && "flex-row-reverse",
            direction && "text-ink",
          )}
          onClick={() => onSort(nextSort(sort, column.id))}
        >
          {column.header}
          {decorativeIcon(arrow, cn("size-3.5", !direction && "opacity-40 group-hover:opacity-100"))}
        </button>
      ) : (
        <span className={cn(column.hideHeader && "sr-only")}>{column.header}</span>
      )}
    </th>
  );
}

/** Rows of records with a sticky header. Long tables render only the visible rows, given a bounded height. */
export function DataTable<Row>({
  "aria-label": label,
  columns,
  rows,
  rowKey,
  rowHeight = ROW_HEIGHT,
  groups,
  onOpen,
  onOpenNewTab,
  activeKey,
  selection,
  pagination,
  scrollMemory,
  footer,
  className,
  ...sorting
}: DataTableProps<Row>) {
  const t = useTranslate();
  const format = useFormat();
  const scroller = useRef<HTMLDivElement>(null);
  const tableId = useId();
  // Takes the `sort` prop as a starting point only: later changes to the prop count just when
  // `onSortChange` is given.
  const [ownSort, setOwnSort] = useState(sorting.sort);
  const sort = sorting.onSortChange ? sorting.sort : ownSort;
  // Undefined for a column that is merely `sortable`, so its rows keep the order in which they
  // came.
  const sortBy = columns.find(({ id }) => id === sort?.columnId)?.sortBy;
  const sorted =
    rows && sort && sortBy ? sortRows(rows, sortBy, sort.direction, format.compare) : (rows ?? []);

  // The last argument is true if the table may not open at its top, because a row is active or a
  // scroll offset was stored.
  const [firstRows, drawAllRows] = useFirstRows(
    rowHeight,
    pagination ? BESIDE_ROWS_PX + PAGINATION_PX : BESIDE_ROWS_PX,
    activeKey !== undefined || Boolean(scrollMemory?.read().scrollTop),
  );

  const page = pagination?.page;
  // Holds the page of the last effect run, to tell a change of page from a first mount or a new
  // `scrollMemory`.
  const shownPage = useRef(page);
  // On mount the page equals the remembered one, so the stored offsets are restored. After a
  // change from page 1 to 2 they are ignored: the table goes to the top and keeps its sideways
  // position. A layout effect does this before the browser paints, so the wrong position is never
  // seen.
  useLayoutEffect(() => {
    const isSame = page === shownPage.current;
    const kept = isSame ? scrollMemory?.read() : undefined;
    shownPage.current = page;
    // Where nothing moves, scrolling would only lay the page out once more.
    if (isSame && !kept?.scrollTop && !kept?.scrollLeft) return;
    scroller.current?.scrollTo(kept ? { top: kept.scrollTop, left: kept.scrollLeft } : { top: 0 });
  }, [page, scrollMemory]);

  // Starts from a copy of the current keys, so those of rows outside `changed`, such as the rows
  // of another page, survive. The caller's own set is left untouched.
  const setSelected = (changed: readonly Row[], checked: boolean) => {
    const keys = new Set(selection?.keys);
    for (const row of changed) keys[checked ? "add" : "delete"](rowKey(row));
    selection?.onChange(keys);
  };
  // Counts only the rows at hand, not `keys.size`, which may include others. With 8 rows, 0
  // selected leaves the header's box empty, 3 make it indeterminate and 8 check it; an empty table
  // never checks it.
  const selectedCount = selection ? sorted.filter((row) => selection.keys.has(rowKey(row))).length : 0;

  const renderLine: RenderLine<Row> = (line, index, measure) => {
    if ("group" in line) {
      const { id, heading } = line.group;
      // A heading across columns that a narrow table hides would bring their width back.
      const hideable = columns.filter(({ secondary }) => secondary).length;
      // With five columns, two of them secondary, and a selection, the heading spans 5 - 2 + 1 = 4
      // cells and the filler the other 2. The filler is hidden together with the secondary
      // columns, so the spans match the header at both widths.
      return (
        <tr key={`group:${id}`} ref={measure} data-index={index} aria-rowindex={index + 2}>
          <th
            scope="rowgroup"
            colSpan={columns.length - hideable + (selection ? 1 : 0)}
            className="h-10 border-b border-line px-3 pt-2 text-left text-sm font-medium"
          >
            {heading}
          </th>
          {hideable > 0 && <td colSpan={hideable} className={cellClass({ secondary: true })} />}
        </tr>
      );
    }
    const { row } = line;
    const key = rowKey(row);
    // The id of the row's first cell. The checkbox joins it to its own label, so it is read with
    // the record's name, and `RowNameContext` hands it to controls in the cells.
    const nameId = `${tableId}${index}`;
    // Serves both `onClick` and `onAuxClick`, as browsers report the middle button only through
    // the latter. Button 2, the right one, is ignored, which leaves the context menu alone.
    const open = (event: MouseEvent) => {
      if (!isOnRowItself(event) || event.button > 1) return;
      // The window never loads another document.
      event.preventDefault();
      // Without `onOpenNewTab`, a click with Ctrl or ⌘ falls back to `onOpen`, while a middle
      // click does nothing.
      const asksForTab = event.button === 1 || event.ctrlKey || event.metaKey;
      if (asksForTab && onOpenNewTab) onOpenNewTab(row);
      else if (event.button === 0) onOpen?.(row);
    };
    return (
      <tr
        key={key}
        ref={measure}
        data-index={index}
        aria-rowindex={index + 2}
        aria-current={key === activeKey || undefined}
        tabIndex={onOpen && 0}
        className={cn(
          "h-10 hover:bg-fill/50 focus-visible:-outline-offset-2",
          onOpen && "cursor-pointer",
          (key === activeKey || selection?.keys.has(key)) && "bg-accent-soft hover:bg-accent-soft",
        )}
        onClick={open}
        onAuxClick={open}
        onKeyDown={(event) => {
          // Keys pressed in a checkbox or another control bubble up to here; Enter on a button
          // must not open the row as well.
          if (event.target !== event.currentTarget) return;
          if (event.key === "Enter") onOpen?.(row);
          else if (event.key === "ArrowDown") focusRow(event.currentTarget, "nextElementSibling");
          else if (event.key === "ArrowUp") focusRow(event.currentTarget, "previousElementSibling");
          else return;
          // Reached only for the three keys handled above. It stops the arrows from also scrolling
          // the table while the focus moves.
          event.preventDefault();
        }}
      >
        {selection && (
          <td className={cellClass({})}>
            <Checkbox
              id={`${nameId}-box`}
              aria-label={t("common.selectRow")}
              aria-labelledby={`${nameId}-box ${nameId}`}
              checked={selection.keys.has(key)}
              onCheckedChange={(checked) => setSelected([row], checked)}
            />
          </td>
        )}
        <RowNameContext value={nameId}>
          {columns.map((column, position) => (
            <td
              key={column.id}
              id={position === 0 ? nameId : undefined}
              className={cn(cellClass(column), "py-1", column.className)}
            >
              {column.cell(row)}
            </td>
          ))}
        </RowNameContext>
      </tr>
    );
  };

  // Includes the checkbox column, so that the minimum widths and the skeleton have the same
  // columns as the header.
  const layout: readonly CellLayout[] = selection ? [{ width: SELECTION_COLUMN_WIDTH }, ...columns] : columns;
  // If this is shorter than `layout`, the scroller becomes the container that the 820px rules in
  // `cellClass` measure.
  const essential = layout.filter(({ secondary }) => !secondary);
  // With a selection, a column of 200, one without widths and a secondary one of 120, the full
  // width is 40 + 200 + 160 + 120 = 520px and the narrow one 400px. Below these the table scrolls
  // sideways.
  const widths = { "--full-width": totalWidth(layout), "--narrow-width": totalWidth(essential) };
  const lines = linesOf(sorted, groups);
  // The prefix keeps a heading's key apart from a row's key of the same text.
  useScrollAnchor(
    scroller,
    lines,
    (line) => ("group" in line ? `group:${line.group.id}` : rowKey(line.row)),
    rowHeight,
  );
  // Undefined rows give the skeleton, whereas an empty array gives an empty body above the footer.
  // Up to 100 lines are plain rows, possibly only the first at once: with 60 lines, 20 drawn and
  // 40px each, `RowsBelow` gets a height of 1600px for the rest.
  const body = () => {
    if (!rows) return <SkeletonBody columns={layout} />;
    if (lines.length > MAX_UNVIRTUALIZED_ROWS) return <VirtualBody lines={lines} renderLine={renderLine} />;
    return (
      <tbody>
        {lines.slice(0, firstRows).map((line, index) => renderLine(line, index))}
        {lines.length > firstRows && (
          <RowsBelow
            as="tr"
            region={scroller}
            height={(lines.length - firstRows) * rowHeight}
            onWanted={drawAllRows}
          />
        )}
      </tbody>
    );
  };
  return (
    <div data-slot="data-table" className={cn("flex min-h-0 grow flex-col enlarged:min-h-60", className)}>
      <div
        ref={scroller}
        data-slot="data-table-scroller"
        className={cn(
          "relative min-h-0 grow scroll-pt-9 overflow-auto [overflow-anchor:none]",
          essential.length < layout.length && "@container/table",
        )}
        onScroll={({ currentTarget }) => rows && scrollMemory?.write(currentTarget)}
      >
        <table
          aria-label={label}
          aria-busy={!rows}
          // With its header. Not all of them are always drawn.
          aria-rowcount={rows && lines.length + 1}
          style={widths as CSSProperties}
          className="w-full min-w-(--full-width) table-fixed border-separate border-spacing-0 @max-[820px]/table:min-w-(--narrow-width)"
        >
          <thead className="sticky top-0 z-10 bg-surface in-[[role=dialog]]:bg-raised">
            <tr>
              {selection && (
                <th scope="col" className={cellClass({})} style={{ width: SELECTION_COLUMN_WIDTH }}>
                  <Checkbox
                    aria-label={t("common.selectAll")}
                    checked={selectedCount > 0 && (selectedCount === sorted.length || "indeterminate")}
                    onCheckedChange={(checked) => setSelected(sorted, checked)}
                  />
                </th>
              )}
              {columns.map((column) => (
                <HeaderCell
                  key={column.id}
                  column={column}
                  sort={sort}
                  onSort={sorting.onSortChange ?? setOwnSort}
                />
              ))}
            </tr>
          </thead>
          {body()}
        </table>
        {footer}
      </div>
      {pagination && <NumberedPagination className="pt-3" {...pagination} />}
    </div>
  );
}

/**
 * Only the virtual body passes `measure`; plain rows are laid out by the browser and need no
 * measuring.
 */
type RenderLine<Row> = (
  line: Line<Row>,
  index: number,
  measure?: (element: Element | null) => void,
) => ReactNode;

/** Its own component, so that scrolling does not sort the rows again. */
function VirtualBody<Row>({
  lines,
  renderLine,
}: {
  readonly lines: readonly Line<Row>[];
  readonly renderLine: RenderLine<Row>;
}) {
  const body = useRef<HTMLTableSectionElement>(null);
  const virtualizer = useVirtualizer({
    count: lines.length,
    // The ref is empty until the body is mounted, hence the null. After that the lookup depends on
    // the `data-slot` of the scroller in `DataTable`, so the two must change together.
    getScrollElement: () => body.current?.closest('[data-slot="data-table-scroller"]') ?? null,
    estimateSize: () => ROW_HEIGHT,
    overscan: 10,
  });
  const items = virtualizer.getVirtualItems();
  return (
    <tbody ref={body}>
      <tr aria-hidden="true" style={{ height: items[0]?.start ?? 0 }} />
      {items.map(({ index }) => renderLine(lines[index] as Line<Row>, index, virtualizer.measureElement))}
      <tr aria-hidden="true" style={{ height: virtualizer.getTotalSize() - (items.at(-1)?.end ?? 0) }} />
    </tbody>
  );
}

/**
 * Uses the cell classes of real rows, so secondary columns are hidden here too and the columns
 * don't shift when the rows arrive. Adding row and column varies the bar widths without chance, so
 * they stay the same on each render.
 */
function SkeletonBody({ columns }: { readonly columns: readonly CellLayout[] }) {
  return (
    <tbody>
      {Array.from({ length: SKELETON_ROWS }, (_, row) => (
        <tr key={row} className="h-10">
          {columns.map(({ secondary }, column) => (
            <td key={column} className={cellClass({ secondary })}>
              <Skeleton className={cn("min-w-4", skeletonLineWidth(row + column))} />
            </td>
          ))}
        </tr>
      ))}
    </tbody>
  );
}
