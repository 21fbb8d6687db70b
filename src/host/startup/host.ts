import type { DesktopShell, ShellWindow } from "../../../platform/desktop-shell/index.ts";
import type { DesktopShellDependencies } from "../../main/dependencies.ts";

/** What the start-up steps share and fill in; one a process, alive until it ends. */
export interface DesktopHost {
  readonly shell: DesktopShell;
  readonly environment: NodeJS.ProcessEnv;
  /** The system that services are told they run on; `shell.application.platform` is the real one. */
  readonly platform: NodeJS.Platform;
  /** The services that the request table reaches; a step adds its own. */
  readonly services: Mutable<DesktopShellDependencies>;
  readonly quit: QuitPlan;
  mainWindow: ShellWindow | undefined;
  /** Once true, no window is shown again. */
  quitRequested: boolean;
}

export type Mutable<Record> = { -readonly [Key in keyof Record]: Record[Key] };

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

/** One step of start-up. Steps run in the order of their list, each after the one before has ended. */
export interface StartStep {
  readonly name: string;
  run(host: DesktopHost): void | Promise<void>;
  /** Records the failure and goes on; without it, a failure ends start-up. */
  readonly contain?: (failure: unknown) => void;
}
