/*
 * Puts the page-wide input helpers in place and then mounts the app for the given frame, inside an
 * error boundary. The helpers come first so that they are set up before React draws anything that
 * could be clicked or focused.
 */
import { installPointerTracking } from "@corvane/product-ui/components/overlays/pointerEvents.ts";
import { createRoot } from "react-dom/client";
import { DesktopApp } from "./DesktopApp.tsx";
import { DesktopErrorBoundary } from "./DesktopErrorBoundary.tsx";
import type { DesktopFrame } from "./desktopFrame.ts";
import { copyNumbers } from "./copiedNumbers.ts";
import { keepFocus } from "./keepFocus.ts";
import { restCaretWhenIdle } from "./restingCaret.ts";
import { showCutTexts } from "./cutTexts.ts";
import { ignoreStrayClicks } from "./strayClicks.ts";

export function showFrame(frame: DesktopFrame): void {
  ignoreStrayClicks();
  showCutTexts();
  copyNumbers();
  restCaretWhenIdle();
  installPointerTracking();
  keepFocus();
  // The page must already hold #root: the cast only satisfies the type checker, and createRoot
  // throws on null.
  createRoot(document.querySelector("#root") as Element).render(
    <DesktopErrorBoundary>
      <DesktopApp frame={frame} />
    </DesktopErrorBoundary>,
  );
}
