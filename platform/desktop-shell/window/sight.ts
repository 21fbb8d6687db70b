/** What the page sees of its window. Whatever it says, the shell looks where the window stands now. */
export interface WindowSight {
  readonly focused?: boolean;
  /** An address that the page wanted a window for. */
  readonly newWindow?: string;
  /** An address for which the page wanted to leave its own. */
  readonly leave?: string;
  /** Whether a frame in the page may have wanted it. */
  readonly embedded?: boolean;
  /** Why the application's script for the page came to no end. */
  readonly bridgeFailure?: string;
}
