import { vi } from "vitest";

class ViewObserver {
  readonly #report: (entries: readonly { readonly isIntersecting: boolean }[]) => void;
  constructor(report: (entries: readonly { readonly isIntersecting: boolean }[]) => void) {
    this.#report = report;
  }
  observe(): void {
    this.#report([{ isIntersecting: true }]);
  }
  disconnect(): void {}
}

/** Lets the page find that all of it is in view at once. */
export function seeEverything(): void {
  vi.stubGlobal("IntersectionObserver", ViewObserver);
}
