/*
 * Runs one engine process to its end and turns what it printed into a result or into an Error
 * whose message is a stable code. While the process runs, its lines can be read for progress;
 * after it has ended, the whole output is parsed once more to find the answer, so the outcome
 * doesn't depend on whether anyone watched. On failure, a summary goes to a diagnostic file and to
 * the console before the error is thrown.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { desensitizationEngineErrorCode } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { EngineProgress, EngineResult } from "../../../main/desensitization/engine.ts";
import { executeProcess, type ProcessOptions, type ProcessOutcome } from "./childProcess.ts";
import { isEngineResult, readEngineProgress } from "./events.ts";
import { runtimeDiagnosticDetails } from "./runtimeProbe.ts";

export interface EngineProcessOptions extends ProcessOptions {
  readonly onProgress?: (progress: EngineProgress) => void;
  /** The file for the summary of a failure. */
  readonly diagnosticPath?: string;
}

/**
 * Gives undefined instead of throwing, which isRecord then turns down. Empty output becomes one
 * empty line and so ends without a result too.
 */
function parseLine(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

interface Answer {
  readonly result?: EngineResult;
  readonly errorCode?: string;
  readonly lastReportedStage: string;
}

/** One line that is no JSON object makes the whole answer invalid. */
function readAnswer(output: string): Answer {
  const events = output.trim().split(/\r?\n/).map(parseLine);
  let lastReportedStage = "initialize";
  let errorCode: string | undefined;
  for (const event of events) {
    // An event that is no valid progress keeps the stage before it, so an error event leaves the
    // stage in which the engine failed.
    lastReportedStage = readEngineProgress(event)?.stage ?? lastReportedStage;
    if (isRecord(event) && event["event"] === "error") {
      errorCode = desensitizationEngineErrorCode(event["code"]);
    }
  }
  const last = events.at(-1);
  // A result counts only as the last line. An error code is kept even when other lines were no
  // JSON, so it can still name the cause.
  return {
    lastReportedStage,
    ...(errorCode !== undefined && { errorCode }),
    ...(events.every(isRecord) && isEngineResult(last) && { result: last }),
  };
}

/** The installation's record of its last failure, without anything that the engine said about documents. */
async function writeEngineDiagnostic(
  { stderr = "" }: ProcessOutcome,
  summary: object,
  file = path.join(tmpdir(), "corvane-desensitization-engine.log"),
): Promise<void> {
  const details = runtimeDiagnosticDetails(stderr);
  try {
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    await writeFile(file, JSON.stringify({ schemaVersion: 1, ...summary, details }), { mode: 0o600 });
  } catch {
    // The failure itself matters more.
  }
}

/** Runs the engine for one command and gives its final result; fails with a stable code. */
export async function runEngineProcess(
  command: string,
  args: readonly string[],
  options: EngineProcessOptions = {},
): Promise<EngineResult> {
  const { onProgress, diagnostic, diagnosticPath } = options;
  const reportProgress = (line: string) => {
    const progress = readEngineProgress(parseLine(line));
    if (!progress) return;
    try {
      onProgress?.(progress);
    } catch {
      // Whoever watches must not end the work.
    }
  };
  const outcome = await executeProcess(command, args, options, onProgress && reportProgress);
  await diagnostic?.process(outcome);
  const { exitCode, signal, failure, error } = outcome;
  const { result, errorCode, lastReportedStage } = readAnswer(outcome.output);
  // The first cause present wins: the failure of the run itself, then the code that the engine
  // reported, then the exit code. A valid result from a process that exits with 1 is thus still
  // DESENSITIZATION_PROCESS_FAILED.
  const code =
    failure ??
    errorCode ??
    (exitCode !== 0
      ? "DESENSITIZATION_PROCESS_FAILED"
      : result
        ? undefined
        : "DESENSITIZATION_ENGINE_RESPONSE_INVALID");
  if (code === undefined && result) return result;
  const summary = { code, lastReportedStage, exitCode, signal };
  await writeEngineDiagnostic(outcome, summary, diagnosticPath);
  console.warn("[desensitization] 引擎执行失败", JSON.stringify(summary));
  throw new Error(code, { cause: error });
}
