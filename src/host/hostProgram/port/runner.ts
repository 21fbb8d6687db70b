/*
 * Runs single commands of the host program and builds the environment that its children get. A
 * command goes from detection through the environment and the choice of executor to the message in
 * the JSON answer; on failure, a code is taken from the output, recorded in the log and thrown.
 * The embedded worker uses the same environment, diagnostics and forced stop. Proxy variables are
 * state of the runner: they reach the children started after `prepareProxyEnvironment` has
 * resolved.
 */
import { appendFile, mkdir, rename, stat } from "node:fs/promises";
import path from "node:path";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  DEVICE_ACCESS_TOKEN,
  failureResponse,
  JSON_OUTPUT,
  messageResponse,
  PROGRAM_VARIABLES,
  WORKER_VARIABLES,
} from "@corvane/client-sdk/hostProgram/commandProtocol.ts";
import { WEB_SEARCH_VARIABLES } from "@corvane/client-sdk/modelProviders/webSearch.ts";
import { tryParse } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson, present } from "@corvane/client-sdk/validation/values.ts";
import { windowsProgram } from "@corvane/node/systemPrograms.ts";
import type { CliDetection } from "../../../main/hostProgram/hostPort.ts";
import { workspaceWebSearchEnvironment } from "../../modelGateway/webSearchEnvironment.ts";
import { LAUNCH_VARIABLES } from "../../processes/childEnvironment.ts";
import { isCleanAbsolutePath, type Environment } from "../../processes/searchPath.ts";
import { desktopHostCommandStartsBackgroundDaemon } from "./lifecycleRunner.ts";
import type { HostPortSettings } from "./options.ts";

export const CLI_UNAVAILABLE = "DESKTOP_HOST_CLI_UNAVAILABLE";

const DEFAULT_TIMEOUT_MS = 15_000;
export const STOP_TIMEOUT_MS = 30_000;
const MAX_OUTPUT_BYTES = 512 * 1024;
const MAX_LOG_BYTES = 1024 * 1024;

/**
 * Stripped from the inherited environment alone. A call can still pass them as its own variables,
 * which is how the embedded worker gets its token and owner pid.
 */
const NEVER_INHERITED = new Set<string>([
  ...WEB_SEARCH_VARIABLES,
  DEVICE_ACCESS_TOKEN,
  ...Object.values(WORKER_VARIABLES),
]);

const DETECTION_FAILURE_CODES = {
  missing: "DESKTOP_HOST_CLI_MISSING",
  "version-mismatch": "DESKTOP_HOST_CLI_VERSION_MISMATCH",
  unverified: "DESKTOP_HOST_CLI_UNVERIFIED",
};

interface CommandOptions {
  readonly variables?: Environment;
  readonly timeoutMs?: number;
  readonly configRoot?: string;
  /** Spares a second detection. */
  readonly detection?: CliDetection;
}

/** The envelope may follow lines of localised text. */
export function jsonMessage(stdout: string): string {
  const text = stdout.trim();
  // The whole text is tried first, for JSON that spans several lines, then the last line by
  // itself: of `ready\n{...}` the second candidate is `{...}`. Text without a line break gives the
  // same candidate twice, as `lastIndexOf` returns -1.
  for (const candidate of [text, text.slice(text.lastIndexOf("\n") + 1)]) {
    const response = tryParse(messageResponse, parseJson(candidate));
    if (response) return response.data.message;
  }
  throw new Error("DESKTOP_HOST_CLI_RESPONSE_INVALID");
}

export function desktopHostCliFailureCode(failure: unknown): string {
  const codeIn = (stream: string) =>
    tryParse(failureResponse, parseJson(String(failureField(failure, stream))))?.error.code;
  // A code on stderr wins over one on stdout. The failure's own message is not consulted, so an
  // executor's timeout without a readable answer in either stream ends as the general code.
  return codeIn("stderr") ?? codeIn("stdout") ?? "DESKTOP_HOST_CLI_COMMAND_FAILED";
}

export const resolveWindowsTaskkillExecutable = (environment: Environment): string =>
  windowsProgram("taskkill.exe", environment);

/** Runs the host program for one context. Its raw output never leaves this class; only codes do. */
export class HostProgramRunner {
  readonly settings: HostPortSettings;
  /** Holds the port's stage diagnostics and, in daemon mode, the daemon's log. */
  readonly daemonLog: string;
  #proxyEnvironment: Environment = {};

  constructor(settings: HostPortSettings) {
    this.settings = settings;
    this.daemonLog = path.join(settings.configRoot, "daemon.log");
  }

  async prepareProxyEnvironment(serverUrl: string): Promise<void> {
    // If the resolver rejects, the assignment does not happen and the variables of the previous
    // call stay in force.
    this.#proxyEnvironment = await this.settings.resolveProxyEnvironment(serverUrl);
  }

  webSearchEnvironment(workspaceId: string): Promise<Environment> {
    return workspaceWebSearchEnvironment(this.settings.workspaceWebSearchCredential, workspaceId);
  }

