/*
 * Reaches the system clipboard and decodes pictures by running scripts in hidden pages of the
 * browser. Each such operation opens a page of its own and closes it again, whether it succeeds or
 * fails, so operations share nothing but the clipboard itself. Bytes travel into a script as data
 * URLs and text as JSON string literals; results come back as strings. Items in a system format
 * bypass the pages and go to a command-line tool.
 */
import type { ClipboardContent, ShellClipboard, ShellImages } from "../interface.ts";
import type { OwnPage } from "../window/ownPages.ts";
import { writeClipboardItem } from "./clipboardItems.ts";

/** A field that is focused within its own page only; the user's focus does not move. */
const prepare = `
document.body.append(document.createElement("textarea"));
document.querySelector("textarea").focus();
`;

/** Nothing is loaded from it: only pages of an address may write several formats at once. */
const PAGE_PATH = "/clipboard";

type OpenHidden = (path?: string) => Promise<OwnPage>;

/**
 * Passes the offset and length because a Uint8Array may cover only part of its buffer; the whole
 * buffer could hold foreign bytes.
 */
const dataUrl = (bytes: Uint8Array, type: string) =>
  `data:${type};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64")}`;

/** Decodes pictures in a hidden page. */
export const pageImages = (openHidden: OpenHidden): ShellImages => ({
  async toPng(picture) {
    const page = await openHidden();
    try {
      // The script returns an empty string for a picture that can't be decoded, which becomes
      // undefined below. Otherwise it cuts the reader's "data:image/png;base64,iVBOR…" after the
      // comma and returns "iVBOR…".
      const png = await page.evaluate(`(async () => {
        const response = await fetch(${JSON.stringify(dataUrl(picture, "application/octet-stream"))});
        const bitmap = await createImageBitmap(await response.blob()).catch(() => undefined);
        if (!bitmap) return "";
        const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
        canvas.getContext("2d").drawImage(bitmap, 0, 0);
        const reader = new FileReader();
        reader.readAsDataURL(await canvas.convertToBlob({ type: "image/png" }));
        await new Promise((resolve) => (reader.onload = resolve));
        return reader.result.slice(reader.result.indexOf(",") + 1);
      })()`);
      return png === "" ? undefined : new Uint8Array(Buffer.from(String(png), "base64"));
    } finally {
      page.close();
    }
  },
});

/** The system clipboard, accessed through a hidden page for each operation. */
export class Clipboard implements ShellClipboard {
  readonly #openHidden: OpenHidden;
  readonly #platform: NodeJS.Platform;
  readonly #environment: NodeJS.ProcessEnv;

  constructor(openHidden: OpenHidden, platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) {
    this.#openHidden = openHidden;
    this.#platform = platform;
    this.#environment = environment;
  }

  /**
   * Elsewhere than on Windows an empty item does it: the macOS script clears the pasteboard and
   * stops when it reads zero bytes.
   */
  clear(): Promise<void> {
    return this.#platform === "win32" ? this.writeText("") : this.writeItem("text/plain", new Uint8Array());
  }

  writeItem(format: string, content: Uint8Array): Promise<void> {
    return writeClipboardItem(this.#platform, this.#environment, format, content);
  }

  async writeText(text: string): Promise<void> {
    // Without `preventDefault` the browser would copy the selection instead of the listener's
    // data. `execCommand` comes last so that its boolean is the value of the script, checked
    // below.
    const written = await this.#withPage((page) =>
      page.evaluate(`
        addEventListener("copy", (event) => {
          event.clipboardData.setData("text/plain", ${JSON.stringify(text)});
          event.preventDefault();
        });
        document.execCommand("copy");
      `),
    );
    if (written !== true) throw new Error("The clipboard took no text");
  }

  /**
   * A missing picture adds no key to `parts`, so the clipboard item then has two formats.
   */
  async write({ text, html, png }: ClipboardContent): Promise<void> {
    const parts = {
      "text/plain": dataUrl(Buffer.from(text), "text/plain"),
      "text/html": dataUrl(Buffer.from(html), "text/html"),
      ...(png && { "image/png": dataUrl(png, "image/png") }),
    };
    await this.#withPage(
      (page) =>
        page.evaluate(`(async () => {
          const formats = {};
          for (const [type, url] of Object.entries(${JSON.stringify(parts)}))
            formats[type] = new Blob([await (await fetch(url)).arrayBuffer()], { type });
          await navigator.clipboard.write([new ClipboardItem(formats)]);
        })()`),
      PAGE_PATH,
    );
  }

  readText(): Promise<string> {
    return this.#read("text/plain");
  }

  readHtml(): Promise<string> {
    return this.#read("text/html");
  }

  async #read(type: string): Promise<string> {
    const text = await this.#withPage(async (page) => {
      // The listener has to exist before the paste command is sent. `pasted` is a global `var` so
      // that the later evaluation can read it, and stays empty when the clipboard has nothing of
      // this type.
      await page.evaluate(`
        var pasted = "";
        addEventListener("paste", (event) => (pasted = event.clipboardData.getData("${type}")));
      `);
      // Only the browser's own command may read what other programs have left there.
      await page.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: ["paste"] });
      return page.evaluate("pasted");
    });
    return String(text);
  }

  /**
   * Focus is emulated before `prepare` focuses the text field, and both precede the operation,
   * whose copy or paste command needs a focused document.
   */
  async #withPage(operation: (page: OwnPage) => Promise<unknown>, path?: string): Promise<unknown> {
    const page = await this.#openHidden(path);
    try {
      await page.session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
      await page.evaluate(prepare);
      return await operation(page);
    } finally {
      page.close();
    }
  }
}
