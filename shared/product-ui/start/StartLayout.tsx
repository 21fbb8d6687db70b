import type { ReactNode } from "react";
import { DesktopBrandMark } from "../brand/DesktopBrandMark.tsx";

interface StartLayoutProps {
  /** The first text of a page makes the browser look for its fonts, which holds up the page's scripts. */
  readonly isDrawnBeforeScripts?: boolean;
  /** Below the name. */
  readonly children?: ReactNode;
  /** What the user has to do first; beside the name, or below where the window is narrow. */
  readonly panel?: ReactNode;
}

/** The whole window before there is a workspace in it. The mark and the name never move, whatever follows. */
export function StartLayout({ isDrawnBeforeScripts, children, panel }: StartLayoutProps) {
  const rows =
    panel === undefined
      ? "grid-rows-[minmax(2rem,30%)_auto]"
      : "grid-rows-[2rem_auto_auto] beside:grid-cols-[minmax(0,1fr)_auto] beside:grid-rows-[30%_auto] beside:gap-x-10";
  return (
    // Clipped and not hidden: whatever goes to a place in the page would scroll what is hidden into sight.
    <div className="relative isolate h-full overflow-clip">
      <div aria-hidden="true" className="absolute inset-y-0 right-0 -z-10 w-[54%] opacity-[0.045]">
        <DesktopBrandMark className="absolute top-1/2 left-0 block aspect-square h-[150%] -translate-y-1/2" />
      </div>
      <main className={`grid h-full overflow-y-auto px-[max(2rem,9%)] ${rows}`}>
        <div className="col-start-1 row-start-2 w-full max-w-104 pb-8 text-pretty">
          <DesktopBrandMark className="brand-logo block size-12" />
          <h1 className="mt-5 min-h-10 text-2xl font-semibold tracking-tight">
            {!isDrawnBeforeScripts && "Corvane"}
          </h1>
          {children}
        </div>
        {panel !== undefined && (
          <div className="row-start-3 pb-8 beside:col-start-2 beside:row-span-full beside:row-start-1 beside:self-center beside:py-6">
            {panel}
          </div>
        )}
      </main>
    </div>
  );
}
