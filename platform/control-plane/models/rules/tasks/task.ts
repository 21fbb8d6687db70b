import type { Locale } from "@corvane/localization/locales.ts";
import type { Say } from "../texts.ts";
import type { ToolKind, ToolValues } from "../toolbox.ts";

/** A tool that a task waits for. */
export interface Use {
  readonly kind: ToolKind;
  readonly values: ToolValues;
}

/**
 * A task asks for one tool after the other, gets what each has given, and returns what is said in the end.
 * It runs anew with every request, with all that the tools have given until then.
 */
export type Steps<Result = string> = Generator<Use, Result, string>;

export interface TaskContext {
  /** What the user has named. */
  readonly values: Readonly<Partial<Record<string, string>>>;
  /** Which of their words for a file they haven't set apart. */
  readonly loose: readonly string[];
  readonly say: Say;
  readonly locale: Locale;
  /** Meant where no file is named. */
  readonly recentFile: string | undefined;
}

export type Task = (context: TaskContext) => Steps | string;

/** Ends a task before it has done what was asked; the message says why. */
export class NotDone extends Error {}

/** A tool has failed; the message is what it said. */
export class ToolFailure extends Error {}

export function* use(kind: ToolKind, values: ToolValues): Steps {
  return yield { kind, values };
}

export function fileIn({ values, recentFile, say }: TaskContext): string {
  const file = values["file"] ?? recentFile;
  if (file === undefined) throw new NotDone(say("whichFile"));
  return file;
}
