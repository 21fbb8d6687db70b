import type { ResourceDelta, ToolKind } from "../protocol/updates.ts";
import type { Turn, TurnEnd } from "../sessions/turn.ts";
import type { Words } from "../texts/words.ts";
import type { Permits } from "./permits.ts";
import { readInput, schemaOf, type Fields, type InputOf } from "./input.ts";

/** What a tool works with beside its input. */
export interface ToolContext {
  readonly turn: Turn;
  readonly signal: AbortSignal;
  readonly words: Words;
  readonly permits: Permits;
  /** Shows what has come so far. */
  readonly show: (text: string) => void;
}

export interface ToolResult {
  /** For the model. */
  readonly text: string;
  /** Pictures for a model that sees, as data addresses. */
  readonly images?: readonly string[];
  /** For the user, where the model's text isn't what they want to see. */
  readonly shown?: string;
  /** For the client, where it wants another form of the input than the model gave. */
  readonly shownInput?: unknown;
  readonly resources?: ResourceDelta;
  /** The turn ends with this tool, and with these words. */
  readonly end?: TurnEnd;
  readonly closing?: string;
  readonly awaitsUser?: true;
}

/** A failure that the model can do something about; its text is for the model. */
export class ToolFailure extends Error {
  /** For the user, where the model's text isn't what they want to see. */
  readonly shown: string;

  constructor(message: string, shown = message) {
    super(message);
    this.shown = shown;
  }
}

/** Why a file or folder can't be worked with. */
export function fileFailure(name: string, failure: unknown): ToolFailure {
  const { code } = failure as NodeJS.ErrnoException;
  return new ToolFailure(code === "ENOENT" ? `There is no ${name}.` : `${name}: ${code}`);
}

interface ToolParts<Described extends Fields> {
  readonly name: string;
  readonly kind: ToolKind;
  /** Whether it only looks. Others aren't there while a plan is made. */
  readonly isReading: boolean;
  readonly description: string;
  readonly fields: Described;
  title(input: InputOf<Described>, words: Words): string;
  run(input: InputOf<Described>, context: ToolContext): Promise<ToolResult>;
}

interface PreparedTool {
  readonly title: string;
  readonly run: (context: ToolContext) => Promise<ToolResult>;
}

export interface Tool {
  readonly name: string;
  readonly kind: ToolKind;
  readonly isReading: boolean;
  readonly description: string;
  readonly parameters: object;
  /** Reads an input and gives what the tool will do with it. */
  prepare(input: unknown, words: Words): PreparedTool;
}

export function defineTool<const Described extends Fields>(parts: ToolParts<Described>): Tool {
  const { name, kind, isReading, description, fields } = parts;
  return {
    name,
    kind,
    isReading,
    description,
    parameters: schemaOf(fields),
    prepare(value, words) {
      const input = readInput(fields, value);
      return { title: parts.title(input, words), run: (context) => parts.run(input, context) };
    },
  };
}
