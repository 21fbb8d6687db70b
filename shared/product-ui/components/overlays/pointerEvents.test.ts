/*
 * Checks what restoring does to the `pointer-events` of open dialogs, depending on the pointer
 * event that came before it.
 */
import { expect, test } from "vitest";
import { installPointerTracking, releaseDialogPointerEvents } from "./pointerEvents.ts";

test.each([
  ["pointerup", ["none", "auto"]],
  ["pointerdown", ["none", "none"]],
])("after %s, restoring leaves two disabled dialogs at %j", (event, expected) => {
  installPointerTracking();
  document.body.innerHTML =
    '<div data-slot="dialog-content" data-state="open" style="pointer-events: none"></div>'.repeat(2);
  const values = () => [...document.querySelectorAll("div")].map(({ style }) => style.pointerEvents);
  // Both dialogs become "auto" here. After `pointerup` restoring returns just the first to "none",
  // after `pointerdown` both.
  const restore = releaseDialogPointerEvents();
  expect(values()).toEqual(["auto", "auto"]);
  document.body.dispatchEvent(new PointerEvent(event, { pointerId: 1 }));
  restore();
  expect(values()).toEqual(expected);
});
