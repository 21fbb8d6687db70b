/*
 * Lists the given tabs in a dropdown menu whose trigger shows how many there are. The entries form
 * a radio group: `activeTabId` marks the current one, and choosing another passes its id to
 * `onActivate`. The mark moves only when the owner passes the new `activeTabId`.
 */
import ChevronDown from "lucide-react/icons/chevron-down";
import { decorativeIcon } from "../../components/icon.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../../components/overlays/DropdownMenu.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { routeIcon } from "../routeIcons.ts";
import type { ProductTab } from "./WorkspaceTab.tsx";

interface AllTabsMenuProps {
  /**
   * Shown in this order. Each `id` must be unique, as it is both the React key and the value that
   * a choice reports.
   */
  readonly tabs: readonly ProductTab[];
  readonly activeTabId: string | null;
  readonly onActivate: (tabId: string) => void;
}

/** Reaches the tabs that have scrolled out of the bar. */
export function AllTabsMenu({ tabs, activeTabId, onActivate }: AllTabsMenuProps) {
  // Names the trigger for screen readers and in its tooltip, since only the number is visible. The
  // number is hidden from them there and given as the description instead.
  const label = useTranslate()("desktop.shell.allTabs");
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        size="compact"
        variant="text"
        aria-description={String(tabs.length)}
        title={label}
        className="gap-0.5 px-1.5 text-muted tabular-nums"
      >
        <span className="sr-only">{label}</span>
        <span aria-hidden="true">{tabs.length}</span>
        {decorativeIcon(ChevronDown, "size-3.5")}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-96">
        <DropdownMenuRadioGroup value={activeTabId ?? ""} onValueChange={onActivate}>
          {tabs.map(({ id, route, title }) => (
            <DropdownMenuRadioItem key={id} value={id}>
              {decorativeIcon(routeIcon(route), "text-muted")}
              <span className="truncate">{title}</span>
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
