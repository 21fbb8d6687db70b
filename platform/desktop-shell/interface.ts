/**
 * What the application requires of a desktop shell. `src/` depends only on these types and the factory in
 * `index.ts`, so that another shell can replace this one. Queries return cached state synchronously; commands
 * return immediately and fail silently on a destroyed window, unless they return a promise.
 */
import type { Locale } from "@corvane/localization";

/** Stops what it was returned for; safe to call twice. */
export type Dispose = () => void;

export interface Events<Map extends { [Name in keyof Map]: readonly unknown[] }> {
  on<Name extends keyof Map>(name: Name, listener: (...values: Map[Name]) => void): Dispose;
  once<Name extends keyof Map>(name: Name, listener: (...values: Map[Name]) => void): Dispose;
}

export interface CancellableEvent {
  preventDefault(): void;
}

export interface DesktopShell {
  readonly application: ShellApplication;
  readonly requests: ShellRequests;
  readonly schemes: ShellSchemes;
  readonly dialogs: ShellDialogs;
  readonly notifications: ShellNotifications;
  readonly clipboard: ShellClipboard;
  readonly images: ShellImages;
  readonly opener: ShellOpener;
  readonly secrets: ShellSecrets;
  readonly menus: ShellMenus;
  /** Absent where the shell has no tray. */
  readonly tray: ShellTray | undefined;
  /** Absent where the web view itself lets the user choose what a page may film. */
  readonly displayMedia?: ShellDisplayMedia;
  createWindow(options: ShellWindowOptions): Promise<ShellWindow>;
  windows(): readonly ShellWindow[];
  /** A browser apart from the one that draws the windows, for pages that must not meet the application's. */
  openBrowser(options: SeparateBrowserOptions): Promise<SeparateBrowser>;
  /** Prints on A4, or the document's own page size, in a hidden window that closes with the job. */
  printToPdf(job: PrintJob): Promise<Uint8Array>;
}

export interface SeparateBrowserOptions {
  /** Whether the user sees it, and browses in it. */
  readonly visible: boolean;
  /** The folder of a profile that lasts; one browser at a time may use it. Otherwise nothing is kept. */
  readonly profile?: string;
  /**
   * Answers each request of its pages, or refuses it with undefined or a failure. The browser then has no
   * network of its own.
   */
  readonly respond?: (request: BrowserRequest) => Promise<BrowserResponse | undefined>;
}

export interface BrowserRequest {
  readonly url: string;
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  /** As the DevTools protocol names it, such as "Document". */
  readonly resourceType: string;
  readonly frameId: string;
}

export interface BrowserResponse {
  readonly status: number;
  readonly headers: readonly (readonly [name: string, value: string])[];
  readonly body: Uint8Array;
}

/** The browser itself, or one of its pages, by the DevTools protocol. */
export interface DevToolsTarget {
  // The protocol's records are read field by field where they are used.
  // oxlint-disable-next-line typescript/no-explicit-any
  send(method: string, parameters?: Readonly<Record<string, unknown>>): Promise<any>;
  // oxlint-disable-next-line typescript/no-explicit-any
  on(event: string, listener: (parameters: any) => void): Dispose;
  /** The target that `Target.attachToTarget` gave this session id. */
  below(sessionId: string): DevToolsTarget;
}

export interface SeparateBrowser {
  readonly devTools: DevToolsTarget;
  /** Resolves when it has ended, as when the user closes its last window. */
  readonly closed: Promise<void>;
  close(): Promise<void>;
}

export interface PrintJob {
  /** Served from memory under `url`. It can load nothing else but `data:` URLs, and go nowhere. */
  readonly html: Uint8Array;
  readonly url: string;
  readonly contentSecurityPolicy: string;
  /** Draws the page, which has no scripts of its own, before it is printed. */
  readonly draw?: string;
  readonly size: Pick<Rectangle, "width" | "height">;
  /** Reading stops beyond it, so a longer result is incomplete. */
  readonly maxBytes: number;
  /** Destroys the window and fails the job. */
  readonly signal: AbortSignal;
}

// The application

export interface ShellPaths {
  readonly executable: string;
  readonly application: string;
  readonly resources: string;
  readonly home: string;
  readonly applicationData: string;
  readonly userData: string;
  readonly temporary: string;
  readonly desktop: string;
  readonly documents: string;
  readonly downloads: string;
}

export interface ApplicationEvents {
  /** Another start of the application handed over its arguments and ended. */
  "second-instance": [commandLine: readonly string[]];
  "open-url": [url: string];
  "open-file": [path: string];
  /** Fires again when quit is requested after a cancelled one. */
  "before-quit": [event: CancellableEvent];
  "will-quit": [];
  "window-all-closed": [];
  "child-process-gone": [details: { type: "GPU" | "Browser" | "Utility"; reason: string; exitCode: number }];
}

