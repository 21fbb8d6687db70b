import { useLayoutEffect, useState } from "react";

function findOpener(): HTMLElement | null {
  const focused = document.activeElement as HTMLElement | null;
  // A menu item is gone by the time the dialog closes; its menu's trigger is not.
  const triggerId = focused?.closest("[role=menu]")?.getAttribute("aria-labelledby");
  return triggerId ? document.getElementById(triggerId) : focused;
}

/**
 * An `onCloseAutoFocus` handler that returns the focus to where it was when the calling component mounted.
 * The primitives do that only for their own trigger, and most dialogs are opened by state.
 */
export function useReturnFocus(): (event: Event) => void {
  const [opener] = useState(findOpener);
  return (event) => {
    event.preventDefault();
    opener?.focus();
  };
}

/** The same for a panel beside the page: what it had of the focus goes back when it closes. */
export function usePanelReturnFocus(panel: string): void {
  const [opener] = useState(findOpener);
  useLayoutEffect(
    () => () => {
      if (document.activeElement?.closest(panel)) opener?.focus();
    },
    [panel, opener],
  );
}

/** For what takes the place of a control that had the focus. */
export function takeLostFocus(element: HTMLElement | null): void {
  const focused = document.activeElement;
  if (!focused || focused === document.body || focused.closest("[hidden]"))
    element?.focus({ preventScroll: true });
}

const ROW = "li, tr, [role=listitem], [role=row]";
const FOCUSABLE = "a[href], button:not(:disabled), input:not(:disabled), [tabindex='0']";
const MAX_REMOVAL_MS = 30_000;

function focusIn(place: Element | null): boolean {
  if (!place?.isConnected) return false;
  const target = place.matches(FOCUSABLE) ? place : place.querySelector(FOCUSABLE);
  takeLostFocus(target as HTMLElement | null);
  return target !== null;
}

/**
 * For the question whether to remove a row of a list. The function that it returns is called once that is
 * agreed to: when the row leaves and takes the focus along, the next row gets it, or else the one before.
 */
export function noteFocusedRow(): () => void {
  const places: { readonly row: Element; readonly neighbours: readonly (Element | null)[] }[] = [];
  for (let row = findOpener()?.closest(ROW); row; row = row.parentElement?.closest(ROW))
    places.push({ row, neighbours: [row.nextElementSibling, row.previousElementSibling] });
  return () => {
    const innermost = places[0]?.row;
    if (!innermost) return;
    const observer = new MutationObserver(() => {
      if (innermost.isConnected) return;
      stop();
      places.some(({ neighbours }) => neighbours.some(focusIn));
    });
    const timer = setTimeout(() => stop(), MAX_REMOVAL_MS);
    const stop = () => {
      clearTimeout(timer);
      observer.disconnect();
    };
    observer.observe(document.body, { childList: true, subtree: true });
  };
}
