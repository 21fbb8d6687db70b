/*
 * Catches context menu events before the page does, waits until the page has handled them, and
 * then sends the host a description of what was clicked and where. The description covers the
 * link, the selected text and the editing commands that apply, with text fields examined
 * separately from other content.
 */
import type { ContextMenuRequest } from "../../interface.ts";
import { composedOpener, linkIn } from "../links.ts";
import { afterPage, notifyHost } from "./events.ts";
import { openerUrl } from "./links.ts";

/** Requests a menu from the application where the page has none; the browser's menu never shows. */
export function watchContextMenu(): void {
  // Capturing on the window comes before the page's listeners further down, which leaves afterPage
  // time to add its own for the end of the same event.
  addEventListener(
    "contextmenu",
    (event) => {
      // Events dispatched by a script are ignored.
      if (!event.isTrusted) return;
      afterPage(event, () => {
        event.preventDefault();
        const embedded = window !== top;
        const { clientX, clientY, screenX: left, screenY: top_ } = event;
        // In a frame, clientX and clientY count from the frame's own corner, so the place is
        // worked out from screen coordinates instead.
        const place = embedded
          ? { x: left - window.screenX, y: top_ - window.screenY }
          : { x: clientX, y: clientY };
        notifyHost({ contextMenu: { ...describe(event), ...place }, embedded });
      });
    },
    { capture: true },
  );
}

type Target = Omit<ContextMenuRequest, "x" | "y">;

function describe(event: Event): Target {
  const [target] = event.composedPath();
  const followed = linkIn(event);
  const link = {
    linkUrl: followed?.href ?? "",
    linkOpener: window === top ? composedOpener(followed) : openerUrl(),
  };
  if (target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) {
    return { ...describeField(target), ...link };
  }
  const editable = target instanceof HTMLElement && target.isContentEditable;
  const selectedText = String(getSelection());
  const selected = selectedText !== "";
  return {
    editable,
    canCut: editable && selected,
    canCopy: selected,
    canPaste: editable,
    canSelectAll: editable,
    selectedText,
    ...link,
  };
}

/** Fields without text, such as a checkbox, have no selection. */
function describeField(
  field: HTMLTextAreaElement | HTMLInputElement,
): Omit<Target, "linkUrl" | "linkOpener"> {
  const { value, selectionStart, selectionEnd, type, disabled, readOnly } = field;
  // Email and number fields hold text but report a null selection, so they are named here. Their
  // selected text comes out empty, which rules out cutting and copying.
  const texts = selectionStart !== null || type === "email" || type === "number";
  const selectedText = value.slice(selectionStart ?? 0, selectionEnd ?? 0);
  const editable = texts && !disabled && !readOnly;
  const canCopy = selectedText !== "" && type !== "password";
  return {
    editable,
    canCut: editable && canCopy,
    canCopy,
    canPaste: editable,
    canSelectAll: texts && value !== "",
    selectedText: canCopy ? selectedText : "",
  };
}
