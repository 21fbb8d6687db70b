/*
 * Reduces a tool call's raw output to text that can be shown or counted. A result text comes from
 * plain output first, then from a text field of a JSON record, then from the fallback. The
 * directory listing builds on that text, while sanitizing is a separate step that callers apply
 * themselves.
 */
import { firstTextField, looksLikeJson, readJsonRecord } from "../text/embeddedJson.ts";
import {
  redactSecrets,
  shownRedaction,
  stripTerminalSequences,
  transcriptRedaction,
  type RedactionStyle,
} from "../text/redaction.ts";
import type { WorkbenchToolCall } from "../workbench/history.ts";

const MASK = "••••••••";
const style: RedactionStyle = {
  ...transcriptRedaction,
  mask: MASK,
  valueEnd: shownRedaction.valueEnd,
};

/** A terminal's text for display: no escape sequences, and credentials masked. */
export const sanitizeToolOutput = (text: string): string =>
  redactSecrets(stripTerminalSequences(text).replaceAll(transcriptRedaction.mask, MASK), style);

/**
 * Blank text becomes undefined rather than "", because the ?? chains move on to the next source
 * only then.
 */
const prose = (value: unknown) =>
  (typeof value === "string" && !looksLikeJson(value) && value.trim()) || undefined;

export const toolResultText = (output: unknown, fallbackText?: string): string | undefined =>
  prose(output) ??
  firstTextField(readJsonRecord(output), "text", "result", "output", "content") ??
  prose(fallbackText);

/** All that a call printed. Unlike a result text, it may be JSON. */
export const toolCallOutputText = ({ output, content }: WorkbenchToolCall): string | undefined =>
  toolResultText(output) ?? (content?.join("\n").trimEnd() || undefined);

export interface DirectoryListing {
  readonly items: readonly string[];
  readonly reported: boolean;
  readonly remaining: number;
  readonly total: number;
}

const MAX_LISTED = 12;
const EMPTY_LISTING = /^(?:(?:没有找到文件|目录为空)[。.]?|(?:no files?(?: found)?|empty directory)[.!]?)$/i;

/**
 * No text at all gives reported false, whereas a notice of emptiness gives reported true with no
 * items. Fifteen lines give 12 items, 3 remaining and a total of 15.
 */
export function directoryListingResult({ output, content }: WorkbenchToolCall): DirectoryListing {
  const text = toolResultText(output, content?.join("\n"));
  const lines =
    text === undefined || EMPTY_LISTING.test(text)
      ? []
      : text
          .split("\n")
          .map((line) => line.trim())
          .filter(Boolean);
  const items = lines.slice(0, MAX_LISTED);
  return { items, reported: text !== undefined, remaining: lines.length - items.length, total: lines.length };
}
