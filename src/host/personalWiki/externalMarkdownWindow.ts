import { isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { ShellWindow } from "../../../platform/desktop-shell/index.ts";
import {
  DESKTOP_EXTERNAL_MARKDOWN_CLOSING_CHANNEL,
  DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL,
} from "../../shared/ipc/channels.ts";
import {
  MAXIMUM_EXTERNAL_MARKDOWN_TITLE_LENGTH,
  type DesktopExternalMarkdownTab,
} from "../../shared/shell/externalMarkdown.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import type { SurfaceWindows } from "../window/surfaceWindow.ts";

/** File names may hold anything; the page takes a limited line of text. */
function windowTitle(name: string): string {
  const line = name.replace(/\p{Cc}/gu, " ").trim() || "Markdown";
  // Half a character would not survive the way to the page.
  const cut = line.slice(0, MAXIMUM_EXTERNAL_MARKDOWN_TITLE_LENGTH);
  return (cut.isWellFormed() ? cut : cut.slice(0, -1)).trimEnd();
}

interface OpenedWindow {
  readonly loading: Promise<ShellWindow>;
  /** What came while the page didn't listen yet. */
  pending: DesktopExternalMarkdownTab[] | undefined;
  hasUnsavedText: boolean;
}

/** The one window that shows Markdown files from outside the wiki, each in a tab. */
export class ShellExternalMarkdownWindowManager {
  readonly #windows: Pick<SurfaceWindows, "open">;
  readonly #titlebarInset: boolean;
  #current: OpenedWindow | undefined;

  constructor(windows: Pick<SurfaceWindows, "open">, platform: NodeJS.Platform) {
    this.#windows = windows;
    this.#titlebarInset = platform === "darwin";
  }

  async open(sourceId: string, name: string): Promise<void> {
    if (!isUuid(sourceId)) throw new Error("DESKTOP_PERSONAL_WIKI_EXTERNAL_DOCUMENT_INVALID");
    const tab = { sourceId, title: windowTitle(name) };
    const current = this.#current;
    if (!current) {
      await this.#create(tab).loading;
      return;
    }
    const window = await current.loading;
    if (window.destroyed) return this.open(sourceId, name);
    if (current.pending) current.pending.push(tab);
    else sendToLiveWindow(window, DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL, tab);
    if (window.minimized) window.restore();
    window.show();
    window.focus();
  }

  /** The page says this first when it begins to listen. */
  async reportUnsavedText(hasUnsavedText: boolean): Promise<void> {
    const current = this.#current;
    if (!current) return;
    current.hasUnsavedText = hasUnsavedText;
    const window = await current.loading;
    const { pending = [] } = current;
    current.pending = undefined;
    for (const tab of pending) sendToLiveWindow(window, DESKTOP_EXTERNAL_MARKDOWN_OPEN_CHANNEL, tab);
  }

  #create(tab: DesktopExternalMarkdownTab): OpenedWindow {
    const loading = this.#windows.open({
      surface: "external-markdown",
      query: { ...tab, titlebarInset: String(this.#titlebarInset) },
      title: tab.title,
      width: 1040,
      height: 760,
      minimumWidth: 680,
      minimumHeight: 460,
    });
    const opened: OpenedWindow = { loading, pending: [], hasUnsavedText: false };
    this.#current = opened;
    const forget = () => {
      if (this.#current === opened) this.#current = undefined;
    };
    loading.then((window) => {
      window.once("closed", forget);
      window.on("close", (event) => {
        // The page asks what is to become of the text, and then closes the window itself.
        if (opened.hasUnsavedText && sendToLiveWindow(window, DESKTOP_EXTERNAL_MARKDOWN_CLOSING_CHANNEL))
          event.preventDefault();
      });
    }, forget);
    return opened;
  }
}
