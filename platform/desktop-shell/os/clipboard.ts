import type { ShellClipboard } from "../interface.ts";
import type { OwnPage } from "../window/ownPages.ts";
import { writeClipboardItem } from "./clipboardItems.ts";

/** A field that is focused within its own page only; the user's focus does not move. */
const prepare = `
document.body.append(document.createElement("textarea"));
document.querySelector("textarea").focus();
`;

/** The system clipboard, accessed through a hidden page for each operation. */
export class Clipboard implements ShellClipboard {
  readonly #openHidden: () => Promise<OwnPage>;
  readonly #platform: NodeJS.Platform;
  readonly #environment: NodeJS.ProcessEnv;

  constructor(openHidden: () => Promise<OwnPage>, platform: NodeJS.Platform, environment: NodeJS.ProcessEnv) {
    this.#openHidden = openHidden;
    this.#platform = platform;
    this.#environment = environment;
  }

  clear(): Promise<void> {
    return this.#platform === "win32" ? this.writeText("") : this.writeItem("text/plain", new Uint8Array());
  }

  writeItem(format: string, content: Uint8Array): Promise<void> {
    return writeClipboardItem(this.#platform, this.#environment, format, content);
  }

  async writeText(text: string): Promise<void> {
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

  async readText(): Promise<string> {
    const text = await this.#withPage(async (page) => {
      await page.evaluate(`
        var pasted = "";
        addEventListener("paste", (event) => (pasted = event.clipboardData.getData("text/plain")));
      `);
      // Only the browser's own command may read what other programs have left there.
      await page.session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: ["paste"] });
      return page.evaluate("pasted");
    });
    return String(text);
  }

  async #withPage(operation: (page: OwnPage) => Promise<unknown>): Promise<unknown> {
    const page = await this.#openHidden();
    try {
      await page.session.send("Emulation.setFocusEmulationEnabled", { enabled: true });
      await page.evaluate(prepare);
      return await operation(page);
    } finally {
      page.close();
    }
  }
}
