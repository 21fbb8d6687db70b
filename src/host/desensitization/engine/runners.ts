import { mkdir } from "node:fs/promises";
import {
  supportsWarmEngine,
  type EngineCommand,
  type EngineProgress,
  type EngineResult,
} from "../../../main/desensitization/engine.ts";
import type { ComponentInstallation } from "../../../main/desensitization/installer.ts";
import type { EngineEnvironment, ProcessRecorder } from "./childProcess.ts";
import { runEngineProcess } from "./engineProcess.ts";
import { runtimeRequirementsScript } from "./runtimeProbe.ts";
import type { DesensitizationWorker, WorkerRunOptions } from "./worker.ts";

const COMMAND_TIMEOUT_MS = 15 * 60_000;

/** Nothing else of the host's environment reaches the engine, such as the keys of model vendors. */
const INHERITED_VARIABLES = [
  "PATH",
  "HOME",
  "USERPROFILE",
  "APPDATA",
  "LOCALAPPDATA",
  "SystemRoot",
  "WINDIR",
  "TEMP",
  "TMP",
  "TMPDIR",
  "LANG",
  "LC_ALL",
];

const OFFLINE = {
  PYTHONNOUSERSITE: "1",
  HF_HUB_OFFLINE: "1",
  TRANSFORMERS_OFFLINE: "1",
  TOKENIZERS_PARALLELISM: "false",
};

/** The part of an installation's record that the engine's processes write to. */
export interface EngineDiagnostic extends ProcessRecorder {
  /** Names the folder in which the engine itself adds lines. */
  readonly environment: EngineEnvironment;
}

/** What the host's environment gives, with the installation's own temporary folder. */
export function engineEnvironment({
  temporary,
}: Pick<ComponentInstallation, "temporary">): EngineEnvironment {
  const inherited = INHERITED_VARIABLES.flatMap((name) => {
    const value = process.env[name];
    return value === undefined ? [] : [[name, value]];
  });
  return { ...Object.fromEntries(inherited), TEMP: temporary, TMP: temporary, TMPDIR: temporary };
}

function engineArguments(
  { directory, resources }: Pick<ComponentInstallation, "directory" | "resources">,
  command: string,
): string[] {
  if (!resources) throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  return ["-I", "-B", `${directory}/cli.py`, command, "--resources", resources];
}

const createTemporary = ({ temporary }: ComponentInstallation) =>
  mkdir(temporary, { recursive: true, mode: 0o700 });

/** Starts the engine for one command. */
export async function runEngine(
  installation: ComponentInstallation,
  command: EngineCommand,
  input?: object,
  signal?: AbortSignal,
  onProgress?: (progress: EngineProgress) => void,
  diagnostic?: EngineDiagnostic,
): Promise<EngineResult> {
  const args = engineArguments(installation, command);
  await createTemporary(installation);
  return runEngineProcess(installation.python, args, {
    env: { ...engineEnvironment(installation), ...diagnostic?.environment, ...OFFLINE },
    diagnosticPath: installation.diagnostic,
    // A batch takes as long as its user waits.
    ...(command !== "run-batch" && { timeoutMs: COMMAND_TIMEOUT_MS }),
    ...(input && { input: `${JSON.stringify(input)}\n` }),
    ...(signal && { signal }),
    ...(onProgress && { onProgress }),
    ...(diagnostic && { diagnostic }),
  });
}

export interface WarmRunOptions extends Pick<WorkerRunOptions, "signal" | "onProgress" | "beforeStart"> {
  /** Two scopes never share a process. */
  readonly scope: string;
}

/** Has the warm process work on files; an older engine gets a process of its own for each request. */
export async function runWarmEngine(
  worker: DesensitizationWorker,
  installation: ComponentInstallation,
  request: object,
  { scope, signal, onProgress, beforeStart }: WarmRunOptions,
): Promise<EngineResult> {
  if (!supportsWarmEngine(installation)) {
    await beforeStart?.();
    return runEngine(installation, "run-batch", request, signal, onProgress);
  }
  const { directory, python, version, identity } = installation;
  const args = engineArguments(installation, "serve");
  await createTemporary(installation);
  return worker.run(python, args, request, {
    key: JSON.stringify([scope, directory, python, version, identity]),
    env: { ...engineEnvironment(installation), ...OFFLINE },
    signal,
    onProgress,
    beforeStart,
  });
}

const PROBE_CODES = [
  "DESENSITIZATION_PATH_TOO_LONG",
  "DESENSITIZATION_PATH_UNAVAILABLE",
  "DESENSITIZATION_RUNTIME_IMPORT_FAILED",
];

/** Proves that a combination of interpreter and engine package works here, before it is activated. */
export async function verifyRuntimeRequirements(
  installation: ComponentInstallation,
  engine: { readonly manifest: { readonly runtimeRequirements: object } },
  signal?: AbortSignal,
  diagnostic?: EngineDiagnostic,
): Promise<void> {
  const requirements = JSON.stringify(engine.manifest.runtimeRequirements);
  const target = `${process.platform}-${process.arch}`;
  const args = ["-I", "-B", "-c", runtimeRequirementsScript, requirements, target, installation.resources];
  try {
    const { verified } = await runEngineProcess(installation.python, args, {
      env: { ...engineEnvironment(installation), ...diagnostic?.environment },
      diagnosticPath: installation.diagnostic,
      ...(signal && { signal }),
      ...(diagnostic && { diagnostic }),
    });
    if (verified !== true) throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  } catch (error) {
    if (signal?.aborted) throw new Error("DESENSITIZATION_PROCESS_CANCELLED", { cause: error });
    if (error instanceof Error && PROBE_CODES.includes(error.message)) throw error;
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED", { cause: error });
  }
}
