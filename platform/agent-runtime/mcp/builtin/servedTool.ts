import { textParts } from "@corvane/client-sdk/text/shorten.ts";
import * as z from "zod/mini";
import type { ServedTool } from "@corvane/mcp/server.ts";
import { count, jsonSchemaOf, optional, parseInput, type Fields, type InputOf } from "../../tools/input.ts";

const WINDOW_LENGTH = 40_000;
/** An agent gets no more of any server's result. */
export const MAX_RESULT_LENGTH = 60_000;

interface Definition<Shape extends Fields> {
  readonly name: string;
  readonly description: string;
  readonly writes?: true;
  readonly fields: Shape;
  /** Anything but a string is sent as JSON. */
  run(input: InputOf<Shape>, signal: AbortSignal): unknown;
}

export function servedTool<Shape extends Fields>(definition: Definition<Shape>): ServedTool {
  const { name, description, writes, fields } = definition;
  const schema = z.object(fields);
  return {
    name,
    description,
    inputSchema: jsonSchemaOf(schema),
    annotations: { readOnlyHint: !writes },
    async call(value, signal) {
      const parsed = parseInput(schema, value);
      if ("error" in parsed) throw new Error(parsed.error);
      const result = await definition.run(parsed.input as InputOf<Shape>, signal);
      return typeof result === "string" ? result : JSON.stringify(result);
    },
  };
}

export const pageField = optional(count("Which part of a long text, from 1."));

export const pagesOf = (text: string): readonly string[] => textParts(text, WINDOW_LENGTH);

export function pageOf(text: string, page = 1): string {
  const pages = pagesOf(text);
  const part = (pages[page - 1] ?? "").toWellFormed();
  return pages.length > 1 ? `${part}\n[Page ${page} of ${pages.length}]` : part;
}
