/** "preload": the bridge script failed, or the page never loaded. */
export type RecoveryKind = "crashed" | "preload" | "unresponsive";

export interface RecoveryPorts {
  /** Whether the window or its page is gone. */
  isDestroyed(): boolean;
  /** Notes the failure; never fails itself. */
  persist(kind: RecoveryKind, detail: string): Promise<void>;
  /** Asks the user and returns the chosen button's index; the signal closes the question. */
  show(kind: RecoveryKind, signal: AbortSignal): Promise<number>;
  reload(): void;
}

/** Asks whether to reload a failed page, with one question at a time. */
export class RendererRecoveryPrompt {
  readonly #ports: RecoveryPorts;
  #active: { readonly kind: RecoveryKind; readonly abort: AbortController } | undefined;

  constructor(ports: RecoveryPorts) {
    this.#ports = ports;
  }

  async recover(kind: RecoveryKind, detail: string): Promise<void> {
    const ports = this.#ports;
    if (ports.isDestroyed()) return;
    if (this.#active) {
      // A crash takes the place of a hang, which it ends; anything else waits for its turn.
      if (this.#active.kind !== "unresponsive" || kind === "unresponsive") return;
      this.cancel();
    }
    const prompt = { kind, abort: new AbortController() };
    const { signal } = prompt.abort;
    const isCurrent = () => !signal.aborted && !ports.isDestroyed();
    this.#active = prompt;
    try {
      await ports.persist(kind, detail);
      if (!isCurrent()) return;
      const button = await ports.show(kind, signal);
      if (button === 0 && isCurrent()) ports.reload();
    } finally {
      if (this.#active === prompt) this.#active = undefined;
    }
  }

  /** The page is responsive again. */
  responsive(): void {
    if (this.#active?.kind === "unresponsive") this.cancel();
  }

  cancel(): void {
    this.#active?.abort.abort();
    this.#active = undefined;
  }
}
