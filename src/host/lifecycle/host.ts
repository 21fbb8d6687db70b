import path from "node:path";
import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopShellDependencies } from "../../main/dependencies.ts";
import type { DesktopApplicationIdentity } from "../../main/shell/applicationIdentity.ts";
import type { MemberDataRemoval, OwnerData } from "../ownerData/removal.ts";
import type { IdentityFollower } from "../requests/identityFollowers.ts";

export type Mutable<Record> = { -readonly [Key in keyof Record]: Record[Key] };

/** The key under which one start-up step provides a value to others. */
export interface ServiceToken<Value> {
  /** The error code for using it before it has been provided. */
  readonly absent: string;
  /** Never set; only carries the value's type. */
  readonly value?: Value;
}

export const serviceToken = <Value>(absent: string): ServiceToken<Value> => ({ absent });

export type QuitStep = () => unknown;

/** The stages of a quit, in order. Every step runs, even when an earlier one fails. */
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

/** The state that start-up steps share; one per process. */
export class DesktopHost {
  readonly shell: DesktopShell;
  readonly identity: DesktopApplicationIdentity;
  readonly environment: NodeJS.ProcessEnv;
  /** The platform reported to services; `shell.application.platform` is the real one. */
  readonly platform: NodeJS.Platform;
  /** The services that the request table reaches; a step adds its own. */
  readonly services: Mutable<DesktopShellDependencies> = {};
  /** Work that must follow a change of account or workspace; a step adds its own. */
  readonly identityFollowers: IdentityFollower[] = [];
  /** What goes from this computer with a deleted workspace or account; `memberFolder` adds to it. */
  readonly ownerData: OwnerData[] = [];
  /** What goes with a deleted conversation; a step adds its own. */
  readonly conversationData: ((sessionId: string) => unknown)[] = [];
  /** Loads code that every signed-in start needs before its workspace shows. It must start no work. */
  readonly preloads: (() => unknown)[] = [];
  readonly quit: QuitPlan = { atOnce: [], host: [], workbench: [], realtime: [], cleanup: [] };
  /** Settles once a starting window has drawn its workspace. Await it before background work that nobody asked for. */
  calm: Promise<void> = Promise.resolve();
  /** Called when a page shows a workspace or the login. */
  workspaceShown: () => void = () => undefined;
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
   * Settles once `PATH` is the user's own. Await it before starting another program. The first
   * caller starts the user's login shell, which would otherwise delay the window.
   */
  get searchPath(): Promise<void> {
    this.#searchPath ??= this.#repairSearchPath();
    return this.#searchPath;
  }

  /**
   * The place for what a domain keeps for members of workspaces: a folder or file below the application's data.
   * Nobody gets one without saying what of it goes with a deleted owner.
   */
  memberFolder(place: string, remove: MemberDataRemoval): string {
    const full = path.resolve(this.shell.application.paths.userData, place);
    this.ownerData.push((owner) => remove(owner, full));
    return full;
  }

  provide<Value>(key: ServiceToken<Value>, value: Value): void {
    this.#provided.set(key, value);
  }

  /** Returns the provided value, or throws the token's code when there is none yet. */
  use<Value>(key: ServiceToken<Value>): Value {
    if (!this.#provided.has(key)) throw new Error(key.absent);
    return this.#provided.get(key) as Value;
  }

  find<Value>(key: ServiceToken<Value>): Value | undefined {
    return this.#provided.get(key) as Value | undefined;
  }
}

/**
 * One step of start-up. It fills its keys of `host.services`, provides its tokens, connects its events to
 * the pages and adds its quit steps. Pages wait for all steps, so keep it small and load the service's
 * code with `lazy(() => import(…))`.
 */
export interface StartStep {
  readonly name: string;
  /** The domain steps that must have run before; the network and the signed-in session always have. */
  readonly after?: readonly StartStep[];
  /**
   * Runs only when the main window is open and its requests are being handled; "calm" is for what nobody has
   * asked for, and waits until the workspace has been drawn, too.
   */
  readonly afterWindow?: true | "calm";
  run(host: DesktopHost): void | Promise<void>;
  /** Records the error and lets start-up continue; without it, an error ends start-up. */
  readonly contain?: (failure: unknown) => void;
}
