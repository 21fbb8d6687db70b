/*
 * Asks an MCP server for its tools and calls them, treating its answers as unchecked input: a
 * result of the wrong shape becomes a `PROTOCOL` failure. `listTools` gathers the raw descriptions
 * page by page, and `normalizeTool` turns one of them into a checked record. `isToolAllowed`
 * applies the configured lists to a tool's name, and `redactValues` takes known secrets out of a
 * value of any depth.
 */
import { MAX_MCP_TOOLS } from "@corvane/client-sdk/connectors/input.ts";
import type { McpTool, McpToolPaging } from "@corvane/client-sdk/connectors/records.ts";
import type { McpServerMeta } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { isRecord, isString, valueAt, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { McpFailure } from "./channel.ts";
import type { McpClient } from "./client.ts";

export const MAX_PAGES = 100;

const malformed = () => new McpFailure("PROTOCOL");

/** The tools as the server describes them. */
export async function listTools(
  client: McpClient,
  signal: AbortSignal,
  { cursor: first, singlePage }: McpToolPaging = {},
): Promise<{ tools: unknown[]; nextCursor?: string }> {
  let tools: unknown[] = [];
  const cursors = new Set<string>();
  let cursor = first;
  // The loop is bounded because a server could invent a new cursor for every page; running out of
  // pages is a failure, not a shortened list.
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const result = await client.request("tools/list", cursor ? { cursor } : {}, signal);
    if (!isRecord(result) || !Array.isArray(result["tools"])) throw malformed();
    tools = tools.concat(result["tools"]);
    if (tools.length > MAX_MCP_TOOLS) throw malformed();
    // A cursor that is missing, null or empty ends the list.
    const nextCursor = result["nextCursor"] ?? "";
    if (nextCursor === "") return { tools };
    // A repeated cursor would mean going round in circles. If each page answers "again", the first
    // adds it to `cursors` and the second fails. The comparison with `cursor` also covers the one
    // the caller gave, which is not in the set.
    if (!isString(nextCursor) || nextCursor === cursor || cursors.has(nextCursor)) throw malformed();
    if (singlePage) return { tools, nextCursor };
    cursors.add(nextCursor);
    cursor = nextCursor;
  }
  throw malformed();
}

export function normalizeTool(tool: unknown): McpTool {
  if (!isRecord(tool)) throw malformed();
  const { name, inputSchema } = tool;
  if (!isString(name) || !name || !isRecord(inputSchema)) throw malformed();
  const description = isString(tool["description"]) ? tool["description"] : "";
  // The first line that isn't blank, without its Markdown heading marks: "## Uses maps\nMore."
  // gives "Uses maps".
  const firstLine = /\S.*/.exec(description)?.[0].replace(/^#{1,6}\s+/, "");
  const titles = [tool["title"], valueAt(tool, "annotations", "title"), firstLine?.trim()];
  // Empty titles are passed over like missing ones, so the name, which is never empty here, is the
  // last resort.
  return { name, title: titles.filter(isString).find(Boolean) ?? name, description, inputSchema };
}

export function isToolAllowed(meta: McpServerMeta | undefined, name: string): boolean {
  const allowed = meta?.["corvane/allowedTools"] ?? [];
  // An empty or missing list of allowed tools allows all of them, and a disabled tool stays
  // disabled even if it is also allowed.
  return (!allowed.length || allowed.includes(name)) && !meta?.["corvane/disabledTools"]?.includes(name);
}

export interface ToolCallResult extends ValueRecord {
  readonly content: readonly unknown[];
}

/** `withoutContent` takes the place of content that the server has left out; without it, the result is malformed. */
export async function callServerTool(
  client: McpClient,
  name: string,
  input: object,
  signal: AbortSignal,
  withoutContent?: readonly unknown[],
): Promise<ToolCallResult> {
  const result = await client.request("tools/call", { name, arguments: input }, signal);
  if (!isRecord(result)) throw malformed();
  // The default replaces only `undefined`; content that is null still fails the check below.
  const { content = withoutContent } = result;
  if (!Array.isArray(content)) throw malformed();
  return { ...result, content };
}

/** A deep copy without the secrets, in its texts and in its keys. */
export function redactValues<Value>(value: Value, secrets: readonly string[]): Value {
  // Longer secrets go first: with "abc" and "abcdef", replacing "abc" first would leave "def"
  // readable. Empty ones must go, since `replaceAll` finds an empty text between all characters.
  const ordered = [...new Set(secrets)].filter(Boolean).sort((one, other) => other.length - one.length);
  // Without secrets the caller gets the same object back, not a copy.
  if (!ordered.length) return value;
  const redact = (text: string) =>
    ordered.reduce((result, secret) => result.replaceAll(secret, "[REDACTED]"), text);
  const copy = (each: unknown): unknown => {
    if (isString(each)) return redact(each);
    if (Array.isArray(each)) return each.map(copy);
    if (!isRecord(each)) return each;
    return Object.fromEntries(Object.entries(each).map(([key, member]) => [redact(key), copy(member)]));
  };
  return copy(value) as Value;
}
