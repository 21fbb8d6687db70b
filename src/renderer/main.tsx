/*
 * Mounts the app in #root, after the handling of stray clicks is set up and inside an error
 * boundary that covers all of DesktopApp.
 */
import { mainFrame } from "./app/mainFrame.ts";
import { createRoot } from "react-dom/client";
import { DesktopApp } from "./app/DesktopApp.tsx";
import { DesktopErrorBoundary } from "./app/DesktopErrorBoundary.tsx";
import { ignoreStrayClicks } from "./app/strayClicks.ts";

ignoreStrayClicks();

createRoot(document.querySelector("#root") as Element).render(
  <DesktopErrorBoundary>
    <DesktopApp frame={mainFrame} />
  </DesktopErrorBoundary>,
);
