import { AsyncLocalStorage } from "node:async_hooks";
import { spawn, type ChildProcess, type SpawnOptions } from "node:child_process";
import { isDeepStrictEqual } from "node:util";
import { PROXY_VARIABLES } from "@corvane/web/proxyRules.ts";
import {
  CORVANE_END_CONNECTORS_METHOD,
  CORVANE_MEMORY_FORGOTTEN_METHOD,
  CORVANE_PROXY_CHANGED_METHOD,
  CORVANE_TIME_ZONE_CHANGED_METHOD,
} from "../../acp/protocol.ts";
import { ChannelRouting } from "./channelRouting.ts";
import { AgentRuntimeProcess, processFailure } from "./runtimeProcess.ts";
import { VirtualAcpProcess, type ChannelHost } from "./virtualAcpProcess.ts";

const DEFAULT_STARTUP_TIMEOUT_MS = 30_000;
const MAXIMUM_DIAGNOSTIC_BYTES = 65_536;
const PROXY_AGE_MS = 10_000;

type Variables = Readonly<Record<string, string | undefined>>;

export interface AgentRuntimeHostOptions {
  /** Runs the runtime's entry script. */
  readonly nodePath: string;
  readonly runtimePath: string;
  readonly cwd: string;
  readonly environment: Variables;
  /**
   * Finds the system's proxy, which `environment` goes before. It may take its time, and people change networks while
   * the runtime goes on: the runtime hears of it then.
   */
  readonly readProxy?: () => Promise<Variables>;
  readonly startupTimeoutMs?: number;
  readonly processFactory?: (
    command: string,
    values: readonly string[],
    options: SpawnOptions,
  ) => ChildProcess;
}

/**
 * The one agent runtime of this process, shared by all conversations: each has a channel of its own. It
 * runs from the first use until it is stopped or ends; the next use then restarts it.
 */
