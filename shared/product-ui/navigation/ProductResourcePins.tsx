/*
 * Lists the pins in a sidebar section and lets the user open, reorder and remove them. Dragging
 * and the menu's up and down items both go through move, which shows the new order at once and
 * then saves it. Other changes go through the same mutation from useResourcePins, whose shared
 * query feeds the list. The order of that list is what the ids, the menu's limits and the saved
 * ranks are based on.
 */
import { resourceRoute, type ResourcePin } from "@corvane/client-sdk/navigation/resources.ts";
import { closestCenter, DndContext, MouseSensor, useSensor, useSensors } from "@dnd-kit/core";
import { arrayMove, SortableContext, useSortable, verticalListSortingStrategy } from "@dnd-kit/sortable";
import { CSS } from "@dnd-kit/utilities";
import ArrowDown from "lucide-react/icons/arrow-down";
import ArrowUp from "lucide-react/icons/arrow-up";
import PinOff from "lucide-react/icons/pin-off";
import RotateCw from "lucide-react/icons/rotate-cw";
import SquareArrowOutUpRight from "lucide-react/icons/square-arrow-out-up-right";
import type { ReactNode } from "react";
import { cn } from "../components/cn.ts";
import { MOUSE_ONLY } from "../components/lists/mouseOnly.ts";
import { ActionMenu } from "../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../components/overlays/DropdownMenu.tsx";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SidebarItem, SidebarSection } from "../shell/Sidebar.tsx";
import { RESOURCE_ICONS } from "./resourceIcons.ts";
import { useResourcePins } from "./useResourcePins.ts";

/**
 * The mouse has to travel 5 pixels before a drag begins, so a plain click still reaches the row
 * and opens the pin.
 */
const DRAG_OPTIONS = { activationConstraint: { distance: 5 } };

interface PinRowProps {
  readonly pin: ResourcePin;
  readonly active: boolean;
  /**
   * True for a click with Ctrl or Cmd held.
   */
  readonly onOpen: (inNewTab: boolean) => void;
  /** The menu's items. */
  readonly children: ReactNode;
}

function PinRow({ pin, active, onOpen, children }: PinRowProps) {
  // The id must be one of those given to SortableContext, which is why both use pin.id.
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: pin.id });
  // Setting x to 0 keeps a dragged row in its column. The menu button lies beside the row's item
  // and not inside it, so pressing it neither opens the pin nor starts a drag.
  return (
    <div
      ref={setNodeRef}
      style={{ transform: CSS.Translate.toString(transform && { ...transform, x: 0 }), transition }}
      className={cn("group/pin relative", isDragging && "z-10")}
    >
      <SidebarItem
        {...listeners}
        icon={RESOURCE_ICONS[pin.targetType]}
        label={pin.title}
        title={[pin.identifier, pin.title].filter(Boolean).join(" ")}
        active={active}
        className="group-focus-within/pin:pr-8 group-hover/pin:bg-fill group-hover/pin:pr-8 group-has-aria-expanded/pin:pr-8"
        onClick={({ ctrlKey, metaKey }) => onOpen(ctrlKey || metaKey)}
      />
      <div className="absolute top-0.5 right-0.5 opacity-0 group-focus-within/pin:opacity-100 group-hover/pin:opacity-100 has-aria-expanded:opacity-100">
        <ActionMenu name={pin.title}>{children}</ActionMenu>
      </div>
    </div>
  );
}

interface ProductResourcePinsProps {
  readonly currentPath: string;
  readonly invalidateOn: readonly InvalidationSource[];
  readonly onOpen: (pin: ResourcePin) => void;
  readonly onOpenInNewTab: (route: string, title: string) => void;
}

/** The sidebar's pinned work items and projects, in the order that the user drags them into. */
export function ProductResourcePins({
  currentPath,
  invalidateOn,
  onOpen,
  onOpenInNewTab,
}: ProductResourcePinsProps) {
  const t = useTranslate();
  const sensors = useSensors(useSensor(MouseSensor, DRAG_OPTIONS));
  const { pins, change } = useResourcePins(invalidateOn);
  const list = pins.data ?? [];
  // In the same order as list, so an index found here is valid there.
  const ids = list.map(({ id }) => id);

  // Moves one pin and saves the whole order. With [a, b, c], move(0, 2) gives [b, c, a], sent as
  // ranks 0, 1 and 2.
  function move(from: number, to: number): void {
    // A drop outside the rows has no target, so indexOf gives -1 and nothing changes.
    if (from === to || from < 0 || to < 0) return;
    const moved = arrayMove([...list], from, to);
    // Shown before the request is sent, so the row does not jump back while it is being saved.
    pins.setData(moved);
    change.mutate(({ reorder }) =>
      reorder(moved.map(({ id }, rank) => ({ pinId: id, rank }))).catch((failure: unknown) => {
        // Puts back the order from before the move, which this call still holds in list.
        pins.setData(list);
        // Thrown again so that the mutation also sees the failure; swallowed here, it would pass
        // for a success and bring up no message.
        throw failure;
      }),
    );
  }

  function row(pin: ResourcePin, index: number) {
    const route = resourceRoute(pin.targetType, pin.targetId);
    // Shared by the menu item and by a click with Ctrl or Cmd.
    const openTab = () => onOpenInNewTab(route, pin.title);
    return (
      <PinRow
        key={pin.id}
        pin={pin}
        active={route === currentPath}
        onOpen={(inNewTab) => (inNewTab ? openTab() : onOpen(pin))}
      >
        <DropdownMenuItem icon={SquareArrowOutUpRight} onSelect={openTab}>
          {t("pins.openInTab")}
        </DropdownMenuItem>
        <DropdownMenuItem icon={ArrowUp} disabled={index === 0} onSelect={() => move(index, index - 1)}>
          {t("pins.moveUp")}
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={ArrowDown}
          disabled={index === list.length - 1}
          onSelect={() => move(index, index + 1)}
        >
          {t("pins.moveDown")}
        </DropdownMenuItem>
        <DropdownMenuItem
          icon={PinOff}
          onSelect={() => change.mutate(({ unpin }) => unpin(pin.targetType, pin.targetId))}
        >
          {t("pins.unpin")}
        </DropdownMenuItem>
      </PinRow>
    );
  }

  // An error takes over the section only if there is nothing to show. Pins loaded earlier stay
  // visible when a later load fails.
  if (!pins.data && pins.error !== undefined) {
    return (
      <SidebarSection title={t("pins.title")}>
        <SidebarItem icon={RotateCw} label={t("pins.loadFailed")} onClick={pins.refetch} />
      </SidebarSection>
    );
  }
  // Covers loading as well as having no pins, so the section appears once there is something in
  // it.
  if (list.length === 0) return undefined;
  return (
    <SidebarSection title={t("pins.title")}>
      <DndContext
        sensors={sensors}
        accessibility={MOUSE_ONLY}
        collisionDetection={closestCenter}
        onDragEnd={({ active, over }) => move(ids.indexOf(String(active.id)), ids.indexOf(String(over?.id)))}
      >
        <SortableContext items={ids} strategy={verticalListSortingStrategy}>
          {list.map(row)}
        </SortableContext>
      </DndContext>
    </SidebarSection>
  );
}
