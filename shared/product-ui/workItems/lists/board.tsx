/*
 * Shows work items as cards that the pointer can drag onto status zones. A card puts its item into
 * the drag data, and a zone puts its status and its accepts check into the drop data. WorkDragArea
 * brings the two together on release and sends a status patch through ChangeWorkItemContext. Cards
 * and zones therefore have to be rendered inside a WorkDragArea, and that inside a provider of the
 * context.
 */
import {
  DndContext,
  DragOverlay,
  PointerSensor,
  pointerWithin,
  useDraggable,
  useDroppable,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { memo, use, useState, type ComponentProps, type ReactNode } from "react";
import { createPortal } from "react-dom";
import { cn } from "../../components/cn.ts";
import { MOUSE_ONLY } from "../../components/lists/mouseOnly.ts";
import {
  AssigneeCell,
  AttentionChips,
  Counts,
  DueCell,
  FieldCell,
  LabelChips,
  useChangeOf,
} from "./cells.tsx";
import { ChangeWorkItemContext, type ListedWorkItem } from "./context.ts";
import { WorkItemFrame, WorkItemLink } from "./WorkListArea.tsx";

/**
 * The pointer has to travel 5 px before a drag begins, so a plain click still reaches the card's
 * link and pickers.
 */
const DRAG_START = { activationConstraint: { distance: 5 } };

/**
 * Kept apart from WorkItemCard so that the renders useDraggable causes during a drag stop here
 * while the item is the same object. The drag overlay can also show it without registering a
 * second draggable under the same id.
 */
const CardContent = memo(function CardContent({ item }: { readonly item: ListedWorkItem }) {
  return (
    <WorkItemFrame
      itemId={item.id}
      className="grid grid-cols-1 gap-1 rounded-lg border border-line bg-raised px-3 pt-1.5 pb-2 shadow-raised hover:border-edge/50"
    >
      <div className="flex items-center gap-1">
        <span className="-ml-1 flex">
          <FieldCell item={item} field="status" />
        </span>
        <span className="grow truncate text-xs text-muted tabular-nums">{item.identifier}</span>
        <AssigneeCell item={item} />
      </div>
      <WorkItemLink item={item} className="line-clamp-2 scroll-m-12 wrap-anywhere" />
      <div className="flex flex-wrap items-center gap-x-1.5 gap-y-1">
        <span className="-ml-1 flex">
          <FieldCell item={item} field="priority" />
        </span>
        <AttentionChips item={item} />
        <DueCell item={item} />
        <LabelChips item={item} />
        <Counts item={item} />
      </div>
    </WorkItemFrame>
  );
});

/** The keyboard moves a card with its status picker, so only the pointer drags. */
export function WorkItemCard({ item }: { readonly item: ListedWorkItem }) {
  // A card stays put if its item does not allow UPDATE or no change handler is provided.
  const { setNodeRef, listeners, isDragging } = useDraggable({
    id: item.id,
    data: { item },
    disabled: !useChangeOf(item),
  });
  // During a drag this original stays in its place, faded, while WorkDragArea draws the copy that
  // follows the pointer.
  return (
    <div
      ref={setNodeRef}
      className={cn("pb-1.5", isDragging && "opacity-40")}
      // Events also bubble out of the pickers' portals.
      onPointerDown={(event) =>
        event.currentTarget.contains(event.target as Node) && listeners?.["onPointerDown"]?.(event)
      }
    >
      <CardContent item={item} />
    </div>
  );
}

interface StatusDropZoneProps extends ComponentProps<"section"> {
  readonly status: string;
  /**
   * Keeps the drop ids unique where several lanes repeat a status: lane "a" gives "a:DONE", and no
   * lane gives ":DONE".
   */
  readonly lane?: string;
  /** Which cards may be dropped here; by default all. */
  readonly accepts?: (item: ListedWorkItem) => boolean;
}

export function StatusDropZone({ status, lane = "", accepts, className, ...rest }: StatusDropZoneProps) {
  const { setNodeRef, isOver, active } = useDroppable({ id: `${lane}:${status}`, data: { status, accepts } });
  const dragged = active?.data.current?.["item"] as ListedWorkItem | undefined;
  // The same conditions as in onDragEnd of WorkDragArea. Keep them in step, or a zone lights up
  // for a card it then refuses.
  const isTarget = isOver && dragged && dragged.status !== status && (accepts?.(dragged) ?? true);
  return (
    <section
      ref={setNodeRef}
      data-status={status}
      className={cn(
        "shrink-0 rounded-lg bg-canvas transition-colors",
        isTarget && "bg-accent-soft",
        className,
      )}
      {...rest}
    />
  );
}

/** Dropping a card on a zone gives it that zone's status. */
export function WorkDragArea({ children }: { readonly children: ReactNode }) {
  const change = use(ChangeWorkItemContext);
  // The item as it was when the drag began. The drop is compared with this status, and the patch
  // is sent for this object.
  const [dragged, setDragged] = useState<ListedWorkItem>();
  // With pointerWithin the zone under the pointer counts, not the one the card overlaps most. The
  // overlay goes to the body so that no scrolling or clipping ancestor cuts it off.
  return (
    <DndContext
      sensors={useSensors(useSensor(PointerSensor, DRAG_START))}
      accessibility={MOUSE_ONLY}
      collisionDetection={pointerWithin}
      onDragStart={({ active }) => setDragged(active.data.current?.["item"] as ListedWorkItem)}
      onDragCancel={() => setDragged(undefined)}
      onDragEnd={({ over }) => {
        // Undefined when the card is let go outside the zones, which then changes nothing.
        const zone = over?.data.current as Pick<StatusDropZoneProps, "status" | "accepts"> | undefined;
        if (dragged && zone && zone.status !== dragged.status && (zone.accepts?.(dragged) ?? true))
          change?.({ item: dragged, patch: { status: zone.status } });
        // Runs whether or not the drop was accepted, since the overlay shows a card for as long as
        // this is set.
        setDragged(undefined);
      }}
    >
      {children}
      {createPortal(
        <DragOverlay dropAnimation={null} className="cursor-grabbing">
          {dragged && (
            <div inert className="rounded-lg shadow-overlay">
              <CardContent item={dragged} />
            </div>
          )}
        </DragOverlay>,
        document.body,
      )}
    </DndContext>
  );
}