export interface ShellApplication extends Events<ApplicationEvents> {
  readonly platform: NodeJS.Platform;
  readonly version: string;
  readonly systemVersion: string;
  /** Whether it runs from an installed package and not from sources. */
  readonly packaged: boolean;
  readonly commandLine: readonly string[];
  readonly paths: ShellPaths;
  name: string;
  /** Names the application to the system: window and notification grouping. */
  setApplicationId(id: string): void;
  /** Only before the instance lock is requested. */
  setUserDataPath(path: string): void;
  /**
   * True in the process that becomes the application; the others' arguments travel to it. Waits for one
   * that is quitting, and fails with "DESKTOP_INSTANCE_UNRESPONSIVE" for one that hangs.
   */
  requestSingleInstanceLock(): Promise<boolean>;
  disableHardwareAcceleration(): void;
  whenReady(): Promise<void>;
  /** The user's languages in order of preference, as language tags. */
  preferredLanguages(): readonly string[];
  /** Makes the application the system's handler of the scheme; false where it cannot be. */
  registerUrlScheme(scheme: string): Promise<boolean>;
  clearBadge(): void;
  quit(): void;
  /** Ends at once, without the quit events. */
  exit(code: number): void;
}

// Windows and their pages

export interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface ShellWindowOptions {
  /** The page's HTML file; its folder is served beside it. */
  readonly page: string;
  readonly query?: Readonly<Record<string, string>>;
  /** The script that gets the `ShellPage` (page.ts), in a context that the page's own scripts can't reach. */
  readonly bridge: string;
  /** The script that runs before the page's own, in their context, and gets the `ShellPageContext`. */
  readonly pageScript?: string;
  readonly title: string;
  readonly icon?: string;
  readonly width: number;
  readonly height: number;
  /** Without a place the window opens in the middle of the display. */
  readonly x?: number;
  readonly y?: number;
  /** Opens maximised; the bounds are for when it no longer is. */
  readonly maximized?: boolean;
  /** Of the window itself, which is seen before its page; without one it is the system's. */
  readonly theme?: "light" | "dark";
  readonly minimumWidth?: number;
  readonly minimumHeight?: number;
  /**
   * Nothing is seen but what the page paints; clicks on the rest go to what lies behind. The window has no
   * entry in the taskbar, and takes the focus only when asked to. For small windows, since the shell reads the
   * page's pictures. Where it can't do this (all but X11), it is an ordinary window.
   */
  readonly frameless?: FramelessOptions;
}

export interface FramelessOptions {
  /** Above all other windows, also those of other programs. */
  readonly alwaysOnTop: boolean;
}

export interface WindowEvents {
  "ready-to-show": [];
  show: [];
  focus: [];
  maximize: [];
  unmaximize: [];
  /** The bounds changed: moved or resized. */
  bounds: [bounds: Rectangle];
  /** Cancellable only where the shell says so (`closeCancellable`). */
  close: [event: CancellableEvent];
  closed: [];
  /** Comes again from time to time while the page stays so. */
  unresponsive: [];
  responsive: [];
  swipe: [direction: string];
  "session-end": [];
}

export interface ShellWindow extends Events<WindowEvents> {
  readonly page: ShellWebPage;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly focused: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly fullScreen: boolean;
  readonly bounds: Rectangle;
  readonly closeCancellable: boolean;
  /** The work area of the window's display, or of all the displays that it spans. */
  workArea(): Promise<Rectangle>;
  /** Those of all displays, the main one first. */
  workAreas(): Promise<readonly Rectangle[]>;
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  setFullScreen(on: boolean): void;
  setBounds(bounds: Partial<Rectangle>): void;
  /** Progress on the taskbar or dock from 0 to 1, "indeterminate", or none. */
  setProgress(progress: number | "indeterminate" | undefined): void;
  close(): void;
  destroy(): void;
}

/** A key as the page would have got it. */
export interface KeyInput {
  readonly type: "keyDown" | "keyUp";
  readonly key: string;
  readonly control: boolean;
  readonly meta: boolean;
  readonly alt: boolean;
  readonly shift: boolean;
}

export interface ContextMenuRequest {
  readonly editable: boolean;
  readonly canCut: boolean;
  readonly canCopy: boolean;
  readonly canPaste: boolean;
  readonly canSelectAll: boolean;
  readonly selectedText: string;
  /** Empty also for a link to the application's own pages. */
  readonly linkUrl: string;
  /** As for `newWindow`. */
  readonly linkOpener?: string | undefined;
  readonly x: number;
  readonly y: number;
}

