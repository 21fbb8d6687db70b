import type { ReactNode } from "react";

interface WindowBarProps {
  /** Where the user works. It stands above the sidebar's place. */
  readonly start: ReactNode;
  /** Who the user is, and what the window's frame would offer. */
  readonly end: ReactNode;
  /** Between them; what is free of it moves the window. */
  readonly children?: ReactNode;
}

/** The window's upper edge. It lies on the canvas, and the sheet that is worked on begins below it. */
export function WindowBar({ start, end, children }: WindowBarProps) {
  return (
    <header
      className="window-bar flex h-12 shrink-0 items-center gap-2 px-2 [&_:is(button,input,a)]:[app-region:no-drag]"
      data-cvn-drag-region="true"
    >
      {start}
      <div className="min-w-0 grow">{children}</div>
      {end}
    </header>
  );
}
