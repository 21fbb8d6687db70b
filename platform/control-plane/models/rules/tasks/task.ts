import type { Locale } from "@corvane/localization/locales.ts";
import type { Translate } from "../texts.ts";
import type { ToolKind, ToolValues } from "../toolbox.ts";

/** A tool that a task waits for. */
export interface Use {
  readonly kind: ToolKind;
  readonly values: ToolValues;
}

/**
 * A task yields tool calls, receives their results, and returns the final reply. It is rerun on every request
 * with all tool results so far.
 */
export type Steps<Result = string> = Generator<Use, Result, string>;

export interface TaskContext {
  /** What the user has named. */
  readonly values: Readonly<Partial<Record<string, string>>>;
  /** Which of their words for a file they haven't set apart. */
  readonly loose: readonly string[];
  readonly translate: Translate;
  readonly locale: Locale;
  /** Meant where no file is named. */
  readonly recentFile: string | undefined;
}

export type Task = (context: TaskContext) => Steps | string;

/** Ends a task before it has done what was asked; the message says why. */
export class NotDone extends Error {}

/** A tool has failed; the message is its output. */
export class ToolFailure extends Error {}

export function* use(kind: ToolKind, values: ToolValues): Steps {
  return yield { kind, values };
}

export function fileIn({ values, recentFile, translate }: TaskContext): string {
  const file = values["file"] ?? recentFile;
  if (file === undefined) throw new NotDone(translate("whichFile"));
  return file;
}
