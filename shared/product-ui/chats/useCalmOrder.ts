import { useRef, useState } from "react";

/**
 * Nothing changes its place below the pointer: new entries come on top, or below all others where `newPlace` is
 * infinite; the rest waits until the pointer has left.
 */
export function useCalmOrder<Item extends { readonly id: string }>(items: readonly Item[], newPlace = -1) {
  const [isHeld, setHeld] = useState(false);
  const order = useRef<readonly string[]>([]);
  if (!isHeld) {
    // oxlint-disable-next-line react/refs -- what was drawn last is what the pointer stands on
    order.current = items.map(({ id }) => id);
  }
  // oxlint-disable-next-line react/refs
  const places = new Map(order.current.map((id, index) => [id, index]));
  const placeOf = ({ id }: Item) => places.get(id) ?? newPlace;
  return {
    items: isHeld ? items.toSorted((one, other) => placeOf(one) - placeOf(other)) : items,
    hold: { onPointerEnter: () => setHeld(true), onPointerLeave: () => setHeld(false) },
  };
}