export interface LoadFailure {
  /** The web view's error number; -3 is an aborted load. */
  readonly code: number;
  readonly description: string;
  readonly url: string;
  readonly mainFrame: boolean;
  /** Address of the outermost embedded frame that holds the failed one, when it is still there. */
  readonly outermostFrameUrl: string | undefined;
}

export interface LoadedFrame {
  readonly url: string;
  /** Runs a script in this frame, whatever it shows by then, apart from the frame's own scripts. */
  run(script: string): Promise<void>;
}

export interface PageEvents {
  /** A new document has replaced the old one, as on a reload. */
  navigated: [];
  loaded: [];
  /** Never for the main frame. */
  "frame-loaded": [frame: LoadedFrame];
  "load-failed": [failure: LoadFailure];
  /** Levels: 0 verbose, 1 information, 2 warning, 3 error. */
  console: [level: number, message: string];
  "process-gone": [details: { reason: string; exitCode: number }];
  "bridge-failed": [path: string, error: Error];
  /** A consumed key (see `consumeKeys`) was pressed. */
  key: [input: KeyInput];
  "context-menu": [request: ContextMenuRequest];
  "developer-tools-closed": [];
  zoomed: [level: number];
  destroyed: [];
}

/** The opener of a link that the page itself has marked with `data-composed`: its address stands nowhere in view. */
export type ComposedLink = "about:composed";

/**
 * A page's navigation policy; each callback runs before anything loads. `embedded` means that the request
 * came from a frame and not the page itself, or that its source is unknown. URLs of the application's own
 * pages are refused silently: they do not resolve outside the shell.
 */
export interface NavigationPolicy {
  /**
   * The page requested a new window: it is refused, whatever this does with the URL. `opener` is the embedded
   * document whose link the user has followed, or `ComposedLink`.
   */
  newWindow(url: string, embedded: boolean, opener?: string): void;
  /** The page tried to leave its own document: it is refused, whatever this does with the address. */
  leave(url: string, embedded: boolean): void;
  /** Whether an embedded frame may load the address. */
  frame(url: string): boolean;
  /** Addresses that a frame may load even though their response has `X-Frame-Options`. */
  embeds?(url: string): boolean;
  /** As `frame`, for a guest view and the frames inside it. Without this rule, guest views load nothing. */
  guest?(url: string): boolean;
}

export interface ShellWebPage extends Events<PageEvents> {
  readonly destroyed: boolean;
  readonly url: string;
  /** An unanswered message to the page's main frame. Throws `PageGoneError` when it is gone. */
  send(channel: string, payload?: unknown): void;
  reload(options?: { readonly ignoreCache?: boolean }): void;
  readonly zoomLevel: number;
  setZoomLevel(level: number): void;
  readonly developerToolsOpen: boolean;
  toggleDeveloperTools(): void;
  /** Runs an expression in the page, by default without the rights of a user's gesture. */
  evaluate(expression: string, options?: { readonly userGesture?: boolean }): Promise<unknown>;
  setNavigationPolicy(policy: NavigationPolicy): void;
  /** Keys for which this returns true never reach the page and emit `key` instead. */
  consumeKeys(consumes: (input: KeyInput) => boolean): void;
}

/** A message could not be delivered because the page, its frame or its window is being destroyed. */
export class PageGoneError extends Error {
  override readonly name = "PageGoneError";
}

// The page's messages

export interface RequestSender {
  readonly window: ShellWindow;
}

/** Only the top frame of the application's own pages can send any of these. */
export interface ShellRequests {
  /**
   * Handles every page request; a rejection fails it with the error's message. There is only one handler.
   * A long list that is frozen is sent without holding up the host, and nothing within it may change any more.
   */
  handle(handler: (channel: string, payload: unknown, sender: RequestSender) => Promise<unknown>): void;
  /** Receives one-way messages, and responds to the rare synchronous ones, which block the page. */
  on(channel: string, listener: (payload: unknown, sender: RequestSender) => unknown): Dispose;
}

export interface ShellSchemes {
  /**
   * Serves `scheme://…` to the application's pages: images, media with `Range`, frames, and `fetch`.
   * To be called before the first window exists.
   */
  handle(scheme: string, handler: (request: Request) => Promise<Response>): void;
}

// The desktop

export interface MessageBox {
  readonly parent?: ShellWindow;
  readonly kind: "info" | "warning" | "error";
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  /** The result of pressing Escape or closing the box. */
  readonly cancelButton: number;
  /** Closes the box, which then resolves with `cancelButton`. */
  readonly signal?: AbortSignal;
}

