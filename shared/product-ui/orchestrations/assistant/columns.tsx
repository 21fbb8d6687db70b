/*
 * Remembers which columns are collapsed, by id and across page loads, and offers the button that
 * toggles one. The hook owns the state and writes it to localStorage; the button keeps none and
 * merely reports the opposite of what it was given, so the component that uses both has to connect
 * them.
 */
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import PanelLeftClose from "lucide-react/icons/panel-left-close";
import PanelLeftOpen from "lucide-react/icons/panel-left-open";
import PanelRightClose from "lucide-react/icons/panel-right-close";
import PanelRightOpen from "lucide-react/icons/panel-right-open";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

/** By a column's id, whether it is collapsed. */
type ColumnState = Readonly<Record<string, boolean>>;

function readColumns(storageKey: string): ColumnState {
  const stored = parseJson(localStorage.getItem(storageKey) ?? "");
  // Only a stored true counts as collapsed: {"a":true,"b":1} gives a collapsed and b not. Anything
  // that is not a record gives no entries.
  return isRecord(stored)
    ? Object.fromEntries(Object.entries(stored).map(([id, value]) => [id, value === true]))
    : {};
}

export function usePersistedColumns(storageKey: string) {
  // The initializer runs on mount, not when storageKey changes later.
  const [columns, setColumns] = useState(() => readColumns(storageKey));
  const collapse = (id: string, isCollapsed: boolean) => {
    const next = { ...columns, [id]: isCollapsed };
    setColumns(next);
    try {
      localStorage.setItem(storageKey, JSON.stringify(next));
    } catch {
      // It only lasts as long as the page then.
    }
  };
  return [columns, collapse] as const;
}

/**
 * The icon stands for what a click will do, not for the present state.
 */
const icons = {
  left: { collapse: PanelLeftClose, expand: PanelLeftOpen },
  right: { collapse: PanelRightClose, expand: PanelRightOpen },
};

interface ColumnButtonProps {
  readonly side: keyof typeof icons;
  /** Of the column's element. */
  readonly columnId: string;
  readonly name: string;
  readonly isCollapsed: boolean;
  readonly onChange: (isCollapsed: boolean) => void;
}

export function CollapseColumnButton({ side, columnId, name, isCollapsed, onChange }: ColumnButtonProps) {
  const t = useTranslate();
  return (
    <IconButton
      size="compact"
      icon={icons[side][isCollapsed ? "expand" : "collapse"]}
      label={t(`orchestration.assistantResult.${isCollapsed ? "expandColumn" : "collapseColumn"}`, { name })}
      aria-expanded={!isCollapsed}
      aria-controls={columnId}
      onClick={() => onChange(!isCollapsed)}
    />
  );
}
