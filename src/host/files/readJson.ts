import { readFile } from "node:fs/promises";
import { tryParse, type Schema } from "@corvane/client-sdk/validation/parse.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";

/** Nothing for a file that is missing, unreadable or of another shape. */
export async function readJsonFile<Value>(file: string, schema: Schema<Value>): Promise<Value | undefined> {
  const text = await readFile(file, "utf8").catch(() => "");
  return tryParse(schema, parseJson(text));
}
