import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopShellDependencies } from "../../main/dependencies.ts";
import type { DesktopApplicationIdentity } from "../../main/shell/applicationIdentity.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";

export type Mutable<Record> = { -readonly [Key in keyof Record]: Record[Key] };

/** Names what one start-up step makes for the steps after it. */
export interface ServiceToken<Value> {
  /** The failure of asking for it before it is there. */
  readonly absent: string;
  /** Never set: carries the value's type. */
  readonly value?: Value;
}

export const serviceToken = <Value>(absent: string): ServiceToken<Value> => ({ absent });

export type QuitStep = () => unknown;

/** What a quit does, in this order; every step is tried, whatever the others do. */
export interface QuitPlan {
  /** At the first request to quit, before anything drains. */
  readonly atOnce: QuitStep[];
  readonly host: QuitStep[];
  readonly workbench: QuitStep[];
  readonly realtime: QuitStep[];
  readonly cleanup: QuitStep[];
}

interface HostOptions {
  readonly shell: DesktopShell;
  readonly identity: DesktopApplicationIdentity;
  readonly environment: NodeJS.ProcessEnv;
  readonly platform: NodeJS.Platform;
  readonly repairSearchPath?: () => Promise<void>;
}

/** What the start-up steps share and fill in; one a process, alive until it ends. */
export class DesktopHost {
  readonly shell: DesktopShell;
  readonly identity: DesktopApplicationIdentity;
  readonly environment: NodeJS.ProcessEnv;
  /** The system that services are told they run on; `shell.application.platform` is the real one. */
  readonly platform: NodeJS.Platform;
  /** The services that the request table reaches; a step adds its own. */
  readonly services: Mutable<DesktopShellDependencies> = {} as Mutable<DesktopShellDependencies>;
  /** What goes over to whoever signs in next; a step adds its own. */
  readonly identityFollowers: IdentityFollower[] = [];
  readonly quit: QuitPlan = { atOnce: [], host: [], workbench: [], realtime: [], cleanup: [] };
  mainWindow: ShellWindow | undefined;
  /** Once true, no window is shown again. */
  quitRequested = false;
  /** An update's installer waits for this process, whose services it has stopped already. */
  windowsUpdateExitRequested = false;
  readonly #provided = new Map<ServiceToken<unknown>, unknown>();
  readonly #repairSearchPath: () => Promise<void>;
  #searchPath: Promise<void> | undefined;

  constructor({ shell, identity, environment, platform, repairSearchPath }: HostOptions) {
    this.shell = shell;
    this.identity = identity;
    this.environment = environment;
    this.platform = platform;
    this.#repairSearchPath = repairSearchPath ?? (() => Promise.resolve());
  }

  /**
   * Settles once `PATH` is the user's own. Whatever starts other programs waits for it. The first to ask
   * starts the user's login shell, which would take its time from the window's.
   */
  get searchPath(): Promise<void> {
    this.#searchPath ??= this.#repairSearchPath();
    return this.#searchPath;
  }

  provide<Value>(key: ServiceToken<Value>, value: Value): void {
    this.#provided.set(key, value);
  }

  /** What the step that makes it has provided; fails with the product's own code before that. */
  use<Value>(key: ServiceToken<Value>): Value {
    if (!this.#provided.has(key)) throw new Error(key.absent);
    return this.#provided.get(key) as Value;
  }

  find<Value>(key: ServiceToken<Value>): Value | undefined {
    return this.#provided.get(key) as Value | undefined;
  }
}

/**
 * One step of start-up. Steps run in the order of their list, each after the one before has ended.
 * A step fills the services that it builds, wires their events to the pages, and adds to the quit
 * plan what must end with them.
 */
export interface StartStep {
  readonly name: string;
  run(host: DesktopHost): void | Promise<void>;
  /** Records the failure and goes on; without it, a failure ends start-up. */
  readonly contain?: (failure: unknown) => void;
}
