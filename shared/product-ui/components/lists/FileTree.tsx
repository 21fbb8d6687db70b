/*
 * Draws a flat array of rows as a tree whose nesting shows only through each row's depth, and lets
 * a virtualizer place those near the visible part. The caller owns the rows, the selection and the
 * checked set. The component keeps just the id of the marked row, where the keyboard stands.
 * Clicks and keys set that mark or call back with a row's id, and the caller answers with new rows
 * or a new selection. Focus stays on the scrolling element, which names the marked row through
 * aria-activedescendant.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import ChevronRight from "lucide-react/icons/chevron-right";
import {
  memo,
  useEffect,
  useId,
  useImperativeHandle,
  useRef,
  useState,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from "react";
import { useStableCallback } from "../../data/useStableCallback.ts";
import { cn } from "../cn.ts";
import { isComposing } from "../forms/composition.ts";

/**
 * Rows are never measured: the virtualizer's estimate, each row's style and the check for a
 * selection out of view all count on this one height.
 */
const ROW_HEIGHT = 28;
const INDENT = 14;

export interface FileTreeRow {
  readonly id: string;
  readonly name: ReactNode;
  /**
   * Counted from 0, while aria-level counts from 1. A row at depth 2 gets a left padding of 4 + 2
   * * 14 = 32 pixels.
   */
  readonly depth: number;
  /** Undefined for what can't be opened like a folder. */
  readonly isExpanded?: boolean | undefined;
  readonly icon?: ReactNode;
  /** Beside the name, such as a folder in search results. */
  readonly detail?: string | undefined;
  readonly title?: string | undefined;
}

export interface FileTreeHandle {
  /** Focuses the list, with its first or active row marked. */
  readonly focus: () => void;
}

interface FileTreeProps {
  readonly "aria-label": string;
  readonly rows: readonly FileTreeRow[];
  /** The row whose content is shown. */
  readonly selectedId?: string | undefined;
  /** Several rows are being chosen; a click then changes this. */
  readonly checkedIds?: ReadonlySet<string> | undefined;
  /**
   * A click on a folder comes here too, not to `onToggle`. `inNewTab` is true for a middle click,
   * or with Ctrl or Cmd held during a click, Enter or Space.
   */
  readonly onOpen: (id: string, inNewTab: boolean) => void;
  /**
   * Called by the left and right arrow keys alone.
   */
  readonly onToggle: (id: string) => void;
  readonly onRename?: (id: string) => void;
  readonly onDelete?: (id: string) => void;
  readonly onMenu?: (id: string, at: { readonly x: number; readonly y: number }) => void;
  readonly handle?: Ref<FileTreeHandle>;
}

interface RowProps extends FileTreeRow {
  readonly elementId: string;
  /** In pixels from the top of the list. */
  readonly start: number;
  /**
   * Gives way to `isChecked` in aria-selected while several rows are being chosen.
   */
  readonly isSelected: boolean;
  /**
   * Where the keyboard stands, which can differ from the selected row. The outline shows only
   * while the tree has visible focus.
   */
  readonly isActive: boolean;
  /** Undefined unless several rows are being chosen. */
  readonly isChecked: boolean | undefined;
  readonly onOpen: (id: string, inNewTab: boolean) => void;
  readonly onMenu: (id: string, event: MouseEvent) => void;
}

/** Drawn again only when it changes itself: the page beside the tree changes far more often. */
const Row = memo(function Row(props: RowProps) {
  const { id, isExpanded, isChecked, onOpen } = props;
  return (
    <div
      id={props.elementId}
      role="treeitem"
      aria-level={props.depth + 1}
      aria-expanded={isExpanded}
      aria-selected={isChecked ?? props.isSelected}
      title={props.title}
      // The tree itself says where an entry stands.
      aria-description=""
      data-active={props.isActive || undefined}
      className="absolute inset-x-0 top-0 flex cursor-default items-center gap-1.5 rounded-md pr-2 whitespace-nowrap select-none hover:bg-fill/60 aria-selected:bg-accent-soft group-focus-visible/tree:data-active:outline-2 group-focus-visible/tree:data-active:-outline-offset-2"
      style={{ height: ROW_HEIGHT, translate: `0 ${props.start}px`, paddingLeft: 4 + props.depth * INDENT }}
      onClick={(event) => onOpen(id, event.ctrlKey || event.metaKey)}
      onAuxClick={(event) => event.button === 1 && onOpen(id, true)}
      onContextMenu={(event) => props.onMenu(id, event)}
    >
      {isChecked !== undefined && (
        <input
          type="checkbox"
          tabIndex={-1}
          readOnly
          checked={isChecked}
          aria-hidden="true"
          className="accent-accent"
        />
      )}
      <ChevronRight
        aria-hidden="true"
        className={cn(
          "size-3.5 shrink-0 text-muted transition-transform",
          isExpanded && "rotate-90",
          isExpanded === undefined && "invisible",
        )}
      />
      {props.icon}
      <span className="min-w-0 truncate">{props.name}</span>
      {props.detail && <span className="min-w-0 shrink-[4] truncate text-sm text-muted">{props.detail}</span>}
    </div>
  );
});

