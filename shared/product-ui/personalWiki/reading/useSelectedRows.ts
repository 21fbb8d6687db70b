import { defaultRangeExtractor, type Range as RowRange } from "@tanstack/react-virtual";
import { useCallback, useEffect, useState, type RefObject } from "react";

interface SelectedRows {
  readonly first: number;
  readonly last: number;
}

/** Also of a caret, from which the next click may select. */
function selectedRows(list: Element | null): SelectedRows | undefined {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!list || !range?.intersectsNode(list)) return undefined;
  const rowOf = (node: Node): number | undefined => {
    const element = node instanceof Element ? node : node.parentElement;
    const row = element?.closest<HTMLElement>("[data-index]");
    return row && list.contains(row) ? Number(row.dataset["index"]) : undefined;
  };
  const [first, last] = [rowOf(range.startContainer), rowOf(range.endContainer)];
  if (range.collapsed && first === undefined) return undefined;
  // A selection of the whole page begins and ends beside the list.
  return { first: first ?? 0, last: last ?? Infinity };
}

/** Keeps what is selected in a virtual list of text drawn: what is out of sight would be missing when it is copied. */
export function useSelectedRows(list: RefObject<Element | null>, isVirtual: boolean) {
  const [selected, setSelected] = useState<SelectedRows>();
  useEffect(() => {
    if (!isVirtual) return;
    const onChange = () => {
      const next = selectedRows(list.current);
      setSelected((known) => (known?.first === next?.first && known?.last === next?.last ? known : next));
    };
    document.addEventListener("selectionchange", onChange);
    return () => document.removeEventListener("selectionchange", onChange);
  }, [list, isVirtual]);
  return useCallback(
    (range: RowRange): number[] => {
      const rows = new Set(defaultRangeExtractor(range));
      if (selected)
        for (let row = selected.first; row <= Math.min(selected.last, range.count - 1); row += 1)
          rows.add(row);
      return [...rows].toSorted((one, other) => one - other);
    },
    [selected],
  );
}
