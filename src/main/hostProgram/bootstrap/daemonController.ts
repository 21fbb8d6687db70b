/**
 * Tracks a daemon's state and starts or stops it through a platform adapter. Both actions first
 * refresh the state from the daemon's health and refuse one that runs elsewhere, then show a
 * transitional state while the adapter works.
 */
export type DaemonState = "stopped" | "starting" | "running" | "stopping" | "failed" | "externally-managed";

export interface DaemonPort {
  readonly platform: string;
  health(): Promise<{ readonly state: DaemonState; readonly platform?: string }>;
  probeAuthorization(): Promise<string>;
  start(): Promise<void>;
  stop(): Promise<void>;
}

const normalizePlatform = (platform: string) => (platform === "win32" ? "windows" : platform);

/** The state of a host daemon that an operating-system adapter manages. */
export class DaemonController {
  readonly #port: DaemonPort;
  /**
   * A starting value, not a finding: it holds until the first refresh or action.
   */
  #state: DaemonState = "stopped";

  constructor(hostPlatform: string, port: DaemonPort) {
    if (hostPlatform !== port.platform) throw new Error("DAEMON_ADAPTER_PLATFORM_MISMATCH");
    this.#port = port;
  }

  state(): DaemonState {
    return this.#state;
  }

  /** A daemon that responds from another platform, say a virtual machine, is not this desktop's to control. */
  async refresh(): Promise<DaemonState> {
    const { state, platform } = await this.#port.health();
    // A health answer without a platform counts as this desktop's own.
    const isForeign = !!platform && normalizePlatform(platform) !== normalizePlatform(this.#port.platform);
    this.#state = isForeign ? "externally-managed" : state;
    return this.#state;
  }

  async start(): Promise<DaemonState> {
    if ((await this.#refreshOwn()) === "running") return "running";
    const authorization = await this.#port.probeAuthorization();
    // An answer of "expired" becomes DAEMON_AUTH_EXPIRED.
    if (authorization !== "authorized") throw new Error(`DAEMON_AUTH_${authorization.toUpperCase()}`);
    return this.#change("starting", async () => {
      await this.#port.start();
      // Asks again, since a start that returned may have left the daemon still "starting".
      return this.refresh();
    });
  }

  async stop(): Promise<DaemonState> {
    await this.#refreshOwn();
    return this.#change("stopping", async () => {
      await this.#port.stop();
      return "stopped";
    });
  }

  async restart(): Promise<DaemonState> {
    return (await this.stop()) === "stopped" ? this.start() : this.#state;
  }

  async #refreshOwn(): Promise<DaemonState> {
    const state = await this.refresh();
    if (state === "externally-managed") throw new Error("DAEMON_EXTERNAL_CONTROL_DENIED");
    return state;
  }

  /**
   * Turns a failed operation into the state "failed" instead of rejecting, which is what restart
   * relies on. Refusals raised before this point do reject.
   */
  async #change(meanwhile: DaemonState, operation: () => Promise<DaemonState>): Promise<DaemonState> {
    this.#state = meanwhile;
    this.#state = await operation().catch(() => "failed" as const);
    return this.#state;
  }
}
