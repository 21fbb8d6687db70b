const silent = () => undefined;

/**
 * For a `DndContext`. By keyboard, menus and shortcuts move what the mouse can drag, so the library's English
 * instructions would be wrong, and its announcements name ids.
 */
export const MOUSE_ONLY = {
  screenReaderInstructions: { draggable: "" },
  announcements: { onDragStart: silent, onDragOver: silent, onDragEnd: silent, onDragCancel: silent },
};