export interface FileDialog {
  /** Of the dialog's own words, where the caller's are in another language than the system. */
  readonly locale?: Locale;
  readonly parent?: ShellWindow;
  readonly title?: string;
  readonly buttonLabel?: string;
  readonly defaultPath?: string;
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

export interface ShellDialogs {
  /** Resolves with the index of the chosen button. */
  message(box: MessageBox): Promise<number>;
  /** Shows why there is no window. It needs no data folder, and resolves once the user has closed it. */
  fatalError(box: Pick<MessageBox, "title" | "message" | "detail">): Promise<void>;
  /** Resolves with the chosen paths; empty when the user cancelled. */
  open(dialog: FileDialog & { readonly select: "file" | "files" | "directory" }): Promise<readonly string[]>;
  save(dialog: FileDialog): Promise<string | undefined>;
}

export interface NotificationContent {
  readonly id: string;
  readonly groupId?: string;
  readonly groupTitle?: string;
  readonly title: string;
  readonly subtitle?: string;
  readonly body: string;
  /** Windows only. */
  readonly toastXml?: string;
}

export interface NotificationEvents {
  show: [];
  click: [];
  close: [reason: string];
  failed: [];
}

export interface ShellNotification extends Events<NotificationEvents> {
  show(): void;
  close(): void;
}

export interface ShellNotifications {
  readonly supported: boolean;
  create(content: NotificationContent): ShellNotification;
  /** Windows only: clicks that the system reports for notifications of earlier starts too. */
  handleActivation(listener: (details: { type: string; arguments: string }) => void): void;
}

/** A screen, whose id begins with "screen:", or a window. */
export interface DisplaySource {
  readonly id: string;
  readonly name: string;
}

export interface DisplayMediaRequest {
  /** The page whose main frame asks; none for any other frame. */
  readonly page: ShellWebPage | undefined;
  readonly userGesture: boolean;
  readonly video: boolean;
}

export interface ShellDisplayMedia {
  sources(): Promise<readonly DisplaySource[]>;
  /** Decides what a page may film, never with sound. Not asked where the system has a picker of its own. */
  handle(choose: (request: DisplayMediaRequest) => Promise<DisplaySource | undefined>): void;
}

export interface ClipboardContent {
  readonly text: string;
  readonly html: string;
  readonly png?: Uint8Array | undefined;
}

export interface ShellImages {
  /** Any picture that the shell can show, as PNG; undefined when it can't be decoded. */
  toPng(picture: Uint8Array): Promise<Uint8Array | undefined>;
}

export interface ShellClipboard {
  writeText(text: string): Promise<void>;
  readText(): Promise<string>;
  /** Replaces the content by one item in all these formats. */
  write(content: ClipboardContent): Promise<void>;
  /** As written, with its data attributes; empty without any. */
  readHtml(): Promise<string>;
  clear(): Promise<void>;
  /** Replaces the content by one item in a format of the system's own. Not on Windows. */
  writeItem(format: string, content: Uint8Array): Promise<void>;
}

export interface ShellOpener {
  /** Hands an address to the system's default handler. */
  openUrl(url: string): Promise<void>;
  openPath(path: string): Promise<void>;
  /** Shows the file in the file manager without opening it. */
  revealPath(path: string): Promise<void>;
  /** Moves a file or a folder to where the user can get it back. */
  trashPath(path: string): Promise<void>;
}

/** Encryption with a key that the system's own secret store keeps. */
export interface ShellSecrets {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export type MenuRole = "about" | "quit" | "undo" | "redo" | "cut" | "copy" | "paste" | "select-all";

export type MenuItem =
  | "separator"
  | {
      readonly label?: string;
      /** "CmdOrCtrl+T": Command on macOS, Control elsewhere; "Ctrl" is Control everywhere. */
      readonly accelerator?: string;
      readonly role?: MenuRole;
      readonly click?: () => void;
      readonly submenu?: readonly MenuItem[];
    };

export interface ShellMenus {
  /** Replaces the application's menu. Without a menu bar, its accelerators still work. */
  setApplicationMenu(items: readonly MenuItem[]): void;
  /** Shows a context menu at a place in the window's page; it has one level. */
  popup(
    window: ShellWindow,
    items: readonly MenuItem[],
    at: { readonly x: number; readonly y: number },
  ): void;
}

export interface ShellTray {
  create(options: {
    readonly icon: string;
    readonly tooltip: string;
    readonly menu: readonly MenuItem[];
    readonly click: () => void;
  }): Dispose;
}
