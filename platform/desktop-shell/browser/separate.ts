import type { BrowserRequest, SeparateBrowser, SeparateBrowserOptions } from "../interface.ts";
import { Browser, type BrowserOptions } from "./browser.ts";
import type { DevToolsRecord, DevToolsSession } from "./devtools.ts";
import { TemporaryProfiles } from "./temporaryProfiles.ts";

/** No name leads anywhere, so that what isn't answered can't be sent either. */
const NO_NETWORK = "MAP * ~NOTFOUND";

type Respond = NonNullable<SeparateBrowserOptions["respond"]>;

async function answer(browser: DevToolsSession, respond: Respond, paused: DevToolsRecord): Promise<void> {
  const { requestId, frameId, resourceType, request } = paused;
  const { url, method, headers } = request as BrowserRequest;
  const response = await respond({ url, method, headers, resourceType, frameId }).catch(() => undefined);
  if (!response) return browser.post("Fetch.failRequest", { requestId, errorReason: "Aborted" });
  const { status, body } = response;
  browser.post("Fetch.fulfillRequest", {
    requestId,
    responseCode: status,
    responseHeaders: response.headers.map(([name, value]) => ({ name, value })),
    body: Buffer.from(body.buffer, body.byteOffset, body.length).toString("base64"),
  });
}

/** Browsers whose pages, however hostile or endless, never touch the application's and end with them. */
export class SeparateBrowsers {
  readonly #options: () => Omit<BrowserOptions, "profile" | "hostRules">;
  readonly #temporary: TemporaryProfiles;
  readonly #open = new Set<SeparateBrowser>();

  constructor(options: () => Omit<BrowserOptions, "profile" | "hostRules">, folder: string) {
    this.#options = options;
    this.#temporary = new TemporaryProfiles(folder);
  }

  async open({ visible, profile: lasting, respond }: SeparateBrowserOptions): Promise<SeparateBrowser> {
    const options = this.#options();
    const profile = lasting ?? (await this.#temporary.create());
    const browser = new Browser(
      {
        ...options,
        // Its own temporary files go with the profile.
        // On macOS the path of its socket would become too long.
        ...(!lasting &&
          process.platform !== "darwin" && {
            environment: { ...options.environment, TMPDIR: profile, TMP: profile, TEMP: profile },
          }),
        profile,
        headless: options.headless || !visible,
        hasTabs: visible,
        hardwareAcceleration: visible && options.hardwareAcceleration,
        hostRules: respond ? NO_NETWORK : "",
      },
      "about:blank",
    );
    const { browser: devTools } = browser.connection;
    const closed = browser.ended.then(async () => {
      this.#open.delete(separate);
      // On Windows its last processes may hold files for a moment longer; the next start removes those.
      if (!lasting) await this.#temporary.remove(profile).catch(() => undefined);
    });
    const close = async () => {
      // A profile that lasts is complete only after an orderly end.
      await (lasting ? browser.close() : browser.killAll());
      await closed;
    };
    const separate: SeparateBrowser = { devTools, closed, close };
    this.#open.add(separate);
    try {
      if (respond) devTools.on("Fetch.requestPaused", (paused) => void answer(devTools, respond, paused));
      await devTools.send(respond ? "Fetch.enable" : "Browser.getVersion");
      return separate;
    } catch (failure) {
      await close();
      throw new Error(`The browser did not start. ${(await browser.ended).stderr}`.trim(), {
        cause: failure,
      });
    }
  }

  async end(): Promise<void> {
    await Promise.all([...this.#open].map((browser) => browser.close()));
  }
}
