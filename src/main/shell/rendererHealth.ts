/**
 * Tracks whether a page is alive from the time of its last heartbeat and a crash flag. Heartbeats
 * and crash reports store a redacted breadcrumb, and `inspect` derives the state on demand,
 * without a timer of its own.
 */
const MASK = "[已脱敏]";

/** A breadcrumb without the values that could sign somebody in. */
export function redactBreadcrumb(text: string): string {
  // A value ends at the next "&" or "#", so "?token=abc&tab=a" keeps its `tab`.
  return text
    .replace(/([?&](?:token|code|secret|password)=)[^&#]*/gi, `$1${MASK}`)
    .replace(/bearer\s+[\w.~+/-]+=*/gi, `Bearer ${MASK}`);
}

export type RendererHealth =
  | { readonly kind: "healthy" }
  | { readonly kind: "frozen" | "crashed"; readonly breadcrumb: string; readonly recovery: "safe-reload" };

/** Judges a page by its heartbeats, for pages whose window does not report a hang itself. */
export class RendererHealthMonitor {
  readonly #freezeTimeout: number;
  readonly #now: () => number;
  #lastHeartbeatAt: number;
  #lastBreadcrumb = "/";
  #crashed = false;

  constructor(freezeTimeoutMs: number, now: () => number = Date.now) {
    if (!Number.isFinite(freezeTimeoutMs) || freezeTimeoutMs <= 0)
      throw new Error("RENDERER_TIMEOUT_INVALID");
    this.#freezeTimeout = freezeTimeoutMs;
    this.#now = now;
    // Time runs from construction, so a page that never sends a heartbeat also becomes frozen.
    this.#lastHeartbeatAt = now();
  }

  heartbeat(breadcrumb: string): void {
    this.#lastHeartbeatAt = this.#now();
    this.#lastBreadcrumb = redactBreadcrumb(breadcrumb);
    // A heartbeat is the one thing that ends the crashed state.
    this.#crashed = false;
  }

  reportCrash(breadcrumb: string): RendererHealth {
    this.#lastBreadcrumb = redactBreadcrumb(breadcrumb);
    this.#crashed = true;
    return this.inspect();
  }

  inspect(): RendererHealth {
    const frozen = this.#now() - this.#lastHeartbeatAt > this.#freezeTimeout;
    if (!this.#crashed && !frozen) return { kind: "healthy" };
    // A crashed page soon misses its heartbeats too, so the crash takes precedence.
    const kind = this.#crashed ? "crashed" : "frozen";
    return { kind, breadcrumb: this.#lastBreadcrumb, recovery: "safe-reload" };
  }
}