  /** The fixed variables come last, so that no call can override them. */
  childEnvironment(variables: Environment = {}, configRoot = this.settings.configRoot): Environment {
    const { environment, platform, agenticRuntimePath, agenticNode, executionSigningKeyFile } = this.settings;
    if (agenticRuntimePath !== undefined && !isCleanAbsolutePath(agenticRuntimePath, platform)) {
      throw new Error("DESKTOP_HOST_AGENTIC_RUNTIME_PATH_INVALID");
    }
    const node = typeof agenticNode === "string" ? { path: agenticNode } : agenticNode;
    // For a key in several layers the last one counts: the call's variables replace the proxy's,
    // and those replace inherited ones.
    return {
      ...Object.fromEntries(Object.entries(environment).filter(([key]) => !NEVER_INHERITED.has(key))),
      ...this.#proxyEnvironment,
      ...present(variables),
      ...present({
        [PROGRAM_VARIABLES.signingKeyFile]: executionSigningKeyFile,
        [PROGRAM_VARIABLES.agentRuntimePath]: agenticRuntimePath,
        [PROGRAM_VARIABLES.nodePath]: node.path,
        [PROGRAM_VARIABLES.nodeVersion]: node.version,
        [PROGRAM_VARIABLES.configDirectory]: configRoot,
      }),
      ...LAUNCH_VARIABLES,
    };
  }

  /** Runs `--output json daemon <subcommand>`. */
  daemon(subcommand: string, options?: CommandOptions): Promise<string> {
    return this.command([...JSON_OUTPUT, "daemon", subcommand], options);
  }

  /**
   * Resolves with the message of the answer. A command that exits normally still rejects if its
   * output holds no valid answer.
   */
  async command(commandLine: readonly string[], options: CommandOptions = {}): Promise<string> {
    const { cli, platform, execute, executeLifecycle } = this.settings;
    const detection = options.detection ?? (await cli.detect());
    if (detection.kind !== "ready") {
      // This explanation goes to the console; the log and the caller get nothing but codes.
      const reason =
        "message" in detection
          ? detection.message
          : `installed=${detection.installed} required=${detection.required}`;
      console.error("[desktop-host] 内置 CLI 不可用:", detection.kind, reason);
      await this.recordDetectionFailure(detection.kind);
      throw new Error(CLI_UNAVAILABLE);
    }
    const env = this.childEnvironment(options.variables, options.configRoot);
    // Commands that start a daemon on Windows need the executor that does not wait for pipes to
    // close.
    const run =
      platform === "win32" && desktopHostCommandStartsBackgroundDaemon(commandLine)
        ? executeLifecycle
        : execute;
    const limits = { timeout: options.timeoutMs ?? DEFAULT_TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES };
    const { stdout } = await run(detection.executable, [...commandLine], {
      ...limits,
      windowsHide: true,
      env,
    }).catch(async (failure: unknown) => {
      const code = desktopHostCliFailureCode(failure);
      console.error("[desktop-host] CLI 命令失败:", code);
      await this.recordDiagnostic("cli-command", code);
      // A new error without a cause, because the original one can carry the raw output.
      throw new Error(code);
    });
    return jsonMessage(stdout);
  }

  async forceStopWindowsDaemon(pid: number): Promise<void> {
    const { environment, execute } = this.settings;
    // `/T` includes the child processes and `/F` forces the end. A failure is swallowed, so a
    // caller that must know whether the process is gone has to watch for its exit, as the embedded
    // worker does.
    await execute(resolveWindowsTaskkillExecutable(environment), ["/PID", String(pid), "/T", "/F"], {
      timeout: DEFAULT_TIMEOUT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
      env: { ...environment },
    }).catch(() => undefined);
  }

  recordDetectionFailure(kind: keyof typeof DETECTION_FAILURE_CODES): Promise<void> {
    return this.recordDiagnostic("cli-detect", DETECTION_FAILURE_CODES[kind]);
  }

  async recordDiagnostic(stage: "cli-detect" | "cli-command", code: string, details = ""): Promise<void> {
    // Details with any other character, a line break for instance, are dropped whole, which keeps
    // an entry on one line. `pid=12 exitCode=0 signal=none` passes.
    const suffix = /^[\w=. -]+$/.test(details) ? ` ${details}` : "";
    const line = `${new Date().toISOString()} desktop-host stage=${stage} code=${code}${suffix}\n`;
    try {
      await mkdir(this.settings.configRoot, { recursive: true, mode: 0o700 });
      // A log that does not exist yet counts as empty, and the append below creates it.
      const size = await stat(this.daemonLog).then(
        (status) => status.size,
        () => 0,
      );
      // Above 1,048,576 bytes the log moves to `daemon.log.1`, replacing the one there, so a
      // single older log is kept. The size is tested before the append, and an entry may therefore
      // take the file past the limit.
      if (size > MAX_LOG_BYTES) await rename(this.daemonLog, `${this.daemonLog}.1`);
      await appendFile(this.daemonLog, line, { mode: 0o600 });
    } catch {
      // A diagnostic never replaces the failure that it reports.
    }
  }
}
