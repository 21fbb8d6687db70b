import {
  captureScrollAnchor,
  firstVisibleBlock,
  restoreScrollAnchor,
  rowForSequence,
  type ScrollAnchor,
} from "./anchors.ts";

/** Scrolling down to within this distance of the end resumes following. */
const FOLLOW_DISTANCE = 32;
const PAGING_DISTANCE = 600;
const FOCUS_MARGIN = 48;

/** What is scrolled: a part of something longer, which grows at both ends. */
export interface ScrolledHistory {
  readonly getSnapshot: () => {
    readonly hasMoreBefore: boolean;
    readonly hasMoreAfter: boolean;
    readonly failure?: unknown;
  };
  loadOlder(): Promise<void>;
  loadNewer(): Promise<void>;
}

/** Follows the end of a transcript until the user leaves it, then holds their place whatever changes around it. */
export class TranscriptScroller {
  readonly #history: ScrolledHistory;
  readonly #onFollowingChange: (isFollowing: boolean) => void;
  #container: HTMLElement | undefined;
  #isFollowing = true;
  #isReportedFollowing = true;
  #anchor: ScrollAnchor | undefined;
  #lastScrollTop = 0;
  #lastContainerTop = 0;

  constructor(history: ScrolledHistory, onFollowingChange: (isFollowing: boolean) => void) {
    this.#history = history;
    this.#onFollowingChange = onFollowingChange;
  }

  /** A ref callback for the scrolling element, whose only child is the content. */
  readonly attach = (container: HTMLElement | null): (() => void) | undefined => {
    if (!container) return undefined;
    this.#container = container;
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true, capture: true };
    container.addEventListener("scroll", ({ target }) => target === container && this.#update(true), options);
    // While an answer streams, the scroll event alone would come too late to stop the next jump to the end.
    container.addEventListener(
      "wheel",
      ({ deltaY }) => deltaY < 0 && container.scrollTop > 0 && this.#hold(firstVisibleBlock(container)),
      options,
    );
    container.addEventListener("click", ({ target }) => this.#holdDisclosure(target as Element), options);
    // Resize observers run before the paint, so a correction is never seen.
    const resizes = new ResizeObserver(() => this.#update(false));
    for (const element of [container, ...container.children]) resizes.observe(element);
    return () => {
      listening.abort();
      resizes.disconnect();
      this.#container = undefined;
    };
  };

  /** Call after the window of entries has changed. */
  settle(): void {
    this.#update(false);
  }

  follow(): void {
    // What has moved until now, as by a composer that got lower, is no scrolling away.
    if (this.#container) this.#remember(this.#container);
    this.#setFollowing(true);
    this.#update(false);
  }

  /** With a share of the height to leave above it, the row isn't marked. */
  focus(sequence: number, shareAbove?: number): void {
    const container = this.#container;
    const row = container && rowForSequence(container, sequence);
    if (!row) return;
    const margin = shareAbove === undefined ? FOCUS_MARGIN : container.clientHeight * shareAbove;
    container.scrollTop += row.getBoundingClientRect().top - container.getBoundingClientRect().top - margin;
    this.#hold(row);
    if (shareAbove !== undefined) return;
    row.animate?.([{ backgroundColor: "var(--color-accent-soft)", borderRadius: "0.375rem" }, {}], {
      duration: 2000,
      easing: "ease-in",
    });
  }

  /** What the user opens stays under the pointer. */
  #holdDisclosure(target: Element): void {
    const disclosure = target.closest("[aria-expanded]:not([aria-haspopup])");
    if (disclosure) this.#hold(disclosure);
  }

  #hold(element: Element | undefined): void {
    if (!this.#container) return;
    this.#setFollowing(false);
    this.#anchor = element && captureScrollAnchor(element);
    this.#remember(this.#container);
  }

  #remember(container: HTMLElement): void {
    this.#lastScrollTop = container.scrollTop;
    this.#lastContainerTop = container.getBoundingClientRect().top;
  }

  #setFollowing(isFollowing: boolean): void {
    this.#isFollowing = isFollowing;
    if (!isFollowing) return;
    this.#anchor = undefined;
    this.#report(true);
  }

  #report(isFollowing: boolean): void {
    if (isFollowing === this.#isReportedFollowing) return;
    this.#isReportedFollowing = isFollowing;
    this.#onFollowingChange(isFollowing);
  }

  #update(isScrollEvent: boolean): void {
    const container = this.#container;
    // A hidden tab has no layout.
    if (!container?.clientHeight) return;
    const { hasMoreAfter, hasMoreBefore, failure } = this.#history.getSnapshot();
    const distanceToEnd = () => container.scrollHeight - container.clientHeight - container.scrollTop;
    // Content that gets shorter, as in a wider window, moves the offset too, which is no scrolling.
    const isCutOff = this.#lastScrollTop > container.scrollHeight - container.clientHeight + 1;
    const scrolled = isCutOff ? 0 : container.scrollTop - this.#lastScrollTop;
    if (scrolled < 0 && distanceToEnd() > 1) this.#setFollowing(false);
    if (this.#isFollowing) container.scrollTop = container.scrollHeight;
    else {
      const moved = container.getBoundingClientRect().top - this.#lastContainerTop - scrolled;
      this.#anchor &&= restoreScrollAnchor(container, { ...this.#anchor, top: this.#anchor.top + moved });
      const block =
        !this.#anchor || (isScrollEvent && scrolled !== 0)
          ? firstVisibleBlock(container)
          : this.#anchor.element;
      this.#anchor = block && captureScrollAnchor(block);
      const isAtEnd =
        scrolled > 0 ? distanceToEnd() <= FOLLOW_DISTANCE : !isScrollEvent && distanceToEnd() <= 1;
      if (isAtEnd && !hasMoreAfter) this.#setFollowing(true);
    }
    // Where the end is in view, there is nothing to jump to, even while something that was opened is held.
    this.#report(this.#isFollowing || (!hasMoreAfter && distanceToEnd() <= 1));
    this.#remember(container);
    if (failure) return;
    if (hasMoreBefore && container.scrollTop < PAGING_DISTANCE) void this.#history.loadOlder();
    if (hasMoreAfter && !this.#isFollowing && distanceToEnd() < PAGING_DISTANCE)
      void this.#history.loadNewer();
  }
}
