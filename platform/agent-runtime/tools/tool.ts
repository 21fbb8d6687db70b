import * as z from "zod/mini";
import type { ToolFailureCode } from "@corvane/client-sdk/workbench/toolFailures.ts";
import { WebFailure } from "@corvane/web/failure.ts";
import type { ResourceDelta, ToolKind, ToolReport } from "../protocol/updates.ts";
import type { Session } from "../sessions/session.ts";
import type { Turn, TurnEnd } from "../sessions/turn.ts";
import type { Translate } from "../texts/messages.ts";
import { jsonSchemaOf, parseInput, type Fields, type InputOf } from "./input.ts";
import type { Permits } from "./permits.ts";

export interface ToolContext {
  readonly turn: Turn;
  /** Whose question it is, if it isn't that of the turn's agent. */
  readonly asker?: Session;
  readonly signal: AbortSignal;
  readonly translate: Translate;
  readonly permits: Permits;
  /** Reports progress while the tool runs. */
  readonly report: (progress: Pick<ToolReport, "text" | "resources" | "input" | "squadRouting">) => void;
}

export interface ToolResult {
  /** For the model. */
  readonly text: string;
  /** Data URLs, for a model with vision. */
  readonly images?: readonly string[];
  /** For the user, instead of `text`. */
  readonly shown?: string;
  /** Replaces the model's input in the transcript. */
  readonly shownInput?: unknown;
  /** Structured output for the transcript, such as `previewPaths`. */
  readonly output?: object;
  readonly resources?: ResourceDelta;
  /** The execution that has done a delegated task. */
  readonly attemptId?: string;
  /** Ends the turn, with `closing` as its final answer. */
  readonly end?: TurnEnd;
  readonly closing?: string;
  readonly awaitsUser?: true;
}

/** The message is for the model; the user sees the code's localised text. */
export class ToolFailure extends Error {
  readonly code: ToolFailureCode;
  readonly hostCode: string | undefined;

  constructor(code: ToolFailureCode, message: string, hostCode?: string) {
    super(message);
    this.code = code;
    this.hostCode = hostCode;
  }
}

const SYSTEM_FAILURES = new Map<string, ToolFailureCode>([
  ["EACCES", "TOOL_ACCESS_DENIED"],
  ["EDQUOT", "TOOL_DISK_FULL"],
  ["EISDIR", "TOOL_NOT_A_FILE"],
  ["ENOENT", "TOOL_FILE_NOT_FOUND"],
  ["ENOSPC", "TOOL_DISK_FULL"],
  ["EPERM", "TOOL_ACCESS_DENIED"],
  ["EROFS", "TOOL_ACCESS_DENIED"],
]);

export function toToolFailure(failure: unknown): ToolFailure {
  if (failure instanceof ToolFailure) return failure;
  if (failure instanceof WebFailure) return new ToolFailure(`TOOL_${failure.code}`, failure.message);
  const { code, message } = failure as NodeJS.ErrnoException;
  return new ToolFailure(
    SYSTEM_FAILURES.get(code ?? "") ?? "TOOL_FAILED",
    typeof code === "string" ? `It failed: ${code}` : message,
  );
}

export function fileFailure(name: string, failure: unknown): ToolFailure {
  const { code } = failure as NodeJS.ErrnoException;
  return new ToolFailure(
    toToolFailure(failure).code,
    code === "ENOENT" ? `There is no ${name}.` : `${name}: ${code}`,
  );
}

interface ToolHeader {
  readonly name: string;
  readonly kind: ToolKind;
  /** Only read-only tools are offered in mode PLAN. */
  readonly isReadOnly: boolean;
  readonly description: string;
  /** False for what only plans, finds tools, asks the user or ends the work: the workspace's rules leave it alone. */
  readonly isStep?: boolean;
  /**
   * It reads what the call names before anybody is asked, so that they are asked once, with all of it. It must call
   * `permits.require` or `permits.check` before it does anything.
   */
  readonly readsFirst?: true;
  /** Several such calls of one answer take one question. */
  readonly sharesQuestion?: true;
}

interface ToolDefinition<Shape extends Fields> extends ToolHeader {
  readonly fields: Shape;
  title(input: InputOf<Shape>, translate: Translate): string;
  run(input: InputOf<Shape>, context: ToolContext): Promise<ToolResult>;
}

export interface PreparedTool {
  readonly title: string;
  /** All that `run` gets of the model's input. */
  readonly input: unknown;
  readonly run: (context: ToolContext) => Promise<ToolResult>;
}

export interface Tool extends ToolHeader {
  readonly isStep: boolean;
  /** The connector that serves it. */
  readonly connector?: string;
  /** A JSON schema. */
  readonly parameters: object;
  /** Validates the model's input. */
  prepare(input: unknown, translate: Translate): PreparedTool;
}

/** All of a tool but its work, for one that is carried out in more than one place. */
export const describeTool = <Shape extends Fields>(header: Omit<ToolDefinition<Shape>, "run">) => header;

export function defineTool<Shape extends Fields>(definition: ToolDefinition<Shape>): Tool {
  const {
    name,
    kind,
    isReadOnly,
    description,
    isStep = true,
    readsFirst,
    sharesQuestion,
    fields,
  } = definition;
  const schema = z.object(fields);
  let parameters: object | undefined;
  return {
    name,
    kind,
    isReadOnly,
    description,
    isStep,
    ...(readsFirst && { readsFirst }),
    ...(sharesQuestion && { sharesQuestion }),
    get parameters() {
      return (parameters ??= jsonSchemaOf(schema));
    },
    prepare(value, translate) {
      const parsed = parseInput(schema, value);
      if ("error" in parsed) throw new ToolFailure("TOOL_INPUT_INVALID", parsed.error);
      const input = parsed.input as InputOf<Shape>;
      return {
        title: definition.title(input, translate),
        input,
        run: (context) => definition.run(input, context),
      };
    },
  };
}
