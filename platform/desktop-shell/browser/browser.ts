import { spawn, type ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { outsideEnvironment } from "@corvane/node/systemTools.ts";
import { DevToolsConnection } from "./devtools.ts";

export interface BrowserOptions {
  readonly executable: string;
  /** The browser's own folder; one browser at a time may use it. */
  readonly profile: string;
  readonly headless: boolean;
  /** With an address bar, tabs and menus, as people browse. */
  readonly hasTabs?: boolean;
  /** Whether the scripts' compiled code is kept from their first run on, for the next starts. */
  readonly keepsCompiledCode?: boolean;
  readonly hostRules: string;
  readonly hardwareAcceleration: boolean;
  readonly environment: NodeJS.ProcessEnv;
  /** Under which the desktop groups the windows and finds their name and icon. */
  readonly applicationId: string;
  /** The user's, in order of preference; what the browser finds out by itself depends on installed locales. */
  readonly languages: readonly string[];
}

export interface BrowserEnd {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
  /** The tail of its standard error. */
  readonly stderr: string;
}

const EXIT_TIMEOUT_MS = 3000;
const MAX_STDERR_LENGTH = 2000;

/** Where a company's policy forbids what drives the windows, the browser says so, runs on and never answers. */
const FORBIDDEN = /^.*disallowed by the system admin.*$/m;

/** They serve browsing, and would cost an application window processes at the start and wake-ups ever after. */
const UNUSED_FEATURES = [
  "EnableHangWatcher",
  "MediaRouter",
  "OptimizationHints",
  "PreloadTopChromeWebUI",
  "SegmentationPlatform",
  "SpareRendererForSitePerProcess",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxPopup",
];

const NEEDED_FEATURES = [
  // By default each of its processes wakes every few seconds to hand back free memory.
  "PartitionAllocMemoryReclaimer:interval/60s",
  // Date and time fields are written as in the page's language, which needn't be the system's.
  "LangAttributeAwareFormControlUI",
];

/**
 * With it, the browser compiles a script anew at each start, although it has kept the compiled code. That code
 * belongs to one response in the browser's cache, so a changed script never meets the code of an older one.
 */
const BACKGROUND_FETCH = "BackgroundResourceFetch";

/** The browser's own number for "at once": otherwise a script must first run twice within three days. */
const KEEP_COMPILED_CODE = "--blink-settings=v8CacheOptions=3";

/** On Windows the browser may start itself anew, without compatibility layer or as no administrator, and lose its pipes. */
const STAYS_ONE_PROCESS = ["--edge-skip-compat-layer-relaunch", "--do-not-de-elevate"];

/** One run of the installed browser, from its first window to its end. */
export class Browser {
  readonly connection: DevToolsConnection;
  readonly ended: Promise<BrowserEnd>;
  readonly #options: BrowserOptions;
  readonly #process: ChildProcess;

  /** Starts the browser with its first window. */
  constructor(options: BrowserOptions, url: string) {
    this.#options = options;
    this.#process = start(
      options,
      [
        "--remote-debugging-pipe",
        `--class=${options.applicationId}`,
        `--lang=${options.languages[0] ?? ""}`,
        `--accept-lang=${options.languages.join(",")}`,
        `--host-resolver-rules=${options.hostRules}`,
        "--disable-quic",
        "--no-first-run",
        "--no-default-browser-check",
        "--hide-crash-restore-bubble",
        // It keeps running when its profile is corrupt or the disk is full, but would show a dialog for each
        // error.
        "--noerrdialogs",
        "--disable-background-networking",
        "--disable-component-update",
        "--disable-sync",
        `--disable-features=${[...UNUSED_FEATURES, BACKGROUND_FETCH].join(",")}`,
        `--enable-features=${NEEDED_FEATURES.join(",")}`,
        // Else a crash takes what pages have stored in the last seconds, and after much typing in the last minute.
        "--enable-aggressive-domstorage-flushing",
        // Its profile holds nothing that justifies a keyring prompt.
        "--password-store=basic",
        "--use-mock-keychain",
        ...(options.keepsCompiledCode ? [KEEP_COMPILED_CODE] : []),
        ...(options.headless ? ["--headless=new"] : []),
        ...(options.hardwareAcceleration ? [] : ["--disable-gpu"]),
        ...(options.hasTabs ? ["--new-window", url] : [`--app=${url}`]),
      ],
      ["ignore", "ignore", "pipe", "pipe", "pipe"],
    );
    const [, , errors, toBrowser, fromBrowser] = this.#process.stdio;
    this.connection = new DevToolsConnection(fromBrowser as Readable, toBrowser as Writable);
    let stderr = "";
    (errors as Readable).on("data", (text: Buffer) => {
      stderr = (stderr + text.toString("utf8")).slice(-MAX_STDERR_LENGTH);
      const [reason] = FORBIDDEN.exec(stderr) ?? [];
      if (reason === undefined) return;
      stderr = reason;
      this.kill();
    });
    this.ended = new Promise((resolve) => {
      this.#process.once("error", ({ message }) => resolve({ code: null, signal: null, stderr: message }));
      this.#process.once("exit", (code, signal) => resolve({ code, signal, stderr: stderr.trim() }));
    });
  }

  /** Another application window in the same browser. */
  openWindow(url: string): void {
    if (this.#options.headless) {
      this.connection.browser.post("Target.createTarget", { url, newWindow: true });
      return;
    }
    // The protocol can only open windows with tabs. A second start of the browser hands its window
    // over to the first and ends.
    start(this.#options, [`--app=${url}`], "ignore").on("error", () => undefined);
  }

  /** Ends the browser and all its processes. */
  async close(): Promise<void> {
    this.connection.browser.post("Browser.close");
    const timer = setTimeout(() => this.kill(), EXIT_TIMEOUT_MS);
    await this.ended;
    clearTimeout(timer);
  }

  /** Ends all its processes at once, for a browser whose folder is thrown away. */
  async killAll(): Promise<void> {
    try {
      process.kill(-Number(this.#process.pid), "SIGKILL");
    } catch {
      // It has ended, or the system has no process groups.
      this.kill();
    }
    await this.ended;
  }

  /** Its other processes end by themselves when the first is gone. */
  kill(): void {
    this.#process.kill("SIGKILL");
  }
}

function start(
  { executable, profile, headless, environment }: BrowserOptions,
  flags: readonly string[],
  stdio: "ignore" | ("ignore" | "pipe")[],
): ChildProcess {
  const common = [
    `--user-data-dir=${profile}`,
    // No bar above the page that warns of the other flags.
    "--test-type",
    ...STAYS_ONE_PROCESS,
    // It looks for X wherever the session doesn't name its type.
    ...(!headless && environment.WAYLAND_DISPLAY && !environment.DISPLAY ? ["--ozone-platform=wayland"] : []),
    // The sandbox refuses to start as root, which only containers and test machines do.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
  return spawn(executable, [...common, ...flags], {
    stdio,
    // A signal from the terminal is for the application, which closes its windows in its own time.
    detached: process.platform !== "win32",
    windowsHide: false,
    env: outsideEnvironment(environment),
  });
}