export class ShellAgentRuntimeHost implements ChannelHost {
  readonly #options: AgentRuntimeHostOptions;
  /** The runtime works for every account, so it belongs to none of the calls that may start it. */
  readonly #outsideAnyCall = AsyncLocalStorage.snapshot();
  readonly #routing = new ChannelRouting(() => {
    if (!this.#runtime) throw new Error("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
    return this.#runtime;
  });
  #runtime: AgentRuntimeProcess | undefined;
  #proxy: Variables = {};
  #proxyReadAt = -Infinity;
  #generation = 0;
  #nextChannelId = 1;
  #starting: Promise<void> | undefined;
  #stopping: Promise<void> | undefined;

  constructor(options: AgentRuntimeHostOptions) {
    this.#options = { ...options, environment: { ...options.environment } };
    void this.#followProxy();
  }

  start(): Promise<void> {
    if (this.#starting) return this.#starting;
    if (this.#runtime?.isUsable) return Promise.resolve();
    if (this.#stopping) return Promise.reject(new Error("WORKBENCH_RUNTIME_HOST_STOPPING"));
    this.#starting = this.#start().finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  async #start(): Promise<void> {
    // Two runtimes must not write to the same conversations.
    if (this.#runtime) await this.#runtime.ended;
    if (this.#stopping) throw new Error("WORKBENCH_RUNTIME_HOST_STOPPING");
    await this.#outsideAnyCall(() => this.#startProcess());
  }

  #spawn(): ChildProcess {
    const { nodePath, runtimePath, cwd, environment, processFactory = spawn } = this.#options;
    try {
      return processFactory(nodePath, [runtimePath, "acp", "--cwd", cwd], {
        cwd,
        // It leads a process group, so that what it starts can be ended with it.
        detached: process.platform !== "win32",
        windowsHide: true,
        stdio: "pipe",
        env: {
          ...this.#proxy,
          ...environment,
          CORVANE_DESKTOP_OWNER_PID: String(process.pid),
          CORVANE_EMBEDDED_AGENT_RUNTIME: "1",
        },
      });
    } catch (failure) {
      // Only some of the system's refusals come as an event.
      throw processFailure(failure as Error);
    }
  }

  async #startProcess(): Promise<void> {
    this.#generation += 1;
    const runtime = new AgentRuntimeProcess(this.#spawn(), this.#generation, {
      receive: (line) => this.#routing.routeRuntimeMessage(line),
      receiveDiagnostic: (bytes) => {
        const diagnostic = bytes.subarray(0, MAXIMUM_DIAGNOSTIC_BYTES);
        for (const channel of this.#routing.channels.values()) channel.receiveDiagnostic(diagnostic);
      },
      fail: (failure) => {
        for (const channel of this.#routing.channels.values()) channel.fail(failure);
      },
      end: (code, signal) => {
        this.#runtime = undefined;
        this.#finishChannels(code, signal);
      },
    });
    this.#runtime = runtime;
    await runtime.created(Math.max(1, this.#options.startupTimeoutMs ?? DEFAULT_STARTUP_TIMEOUT_MS));
  }

  #finishChannels(code: number | null, signal: NodeJS.Signals | null): void {
    for (const channel of this.#routing.clear()) channel.finish(code, signal);
  }

  async openChannel(): Promise<VirtualAcpProcess> {
    await this.start();
    if (this.#stopping || !this.#runtime?.isUsable) throw new Error("WORKBENCH_RUNTIME_HOST_UNAVAILABLE");
    const channel = new VirtualAcpProcess(this, this.#nextChannelId++);
    this.#routing.channels.set(channel.channelId, channel);
    void this.#followProxy();
    return channel;
  }

  async #followProxy(): Promise<void> {
    const { environment, readProxy } = this.#options;
    if (!readProxy || performance.now() - this.#proxyReadAt < PROXY_AGE_MS) return;
    this.#proxyReadAt = performance.now();
    const proxy = await readProxy();
    if (isDeepStrictEqual(proxy, this.#proxy)) return;
    this.#proxy = proxy;
    const variables = PROXY_VARIABLES.map((name) => [name, environment[name] ?? proxy[name]]);
    try {
      this.#notify(CORVANE_PROXY_CHANGED_METHOD, { variables: Object.fromEntries(variables) });
    } catch {
      // It is just ending, and the next one begins with them.
    }
  }

  /** Ends the connectors that conversations hold between their turns: those of one session, or all. */
  endConnectors(sessionId?: string): void {
    this.#notify(CORVANE_END_CONNECTORS_METHOD, { sessionId });
  }

  /** A runtime that starts later finds the new one by itself. */
  followTimeZone(timeZone: string): void {
    this.#notify(CORVANE_TIME_ZONE_CHANGED_METHOD, { timeZone });
  }

  /** Takes these facts about the user out of all open conversations. */
  forgetMemory(factIds: readonly string[]): void {
    this.#notify(CORVANE_MEMORY_FORGOTTEN_METHOD, { factIds });
  }

  #notify(method: string, params: object): void {
    if (this.#runtime?.isUsable) this.#runtime.send(JSON.stringify({ jsonrpc: "2.0", method, params }));
  }

  /** Ends the runtime with everything that it has started, and with it every channel. */
  stop(): Promise<void> {
    this.#stopping ??= this.#stop().finally(() => (this.#stopping = undefined));
    return this.#stopping;
  }

  async #stop(): Promise<void> {
    if (this.#runtime) await this.#runtime.stop();
    else this.#finishChannels(0, null);
  }

  write(channel: VirtualAcpProcess, text: string): void {
    if (!this.#routing.channels.has(channel.channelId)) throw new Error("WORKBENCH_RUNTIME_CHANNEL_CLOSED");
    channel.appendInput(text, (line) => this.#routing.forwardChannelLine(channel, line));
  }

  closeChannel(channel: VirtualAcpProcess): void {
    if (this.#routing.close(channel)) channel.finish(0, null);
  }

  /**
   * A channel that can't be wound down may leave tools at work that nobody knows of. Ending the whole
   * runtime is the only safe way out; the other conversations go on as soon as they are opened again.
   */
  terminate(): void {
    void this.#runtime?.stop();
  }
}
