import type { ComponentInstallation } from "./installer.ts";

export const progressStages = ["extract", "recognize", "generate", "verifying"] as const;

export interface EngineProgress {
  readonly stage: (typeof progressStages)[number];
  readonly completedFiles?: number;
  readonly totalFiles?: number;
  readonly completedImages?: number;
  readonly totalImages?: number;
  readonly completedPages?: number;
  readonly totalPages?: number;
}

export type EngineCommand = "selftest" | "validate-rules" | "preview" | "run-batch";

/** The last line that the engine printed: `ok` and `protocolVersion` 2 have been checked. */
export type EngineResult = Readonly<Record<string, unknown>>;

export interface EngineFileRun {
  /** Processes are never shared between two scopes. */
  readonly scope: string;
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: ((progress: EngineProgress) => void) | undefined;
  /** Awaited once the request's turn has come; a failure ends the request. */
  readonly beforeStart?: (() => Promise<void>) | undefined;
}

/** Runs an installed engine. Failures carry a stable code. */
export interface DesensitizationEngine {
  /** A process of its own for one command. */
  run(
    installation: ComponentInstallation,
    command: EngineCommand,
    input?: object,
    signal?: AbortSignal,
  ): Promise<EngineResult>;
  /** One request at a time to the process that keeps its models loaded. */
  runWarm(
    installation: ComponentInstallation,
    request: object,
    options: EngineFileRun,
  ): Promise<EngineResult>;
  /** Whether the warm process has nothing to do. */
  readonly idle: boolean;
  /** Cancels what is queued or running; resolves when the process has ended. */
  close(): Promise<void>;
}

const isAtLeast = ({ version }: Pick<ComponentInstallation, "version">, ...minimum: readonly number[]) => {
  const parts = version.split(".").map(Number);
  const different = minimum.findIndex((part, index) => part !== parts[index]);
  return different < 0 || (parts[different] ?? 0) > (minimum[different] ?? 0);
};

/** Has a process that stays, and goes on with a batch's replacements from call to call. */
export const supportsWarmEngine = (engine: Pick<ComponentInstallation, "version">) =>
  isAtLeast(engine, 0, 5, 0);
export const supportsEnginePrewarm = (engine: Pick<ComponentInstallation, "version">) =>
  isAtLeast(engine, 0, 5, 2);
/** Takes files that may hold pictures. */
export const supportsOcrSelection = (engine: Pick<ComponentInstallation, "version">) =>
  isAtLeast(engine, 0, 5, 7);
