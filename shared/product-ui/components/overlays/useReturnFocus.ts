import { useLayoutEffect, useState } from "react";

function findOpener(): HTMLElement | null {
  const focused = document.activeElement as HTMLElement | null;
  // A menu item is gone by the time the dialog closes; its menu's trigger is not.
  const triggerId = focused?.closest("[role=menu]")?.getAttribute("aria-labelledby");
  return triggerId ? document.getElementById(triggerId) : focused;
}

/** An `onCloseAutoFocus` handler: what has been opened from a popover or menu keeps the focus that it has taken. */
export function leaveTakenFocus(event: Event): void {
  const focused = document.activeElement;
  if (focused && focused !== document.body) event.preventDefault();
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

/** For what takes the place of a control that had the focus, or loads in an element that holds the focus meanwhile. */
export function takeLostFocus(element: HTMLElement | null): void {
  const focused = document.activeElement;
  if (!focused || focused.contains(element) || focused.closest("[hidden]"))
    element?.focus({ preventScroll: true });
}
