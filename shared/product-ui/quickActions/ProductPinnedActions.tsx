/*
 * Renders the sidebar entries for search and, where creating is allowed, for a new task; it shows
 * and announces their shortcuts but leaves handling those keys to others.
 */
import Search from "lucide-react/icons/search";
import SquarePen from "lucide-react/icons/square-pen";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SidebarItem } from "../shell/Sidebar.tsx";

interface ProductPinnedActionsProps {
  readonly canCreate: boolean;
  readonly isMac: boolean;
  readonly onCreate: () => void;
  readonly onSearch: () => void;
}

/**
 * Hidden from screen readers, because aria-keyshortcuts on the item already tells them the keys.
 */
const hint = (keys: string) => (
  <kbd aria-hidden="true" className="font-sans text-xs text-muted">
    {keys}
  </kbd>
);

/**
 * `isMac` changes only the search shortcut; C is the same on every platform.
 */
export function ProductPinnedActions({ canCreate, isMac, onCreate, onSearch }: ProductPinnedActionsProps) {
  const t = useTranslate();
  return (
    <>
      <SidebarItem
        data-guide="search"
        icon={Search}
        label={t("quickActions.searchTitle")}
        aria-keyshortcuts={isMac ? "Meta+K" : "Control+K"}
        trailing={hint(isMac ? "⌘K" : "Ctrl K")}
        onClick={onSearch}
      />
      {canCreate && (
        <SidebarItem
          data-guide="create"
          icon={SquarePen}
          label={t("quickActions.newTask")}
          aria-keyshortcuts="C"
          trailing={hint("C")}
          onClick={onCreate}
        />
      )}
    </>
  );
}
