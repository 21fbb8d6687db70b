/** What the page reports about its window. Every report also makes the shell refresh the window's bounds. */
export interface WindowReport {
  readonly focused?: boolean;
  /** A URL that the page tried to open in a new window. */
  readonly newWindow?: string;
  /** Of the link that led there. */
  readonly opener?: string | undefined;
  /** A URL that the page tried to navigate to. */
  readonly leave?: string;
  /** Whether the request may have come from a frame. */
  readonly embedded?: boolean;
  /** Where on the screen the user has dragged the window's top left corner. */
  readonly draggedTo?: { readonly x: number; readonly y: number };
  /** The error that the bridge script threw. */
  readonly bridgeFailure?: string;
}
