import type { WindowSight } from "../window/sight.ts";
import type { ShellScriptRoad } from "./hostRoad.ts";
import { linkToWindow, opensWindow } from "./links.ts";

const FRAME_FOCUS_MS = 1000;

/** Tells the shell what only the page can see, and keeps the page where it is. */
export function watchWindow(road: ShellScriptRoad): void {
  const tell = (sight: WindowSight) => road.tell("window", sight);
  watchBridge(tell);
  watchPlace(tell);
  watchFocus(tell);
  refuseWindows(tell);
  stay(tell);
}

/** The application's script follows in the same element as this one. */
function watchBridge(tell: (sight: WindowSight) => void): void {
  const { currentScript } = document;
  addEventListener("error", ({ message }) => {
    if (document.currentScript === currentScript) tell({ bridgeFailure: message });
  });
}

/** The browser says nothing of a window that is moved; the pointer comes back to the page after it. */
function watchPlace(tell: (sight: WindowSight) => void): void {
  let place = "";
  document.addEventListener("mouseenter", () => {
    const now = `${screenX} ${screenY}`;
    if (now !== place) tell({});
    place = now;
  });
  document.addEventListener("visibilitychange", () => tell({}));
}

function watchFocus(tell: (sight: WindowSight) => void): void {
  let focused = document.hasFocus();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const look = () => {
    clearTimeout(timer);
    if (focused !== document.hasFocus()) tell({ focused: (focused = !focused) });
    // An embedded frame that has the focus keeps to itself when the window loses it.
    if (focused && document.activeElement instanceof HTMLIFrameElement)
      timer = setTimeout(look, FRAME_FOCUS_MS);
  };
  // Where the focus has gone is known only after the event, and it may come and go at once.
  for (const type of ["focus", "blur"]) addEventListener(type, () => setTimeout(look));
  tell({ focused });
}

function refuseWindows(tell: (sight: WindowSight) => void): void {
  const open = window.open.bind(window);
  window.open = (url = "", target = "", ...others) => {
    if (!opensWindow(target)) return open(url, target, ...others);
    tell({ newWindow: new URL(url, document.baseURI).href });
    return null;
  };
  const click = (event: MouseEvent) => {
    const link = linkToWindow(event);
    if (!link) return;
    event.preventDefault();
    tell({ newWindow: link.href });
  };
  addEventListener("click", click);
  addEventListener("auxclick", click);
}

function stay(tell: (sight: WindowSight) => void): void {
  let reloads = false;
  navigation.addEventListener("navigate", (event) => {
    const { destination, downloadRequest } = event;
    if (destination.sameDocument || downloadRequest !== null) return;
    const { origin, pathname } = new URL(destination.url);
    reloads = origin === location.origin && pathname === location.pathname;
    if (reloads) return;
    event.preventDefault();
    tell({ leave: destination.url, embedded: !event.sourceElement });
  });
  // Gives the shell the say in whether the window closes.
  addEventListener("beforeunload", (event) => {
    if (!reloads) event.preventDefault();
    reloads = false;
  });
}
