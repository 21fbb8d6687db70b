import type { AgenticCliDetection, ReadyAgenticCli } from "../../../main/agentRuntime/agenticCli.ts";
import { AGENTIC_CLI_VERIFICATION_REUSE_WINDOW_MS } from "../../acp/runtimeHelpers.ts";

/**
 * Finds out whether the runtime can run, and lets each caller that got that result start it once. Nobody else
 * can: what counts is the very object that was given out.
 */
export class LaunchAuthorizations {
  readonly #verify: () => Promise<AgenticCliDetection>;
  readonly #now: () => number;
  readonly #open = new WeakSet<ReadyAgenticCli>();
  #recentVerification: { readonly detection: AgenticCliDetection; readonly expiresAt: number } | undefined;
  #verificationInFlight: Promise<AgenticCliDetection> | undefined;

  constructor(verify: () => Promise<AgenticCliDetection>, now: () => number) {
    this.#verify = verify;
    this.#now = now;
  }

  async detect(): Promise<AgenticCliDetection> {
    const detection = await this.#verifyOnce();
    if (detection.kind !== "ready") return detection;
    const authorization = Object.freeze({ ...detection });
    this.#open.add(authorization);
    return authorization;
  }

  /** The parts of one screen call concurrently and share the result. */
  #verifyOnce(): Promise<AgenticCliDetection> {
    if (this.#recentVerification && this.#now() <= this.#recentVerification.expiresAt)
      return Promise.resolve(this.#recentVerification.detection);
    this.#recentVerification = undefined;
    this.#verificationInFlight ??= this.#reverify().finally(() => (this.#verificationInFlight = undefined));
    return this.#verificationInFlight;
  }

  async #reverify(): Promise<AgenticCliDetection> {
    const detection = await this.#verify();
    if (detection.kind === "ready") {
      this.#recentVerification = {
        detection,
        expiresAt: this.#now() + AGENTIC_CLI_VERIFICATION_REUSE_WINDOW_MS,
      };
    }
    return detection;
  }

  /** Gives what may be started, whatever then comes of it. */
  consumeVerifiedCli(authorization: ReadyAgenticCli): string {
    if (!this.#open.delete(authorization)) throw new Error("WORKBENCH_CLI_UNVERIFIED");
    return authorization.executable;
  }
}
