/** Shared by menus, selects and popovers, so that they look alike. */
export const menuSurfaceClass =
  "z-50 overflow-y-auto rounded-lg border border-line bg-raised p-1 text-ink shadow-overlay outline-none animate-appear dark:[--color-fill:var(--color-fill-strong)]";

export const menuItemClass =
  "relative flex min-h-8 w-full items-center gap-2.5 rounded-md px-2.5 py-1 outline-none select-none data-highlighted:bg-fill aria-disabled:pointer-events-none aria-disabled:opacity-45";
