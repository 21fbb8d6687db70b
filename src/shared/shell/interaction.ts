/** How the application's windows behave under the user's hands, the same on every page. */
export const shellInteractionPolicy = {
  /** A window without a frame is dragged only where a page says so: `data-cvn-drag-region="true"`. */
  dragRegions: { requireExplicitMarker: true, marker: "data-cvn-drag-region" },
  gestures: ["history.back", "history.forward"],
  contextMenu: ["copy", "paste", "select-all", "open-link"],
  keyboardNavigation: true,
} as const;

/** Lets one overlay be shown at a time. */
export class OverlayController<Overlay> {
  #active: Overlay | null = null;

  show(overlay: Overlay): Overlay {
    if (this.#active !== null && this.#active !== overlay) throw new Error("OVERLAY_ALREADY_ACTIVE");
    this.#active = overlay;
    return overlay;
  }

  close(): void {
    this.#active = null;
  }

  current(): Overlay | null {
    return this.#active;
  }
}
