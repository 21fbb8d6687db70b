import type { WindowReport } from "../window/windowReport.ts";
import { composedOpener, linkToWindow, opensWindow } from "./links.ts";

const FRAME_FOCUS_MS = 1000;

/** Reports to the shell what only the page can observe, and keeps the page from navigating away. */
export function watchWindow(notify: (report: WindowReport) => void): void {
  watchBridge(notify);
  watchPosition(notify);
  watchFocus(notify);
  watchDrag(notify);
  refuseWindows(notify);
  preventNavigation(notify);
}

/** The application's script follows in the same element as this one. */
function watchBridge(notify: (report: WindowReport) => void): void {
  const { currentScript } = document;
  addEventListener("error", ({ message }) => {
    if (document.currentScript === currentScript) notify({ bridgeFailure: message });
  });
}

/** The browser emits no event when a window moves, but the pointer re-enters the page afterwards. */
function watchPosition(notify: (report: WindowReport) => void): void {
  let position = "";
  document.addEventListener("mouseenter", () => {
    const now = `${screenX} ${screenY}`;
    if (now !== position) notify({});
    position = now;
  });
  document.addEventListener("visibilitychange", () => notify({}));
}

function watchFocus(notify: (report: WindowReport) => void): void {
  let focused = document.hasFocus();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const check = () => {
    clearTimeout(timer);
    if (focused !== document.hasFocus()) notify({ focused: (focused = !focused) });
    // A focused iframe hides the window's blur event, so poll.
    if (focused && document.activeElement instanceof HTMLIFrameElement)
      timer = setTimeout(check, FRAME_FOCUS_MS);
  };
  // Where the focus has gone is known only after the event, and it may come and go at once.
  for (const type of ["focus", "blur"]) addEventListener(type, () => setTimeout(check));
  notify({ focused });
}

/** A window without a frame is moved by the parts of its page that are marked for it. */
function watchDrag(notify: (report: WindowReport) => void): void {
  if (!new URLSearchParams(location.search).has("frameless")) return;
  addEventListener("pointerdown", ({ target, button, pointerId, clientX, clientY }) => {
    const region = target instanceof Element && target.closest('[data-cvn-drag-region="true"]');
    if (!region || button !== 0) return;
    const drag = new AbortController();
    const move = ({ screenX: x, screenY: y }: PointerEvent) =>
      notify({ draggedTo: { x: x - clientX, y: y - clientY } });
    region.setPointerCapture(pointerId);
    region.addEventListener("pointermove", (event) => move(event as PointerEvent), drag);
    region.addEventListener("lostpointercapture", () => drag.abort(), drag);
  });
}

function refuseWindows(notify: (report: WindowReport) => void): void {
  const open = window.open.bind(window);
  window.open = (url = "", target = "", ...others) => {
    if (!opensWindow(target)) return open(url, target, ...others);
    notify({ newWindow: new URL(url, document.baseURI).href });
    return null;
  };
  const click = (event: MouseEvent) => {
    const link = linkToWindow(event);
    if (!link) return;
    event.preventDefault();
    notify({ newWindow: link.href, opener: composedOpener(link) });
  };
  addEventListener("click", click);
  addEventListener("auxclick", click);
}

function preventNavigation(notify: (report: WindowReport) => void): void {
  let reloads = false;
  navigation.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event;
    if (destination.sameDocument || downloadRequest !== null) return;
    const { origin, pathname } = new URL(destination.url);
    reloads = origin === location.origin && pathname === location.pathname;
    if (reloads) return;
    event.preventDefault();
    notify({ leave: destination.url, embedded: !event.sourceElement });
  });
  // Lets the shell decide whether the window closes.
  addEventListener("beforeunload", (event) => {
    if (!reloads) event.preventDefault();
    reloads = false;
  });
}
