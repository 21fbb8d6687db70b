import { UNSPACED } from "./wordEdges.ts";

/** The files and folders that people name by their whole paths. */

/**
 * How a path begins. Neither "and/or" nor the rest of a web address does so, and "/compact" is a command. Chinese and the
 * like touch it without a blank.
 */
const START = String.raw`(?<![\p{Script=Latin}\p{N}_.:/\\~@-])(?:file:///?|~[\\/]|[a-z]:[\\/]|\.\.[\\/]|\\\\(?=[^\s\\])|/(?=[^\s/:]+/))`;

/** On Windows, more can't be opened either. */
const MAX_LENGTH = 1_000;
const MAX_PATHS = 50;

/** Each with what follows it on its line: only its disk knows how far a name with blanks reaches. */
export function pathsIn(text: string): string[] {
  const starts = [...text.matchAll(new RegExp(START, "giu"))].slice(0, MAX_PATHS);
  return starts.map(({ index }) => /^.*/.exec(text.slice(index, index + MAX_LENGTH))?.[0] ?? "");
}

/** The same text, in which no path begins any more. */
export function withoutPaths(text: string): string {
  const changed = text.replace(new RegExp(START, "giu"), (start) => " ".repeat(start.length));
  // Behind the first stroke of "~//etc/hosts" begins another one.
  return changed === text ? text : withoutPaths(changed);
}

/** Behind a whole name: a mark, the end of a sentence, or a letter that needs no blank. */
const NAME_END = new RegExp(
  String.raw`^(?:$|[\s"'\x60<>|*?,;:!)\]}、。，；：！？（）“”‘’「」『』【】《》…${UNSPACED}]|\.+(?:\s|$))`,
);
const MAX_NAME_LENGTH = 255;

/** The names that a text may begin with, the longest first. */
export function namesAtStart(text: string): string[] {
  const ends = Array.from({ length: Math.min(text.length, MAX_NAME_LENGTH) }, (_, index) => index + 1);
  return ends
    .flatMap((end) => {
      const name = text.slice(0, end);
      return name === name.trimEnd() && NAME_END.test(text.slice(end)) ? name : [];
    })
    .toReversed();
}
