/** A browser with a temporary profile, in which no account of the user's everyday browser is signed in. */
export interface IsolatedBrowser {
  openAuthorization(url: string, partitionKey: string): Promise<void>;
  dispose(): void;
}

/** Shows an outside page: sandboxed, without the bridge or pop-ups, and with its title fixed if one is given. */
export interface AuthorizationWindow {
  readonly destroyed: boolean;
  /** A failure carries the web view's `code` or `errno`. */
  load(url: string): Promise<void>;
  show(): void;
  focus(): void;
  close(): void;
}

export interface AssistantWindows {
  create(title?: string): AuthorizationWindow;
  successUrl(locale: string): string;
}
