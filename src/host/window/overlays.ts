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
