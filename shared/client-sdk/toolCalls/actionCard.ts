import { visibleText } from "../text/visibleText.ts";
import type { DiffLine } from "./fileChanges.ts";

/** One part of what happens after a yes, whole. */
export type ActionEntry =
  | { readonly kind: "command"; readonly text: string }
  /** Of the named file, unless the question names it. */
  | { readonly kind: "changes"; readonly name?: string; readonly lines: readonly DiffLine[] }
  /** What others will read, such as a message. */
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "file"; readonly path: string }
  /** What a file holds that the call names only by its path, link or id. */
  | { readonly kind: "content"; readonly name: string; readonly text: string }
  | { readonly kind: "address"; readonly url: string }
  | { readonly kind: "field"; readonly label: string; readonly value: string }
  | { readonly kind: "table"; readonly rows: readonly (readonly string[])[] };

/** Who reads what comes of an act: only whoever asked, or all who see the task or the chat. Undefined where nobody knows. */
export type ActionReaders = "own" | "task" | "chat" | undefined;

/**
 * What a card shows that asks for a click. Its words are the product's own: texts of models, forms and
 * colleagues give the question names only, and stand whole among the entries.
 */
export interface ActionCard {
  /** The act, its object and the number that matters: "Approve Chen Jing's claim for ¥2,269.00?" */
  readonly question: string;
  /** Where or in whose name it happens, and how far a yes reaches. Who asks is added by the card. */
  readonly context?: readonly string[];
  /** Sentences of the entries that try to influence the decision. */
  readonly attempts?: readonly string[];
  /** All that will happen. */
  readonly entries: readonly ActionEntry[];
  /** The button that says yes: "Run", "Approve ¥2,269.00". */
  readonly act: string;
  /** The button that says no, unless it is "Deny": for somebody's request that would read as rejecting it. */
  readonly refuse?: string;
  /** The to-do that is decided on, for a closer look. */
  readonly todoId?: string;
}

const CHANGE_MARKS = { added: "+ ", removed: "- ", kept: "  " } as const;

function entryText(entry: ActionEntry): string {
  switch (entry.kind) {
    case "changes":
      return [
        ...(entry.name === undefined ? [] : [`${entry.name}:`]),
        ...entry.lines.map(({ change, text }) => CHANGE_MARKS[change] + text),
      ].join("\n");
    case "file":
      return entry.path;
    case "address":
      return entry.url;
    case "content":
      return `${entry.name}:\n${entry.text}`;
    case "field":
      return `${entry.label}: ${entry.value}`;
    case "table":
      return entry.rows.map((row) => row.join(" | ")).join("\n");
    case "command":
    case "text":
      return entry.text;
  }
}

const LONG_GAP = /\s{40,}/g;

const wholeText = (parts: readonly string[]): string =>
  visibleText(parts.filter(Boolean).join("\n")).replace(LONG_GAP, "\n");

/** All that will happen, for where there is no card. */
export const actionEntriesText = (entries: readonly ActionEntry[]): string =>
  wholeText(entries.map(entryText));

/** All that a card shows, for where there is none. */
export const actionCardText = ({ question, context = [], entries }: ActionCard): string =>
  wholeText([question, context.join(" · "), ...entries.map(entryText)]);
