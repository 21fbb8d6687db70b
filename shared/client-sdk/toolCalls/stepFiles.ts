import type { Locale, Translate } from "@corvane/localization";
import { createFormatter } from "@corvane/localization/intl.ts";
import { visibleText } from "../text/visibleText.ts";
import { isRecord, isString, present, valueAt } from "../validation/values.ts";
import type { ActionEntry } from "./actionCard.ts";
import { diffLines } from "./fileChanges.ts";

/** Under this key a call that asks has what is in the files that it names. No tool's own field is called so. */
export const NAMED_CONTENTS = "corvane/contents";

/** What can't be shown of a file. */
export interface UnshownContent {
  readonly size: number;
  readonly sha256: string;
}

/** What is in a file: its text, also with an earlier one that needn't be read again, or its size. */
export type NamedContent = string | number | UnshownContent | { readonly old: string; readonly new: string };

/** A file that a step names and uses as it is. */
export interface StepFile {
  readonly name: string;
  /** Its text, or its size where that can't be shown. */
  readonly content: string | number;
  /** Of one that can't be shown. */
  readonly sha256?: string | undefined;
  /** Whoever decides needs to read only what has changed since. */
  readonly known?: string | undefined;
}

export function readStepFiles(contents: unknown): StepFile[] {
  return Object.entries(isRecord(contents) ? contents : {}).map(([name, given]) => {
    const [known, text, sha256] = ["old", "new", "sha256"].map((key) => valueAt(given, key));
    if (isString(given) || isString(text))
      return present({
        name,
        content: isString(given) ? given : String(text),
        known: isString(known) ? known : undefined,
      });
    const size = Number(valueAt(given, "size") ?? given);
    return present({ name, content: size, sha256: isString(sha256) ? sha256 : undefined });
  });
}

/** What is to be read of a file; of one without changes the lines stay folded. */
export function stepFileEntry({ name, content, known }: StepFile, t: Translate, locale: Locale): ActionEntry {
  if (!isString(content)) {
    const size = createFormatter(locale).bytes(content);
    return { kind: "content", name, text: t("toolPermission.notShown", { size }) };
  }
  return known === undefined
    ? { kind: "content", name, text: content }
    : { kind: "changes", name, lines: diffLines(known, content) };
}

/** All that a step says and uses, for rules that look into it. */
export const textForRules = (target: string, files: readonly StepFile[]): string =>
  [
    target,
    ...files.map(({ name, content }) => visibleText(isString(content) ? `${name}:\n${content}` : name)),
  ].join("\n");
