/*
 * Draws the window's top bar: sidebar and history buttons, the draggable tab list, a button for a
 * new tab, a list of all tabs once there are more than four, and the context menu of one tab.
 * Which tabs exist and which is active comes from the props, and each action goes back through
 * callbacks. The bar itself holds only the open menu and the order after a drop. Drag, keyboard
 * and menu all find tabs by their position in the list that is on screen.
 */
import { closestCenter, DndContext, MouseSensor, useSensor, useSensors, type Modifier } from "@dnd-kit/core";
import { horizontalListSortingStrategy, SortableContext } from "@dnd-kit/sortable";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ArrowRight from "lucide-react/icons/arrow-right";
import PanelLeft from "lucide-react/icons/panel-left";
import Plus from "lucide-react/icons/plus";
import { useEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { MOUSE_ONLY } from "../../components/lists/mouseOnly.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AllTabsMenu } from "./AllTabsMenu.tsx";
import { TabMenu, type TabActions, type TabMenuTarget } from "./TabMenu.tsx";
import { WorkspaceTab, type ProductTab } from "./WorkspaceTab.tsx";

/**
 * The tab actions are part of the props, so the whole props object can be handed to the menu as
 * its actions.
 */
interface ProductWorkspaceTabBarProps extends TabActions {
  readonly tabs: readonly ProductTab[];
  readonly activeTabId: string | null;
  readonly hidden: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly sidebarCollapsed: boolean;
  readonly onActivate: (tabId: string) => void;
  readonly onAdd: () => void;
  readonly onBack: () => void;
  readonly onForward: () => void;
  readonly onToggleSidebar: () => void;
  /** At the right end. */
  readonly actions?: ReactNode;
}

/** More may not fit into a small window. */
const MAX_TABS_WITHOUT_LIST = 4;
/**
 * A drag begins only after the mouse has moved 6 pixels; below that, pressing a tab remains a
 * click and activates it.
 */
const DRAG_OPTIONS = { activationConstraint: { distance: 6 } };
const horizontalOnly: Modifier[] = [({ transform }) => ({ ...transform, y: 0 })];

export function ProductWorkspaceTabBar(props: ProductWorkspaceTabBarProps) {
  const { activeTabId, hidden, onActivate, onClose, onReorder } = props;
  const t = useTranslate();
  const sensors = useSensors(useSensor(MouseSensor, DRAG_OPTIONS));
  const list = useRef<HTMLDivElement>(null);
  const [menu, setMenu] = useState<TabMenuTarget>();
  // A dropped tab stays in its new place while the move is being saved.
  const [dropped, setDropped] = useState<readonly ProductTab[]>();
  // Everything below uses this list, so that positions in drag, focus and menu agree with what is
  // on screen.
  const tabs = dropped ?? props.tabs;

  // Relies on the data-tab-id attribute that each tab sets on its element.
  const elementOf = (tabId: string | null | undefined) =>
    list.current?.querySelector<HTMLElement>(`[data-tab-id="${tabId}"]`);

  // A ResizeObserver also reports once when it starts observing. As the effect runs again for
  // another active tab, that first report is what scrolls a newly activated tab into view.
  useEffect(() => {
    const bar = list.current;
    if (hidden || !bar) return undefined;
    // With the frame's own layout, after the page that is shown has settled, and when the window gets narrower.
    const observer = new ResizeObserver(() =>
      bar
        .querySelector(`[data-tab-id="${activeTabId}"]`)
        ?.scrollIntoView({ inline: "nearest", block: "nearest" }),
    );
    observer.observe(bar);
    return () => observer.disconnect();
  }, [activeTabId, hidden]);

  // Both ids come from the drag library. Without a tab under the pointer overId is undefined, no
  // index is found, and nothing moves.
  async function drop(tabId: unknown, overId: unknown) {
    const from = tabs.findIndex(({ id }) => id === tabId);
    const over = tabs.findIndex(({ id }) => id === overId);
    const tab = tabs[from];
    if (!tab || over < 0) return;
    const pinnedCount = tabs.filter(({ pinned }) => pinned).length;
    // Pinned tabs stay together at the front, so the target is limited to the tab's own group.
    // With 2 pinned tabs of 5, a pinned tab dropped on index 3 lands on 1, and an unpinned one
    // dropped on index 0 lands on 2.
    const to = tab.pinned ? Math.min(over, pinnedCount - 1) : Math.max(over, pinnedCount);
    if (to === from) return;
    // The tab is taken out first, so the target counts in the shortened list: a moved to 2 in a,
    // b, c gives b, c, a.
    setDropped(tabs.toSpliced(from, 1).toSpliced(to, 0, tab));
    await onReorder(tab.id, to);
    setDropped(undefined);
  }

  function moveFocus(event: KeyboardEvent, index: number) {
    // Left of the first tab is -1, which at() reads as the last one. To the right the remainder is
    // needed, since at() finds nothing past the end: with 3 tabs, index 2 leads to 0.
    const targets: Record<string, number> = {
      ArrowLeft: index - 1,
      ArrowRight: (index + 1) % tabs.length,
      Home: 0,
      End: -1,
    };
    const target = targets[event.key];
    // Compared with undefined because 0 is a valid target. Combinations with Alt, Ctrl or Meta
    // keep their usual effect.
    if (target === undefined || event.altKey || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    // Moves only the focus; the tab is activated by Enter or the space bar.
    elementOf(tabs.at(target)?.id)?.focus();
  }

  return (
    <div
      hidden={hidden}
      data-cvn-drag-region="true"
      className="window-bar absolute top-0 right-0 left-(--tab-bar-left) flex h-11 items-center pr-2 select-none [&_:is(button,[role=tablist])]:[app-region:no-drag]"
    >
      <IconButton
        icon={PanelLeft}
        size="compact"
        label={t(props.sidebarCollapsed ? "desktop.shell.expandSidebar" : "desktop.shell.collapseSidebar")}
        onClick={props.onToggleSidebar}
      />
      <IconButton
        icon={ArrowLeft}
        size="compact"
        label={t("desktop.shell.back")}
        disabled={!props.canGoBack}
        onClick={props.onBack}
      />
      <IconButton
        icon={ArrowRight}
        size="compact"
        label={t("desktop.shell.forward")}
        disabled={!props.canGoForward}
        onClick={props.onForward}
      />
      <DndContext
        sensors={sensors}
        modifiers={horizontalOnly}
        collisionDetection={closestCenter}
        accessibility={MOUSE_ONLY}
        onDragEnd={({ active, over }) => void drop(active.id, over?.id)}
      >
        <SortableContext items={tabs.map(({ id }) => id)} strategy={horizontalListSortingStrategy}>
          <div
            ref={list}
            role="tablist"
            aria-label={t("desktop.shell.tabs")}
            className="mx-1 flex h-full min-w-0 items-center gap-1 overflow-x-auto px-px [scrollbar-width:none]"
            onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
          >
            {tabs.map((tab, index) => (
              <WorkspaceTab
                key={tab.id}
                tab={tab}
                active={tab.id === activeTabId}
                onActivate={() => onActivate(tab.id)}
                onClose={tab.pinned || tabs.length === 1 ? undefined : () => onClose(tab.id)}
                onMenu={(x, y) => setMenu({ tabId: tab.id, x, y })}
                onKeyDown={(event) => moveFocus(event, index)}
              />
            ))}
          </div>
        </SortableContext>
      </DndContext>
      <IconButton icon={Plus} size="compact" label={t("desktop.shell.newTab")} onClick={props.onAdd} />
      <div className="min-w-6 grow" />
      {tabs.length > MAX_TABS_WITHOUT_LIST && (
        <AllTabsMenu tabs={tabs} activeTabId={activeTabId} onActivate={onActivate} />
      )}
      {props.actions}
      {menu && (
        <TabMenu
          target={menu}
          tabs={tabs}
          actions={props}
          onDismiss={() => setMenu(undefined)}
          onReturnFocus={() => elementOf(menu.tabId)?.focus()}
        />
      )}
    </div>
  );
}
