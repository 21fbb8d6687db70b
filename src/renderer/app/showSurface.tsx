/*
 * Loads the component that belongs to a surface's name, then sets up the input helpers and mounts
 * it into #root with the desktop bridge around it.
 */
import { createRoot } from "react-dom/client";
import { surfaces } from "../surfaces.ts";
import { DesktopErrorBoundary } from "./DesktopErrorBoundary.tsx";
import { copyNumbers } from "./copiedNumbers.ts";
import { keepFocus } from "./keepFocus.ts";
import { ignoreStrayClicks } from "./strayClicks.ts";
import { SurfaceApp } from "./SurfaceApp.tsx";

export async function showSurface(name: string): Promise<void> {
  // A name that surfaces lacks skips the call and gives undefined, so the error comes before the
  // page is touched.
  const Surface = await surfaces[name]?.();
  if (!Surface) throw new Error("DESKTOP_SURFACE_UNKNOWN");
  const { dataset } = document.documentElement;
  // A page that doesn't carry the attribute doesn't get it here.
  if (dataset["frameless"] === "") dataset["frameless"] = "ready";
  ignoreStrayClicks();
  copyNumbers();
  keepFocus();
  createRoot(document.querySelector("#root") as Element).render(
    <DesktopErrorBoundary>
      <SurfaceApp bridge={globalThis.corvaneDesktop}>
        <Surface />
      </SurfaceApp>
    </DesktopErrorBoundary>,
  );
}