/** Folders and files of any number: only the rows on screen are drawn. One stop of the Tab key. */
export function FileTree({
  "aria-label": label,
  rows,
  selectedId,
  checkedIds,
  onOpen,
  onToggle,
  onRename,
  onDelete,
  onMenu,
  handle,
}: FileTreeProps) {
  // Keeps element ids apart when two trees on a page hold the same row ids. Rows and
  // aria-activedescendant must build their ids alike.
  const prefix = useId();
  const scroller = useRef<HTMLDivElement>(null);
  // An id and not an index, so the mark stays with its row when folders above it open or close.
  const [marked, setMarked] = useState<string>();
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 12,
    paddingEnd: 8,
  });
  const items = virtualizer.getVirtualItems();
  const indexOf = (id: string | undefined) => rows.findIndex((row) => row.id === id);
  // Falls back from the marked row to the selected one, then to the first, as when the marked row
  // has left with its closed folder. With no rows this is 0 and `active` is undefined.
  const activeIndex = Math.max(0, indexOf(marked) === -1 ? indexOf(selectedId) : indexOf(marked));
  const active = rows[activeIndex];

  useImperativeHandle(handle, () => ({ focus: () => scroller.current?.focus() }), []);
  const selectedIndex = indexOf(selectedId);
  // The selection last brought into view. Without it, each change of `selectedIndex`, such as a
  // folder opening above, could scroll the list back to the selected row. A selection whose row
  // isn't there yet is not recorded, so it still gets its turn once the row appears.
  const shownSelection = useRef<string>(undefined);
  useEffect(() => {
    if (selectedIndex < 0 || shownSelection.current === selectedId) return;
    shownSelection.current = selectedId;
    // To scroll lays out the whole page, which a row that was clicked doesn't need.
    const { scrollOffset, scrollRect } = virtualizer;
    // Relative to the visible part. Row 30 at a scroll offset of 700 gives 840 - 700 = 140; in a
    // region 160 high its lower edge, 168, is cut off, so the list scrolls.
    const top = selectedIndex * ROW_HEIGHT - (scrollOffset ?? 0);
    if (top < 0 || top + ROW_HEIGHT > (scrollRect?.height ?? 0))
      virtualizer.scrollToIndex(selectedIndex, { align: "auto" });
  }, [selectedId, selectedIndex, virtualizer]);

  function mark(index: number): void {
    // Clamped, so that the arrow keys can pass -1 or one past the end and stay on the outermost
    // row. An empty list yields no row.
    const row = rows[Math.max(0, Math.min(rows.length - 1, index))];
    if (!row) return;
    setMarked(row.id);
    virtualizer.scrollToIndex(rows.indexOf(row), { align: "auto" });
  }

  // Tells whether the key was used, so that other keys keep what the browser does with them. The
  // order of the branches matters: an arrow to the right opens a closed folder and steps on from
  // an open one, and an arrow to the left closes an open folder before it looks for the nearest
  // row above with a smaller depth.
  function run(key: string, inNewTab: boolean): boolean {
    if (!active) return false;
    const { id, isExpanded, depth } = active;
    if (key === "ArrowDown") mark(activeIndex + 1);
    else if (key === "ArrowUp") mark(activeIndex - 1);
    else if (key === "Home") mark(0);
    else if (key === "End") mark(rows.length - 1);
    else if (key === "ArrowRight" && isExpanded === false) onToggle(id);
    else if (key === "ArrowRight" && isExpanded) mark(activeIndex + 1);
    else if (key === "ArrowLeft" && isExpanded) onToggle(id);
    else if (key === "ArrowLeft") mark(rows.slice(0, activeIndex).findLastIndex((row) => row.depth < depth));
    else if (key === "Enter" || key === " ") onOpen(id, inNewTab);
    else if (key === "F2" && onRename) onRename(id);
    else if (key === "Delete" && onDelete) onDelete(id);
    else return false;
    return true;
  }

  // Rows are memoized, so a handler with a new identity on each render would draw them all again.
  const openRow = useStableCallback((id: string, inNewTab: boolean) => {
    setMarked(id);
    onOpen(id, inNewTab);
  });
  const openMenu = useStableCallback((id: string, event: MouseEvent) => {
    // Leaves before preventDefault, so the browser's own menu opens where the caller has none.
    if (!onMenu) return;
    event.preventDefault();
    setMarked(id);
    onMenu(id, { x: event.clientX, y: event.clientY });
  });

  return (
    <div
      ref={scroller}
      role="tree"
      aria-label={label}
      aria-multiselectable={checkedIds !== undefined}
      aria-activedescendant={active && `${prefix}${active.id}`}
      tabIndex={0}
      data-slot="file-tree"
      className="group/tree min-h-0 grow overflow-y-auto px-2 outline-none"
      onKeyDown={(event) => {
        // Keys pressed in a control inside a row, such as a field in its name, bubble up to here
        // and must not move the mark or delete the entry. Combinations with Alt stay with the
        // browser.
        if (isComposing(event) || event.altKey || event.target !== event.currentTarget) return;
        if (run(event.key, event.ctrlKey || event.metaKey)) event.preventDefault();
      }}
    >
      <div role="none" className="relative" style={{ height: virtualizer.getTotalSize() }}>
        {items.map(({ index, start }) => {
          const row = rows[index] as FileTreeRow;
          return (
            <Row
              key={row.id}
              {...row}
              elementId={prefix + row.id}
              start={start}
              isSelected={row.id === selectedId}
              isActive={index === activeIndex}
              isChecked={checkedIds?.has(row.id)}
              onOpen={openRow}
              onMenu={openMenu}
            />
          );
        })}
      </div>
    </div>
  );
}
