import { earlierLine } from "../text/earlierTexts.ts";

const MAX_NAMED_PEOPLE = 200;

/**
 * As a line among a chat's earlier messages. Asked who hasn't answered yet, an agent would take those who have written
 * for all.
 */
export function peopleLine(names: readonly string[]): string {
  const part = names.length > MAX_NAMED_PEOPLE ? `, the first ${MAX_NAMED_PEOPLE} of them` : "";
  return earlierLine(
    `The ${names.length} people in this chat, whether they have written or not${part}`,
    names.slice(0, MAX_NAMED_PEOPLE).join(", "),
  );
}

export const isPeopleLine = (line: string): boolean =>
  /^\{"from":"The \d+ people in this chat, whether/.test(line);
