import { shortenResult } from "../tools/shortenResult.ts";
import { createHash } from "node:crypto";
import type { McpServerRuntimeConfig } from "@corvane/client-sdk/connectors/runtimeConfig.ts";
import { connectionWord, connectionWordOf } from "@corvane/client-sdk/toolCalls/names.ts";
import { OWN_LOGINS_METHOD } from "@corvane/client-sdk/toolCalls/ownLogins.ts";
import { looksLikeJson } from "@corvane/client-sdk/text/embeddedJson.ts";
import {
  isRecord,
  isString,
  parseJson,
  toPlainText,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { McpFailure, problemOf, type McpProblem } from "@corvane/mcp/channel.ts";
import type { ToolCallResult } from "@corvane/mcp/tools.ts";
import * as z from "zod/mini";
import { callHost } from "../tools/callHost.ts";
import { showFilesHere } from "../tools/files/namedFile.ts";
import { withPictures } from "../tools/files/pictures.ts";
import { ToolFailure, type Tool, type ToolContext, type ToolResult } from "../tools/tool.ts";
import { MAX_RESULT_LENGTH } from "./builtin/servedTool.ts";
import type { McpConnection, ServerTool } from "./connection.ts";

/** Model providers refuse longer names. */
const MAX_NAME_LENGTH = 64;
const MAX_DESCRIPTION_LENGTH = 4_000;
/** Far above what servers have; the model gets the schemas of only a few of them at a time. */
const MAX_TOOLS_PER_SERVER = 2_000;
const SHOWN_END_LENGTH = 300;
const MAX_IMAGES = 4;

const digestOf = (text: string) => createHash("sha256").update(text).digest("hex").slice(0, 6);
const wordOf = (text: string) => text.replace(/[^A-Za-z0-9-]+/g, "_").replace(/^_|_$/g, "");

/** The first part of the names of each server's tools, different for every server. */
export function toolPrefixes(servers: readonly Pick<McpServerRuntimeConfig, "name" | "_meta">[]): string[] {
  const words = servers.map(({ name }) => connectionWord(name));
  return servers.map(({ name, _meta }, index) => {
    const word = words[index] ?? "";
    const isOnlyOne = words.indexOf(word) === words.lastIndexOf(word);
    return `mcp__${isOnlyOne ? word : connectionWordOf(name, _meta?.["corvane/connectorId"] ?? String(index))}__`;
  });
}

function nameOf(prefix: string, { name }: ServerTool): string {
  if (/^[\w-]+$/.test(name) && prefix.length + name.length <= MAX_NAME_LENGTH) return prefix + name;
  return `${(prefix + wordOf(name)).slice(0, MAX_NAME_LENGTH - 7)}_${digestOf(name)}`;
}

const UNREADABLE: Partial<Record<McpProblem, string>> = {
  PROTOCOL: "The server's result is malformed.",
  TOO_LARGE: "The server's result is too large to be read.",
};

/** `wasSent`: a tool has been called, and may have acted although nothing came back. */
export function connectorFailure(failure: unknown, wasSent = false): ToolFailure {
  if (failure instanceof ToolFailure) return failure;
  if (failure instanceof McpFailure && failure.problem === "REMOTE")
    return new ToolFailure("TOOL_CONNECTOR_FAILED", failure.detail?.slice(0, 2_000) ?? "The server refused.");
  const problem = problemOf(failure);
  const refusal = failure instanceof McpFailure ? failure.refusal : undefined;
  if (refusal === "SIGN_IN")
    return new ToolFailure("TOOL_CONNECTOR_SIGN_IN", "The server refused the connector's credentials.");
  if (problem === "TIMEOUT")
    return new ToolFailure(
      "TOOL_CONNECTOR_TIMEOUT",
      "The server didn't answer in time. It may have acted anyway.",
    );
  if (wasSent && refusal !== "SESSION" && refusal !== "UNREACHED") {
    const reason = UNREADABLE[problem] ?? "The connection to the server broke off.";
    return new ToolFailure("TOOL_CONNECTOR_INTERRUPTED", `${reason} It may have acted anyway.`);
  }
  if (refusal === "PROGRAM")
    return new ToolFailure("TOOL_CONNECTOR_NOT_STARTED", "The server's program could not be started.");
  return refusal === "EXIT"
    ? new ToolFailure("TOOL_CONNECTOR_ENDED", "The server's program ended before it had answered.")
    : new ToolFailure("TOOL_CONNECTOR_UNAVAILABLE", "The connection to the server failed.");
}

function textOf(item: unknown): string {
  const texts = [valueAt(item, "text"), valueAt(item, "resource", "text")];
  // A file that a server only refers to is known by its name; its address may be a mere number.
  const labels = ["type", "mimeType", "title", "name", "description", "uri"].map((key) => valueAt(item, key));
  return (
    texts.find(isString) ?? `[${[...labels, valueAt(item, "resource", "uri")].filter(isString).join(" ")}]`
  );
}

function pictureOf(item: unknown) {
  if (!isRecord(item) || item.type !== "image" || !isString(item.data)) return [];
  return [{ data: item.data, type: String(item.mimeType) }];
}

const MAX_COMPARED = 100;

const readJson = (text: string): unknown => (looksLikeJson(text) ? parseJson(text) : undefined);

const leavesOf = (value: unknown): unknown[] =>
  typeof value === "object" && value !== null ? Object.values(value).flatMap(leavesOf) : [value];

/** Servers should repeat their data as a text, but some only sum it up there. */
function isTold(data: ValueRecord, texts: readonly string[]): boolean {
  if (texts.some((text) => readJson(text) !== undefined)) return true;
  if (texts.every((text) => text === "")) return false;
  const values = leavesOf(data).filter((value) => typeof value === "number" || isString(value));
  // Many texts tell only the first of a long list.
  const compared = [...values.slice(0, MAX_COMPARED), ...values.slice(-MAX_COMPARED)];
  return compared.every((value) => texts.some((text) => text.includes(String(value))));
}

const hasList = (value: unknown): boolean =>
  Array.isArray(value) || (isRecord(value) && Object.values(value).some(hasList));

/** What no text names of all that isn't in a list. Nearly every text has a "2", and few have the next page's. */
function besideLists(data: ValueRecord, texts: readonly string[]): ValueRecord {
  // So many fields are a list, too, and looking for each takes long.
  if (Object.keys(data).length > MAX_COMPARED) return {};
  const isIn = (part: string) => texts.some((text) => text.includes(part));
  const fields = Object.entries(data).flatMap(([name, value]): [string, unknown][] => {
    if (isRecord(value)) {
      const inner = besideLists(value, texts);
      return Object.keys(inner).length > 0 ? [[name, inner]] : [];
    }
    const isNamed = isIn(JSON.stringify(name)) || (isString(value) && isIn(value));
    return Array.isArray(value) || value === null || isNamed ? [] : [[name, value]];
  });
  return Object.fromEntries(fields);
}

/** What the texts leave out, above all that a list goes on. */
function untold(data: unknown, texts: readonly string[]): string {
  if (!isRecord(data)) return "";
  if (!isTold(data, texts)) return JSON.stringify(data);
  const fields = hasList(data) ? besideLists(data, texts) : {};
  return Object.keys(fields).length > 0 ? JSON.stringify(fields) : "";
}

/** Of a long result also the end: there, many servers tell that their list goes on, and how. */
async function shortened(whole: string, { turn }: ToolContext): Promise<string> {
  const text = await shortenResult(turn.session, whole, MAX_RESULT_LENGTH);
  return text === whole ? text : `${text}\n[It ends with: …${whole.slice(-SHOWN_END_LENGTH).toWellFormed()}]`;
}

async function toResult(
  { content, structuredContent, isError }: ToolCallResult,
  context: ToolContext,
): Promise<ToolResult> {
  const texts = content.map(textOf);
  const whole =
    [texts.join("\n"), untold(structuredContent, texts)].filter(Boolean).join("\n") || "(no output)";
  const text = await shortened(whole, context);
  if (isError === true) throw new ToolFailure("TOOL_CONNECTOR_FAILED", text);
  const pictures = content.flatMap(pictureOf);
  const note =
    pictures.length > MAX_IMAGES ? `\n[You see the first ${MAX_IMAGES} of ${pictures.length} pictures.]` : "";
  return withPictures(text + note, pictures.slice(0, MAX_IMAGES), context);
}

/** What may be paths among the values of a call. */
const pathsIn = (value: unknown): string[] =>
  isString(value)
    ? /^[^\n]{1,1024}$/.test(value)
      ? [value]
      : []
    : isRecord(value) || Array.isArray(value)
      ? Object.values(value).flatMap(pathsIn)
      : [];

function connectorTool(connection: McpConnection, prefix: string, tool: ServerTool): Tool {
  const { name: serverName, _meta } = connection.server;
  // Some providers reject the `$schema` key, or an object without `properties`.
  const { $schema: _dialect, ...schema } = tool.inputSchema;
  return {
    name: nameOf(prefix, tool),
    connector: prefix,
    kind: "other",
    isReadOnly: tool.isReadOnly,
    isStep: true,
    readsFirst: true,
    sharesQuestion: true,
    description: `[${serverName}] ${tool.description || tool.title}`
      .slice(0, MAX_DESCRIPTION_LENGTH)
      .toWellFormed(),
    parameters: { properties: {}, ...schema, type: "object" },
    prepare(input) {
      if (!isRecord(input)) throw new ToolFailure("TOOL_INPUT_INVALID", "The input is not a JSON object.");
      const title = toPlainText(`${serverName}: ${tool.name.slice(0, 128)}`);
      return {
        title,
        input,
        async run(context) {
          // A server's claim that a tool only reads is no reason not to ask.
          const isApproved = _meta?.["corvane/autoApprove"]?.includes(tool.name);
          const isAsked = !isApproved && !context.turn.session.settings.cloud;
          const files = isAsked ? await showFilesHere(context, [...new Set(pathsIn(input))]) : undefined;
          const isAllowed = await context.permits.require(
            isApproved ? "change" : "connector",
            title,
            `${serverName} ${tool.name}`,
          );
          await files?.check();
          if (_meta?.["corvane/ownKey"])
            await callHost(context, OWN_LOGINS_METHOD, { isAllowed }, z.object({}));
          // Another call of this step may have ended the server.
          const wasSent = !connection.isClosed;
          const result = await connection.call(tool.name, input, context.signal).catch((failure: unknown) => {
            throw connectorFailure(failure, wasSent);
          });
          return toResult(result, context);
        },
      };
    },
  };
}

/** The server's tools as the model gets them. */
export function connectorTools(connection: McpConnection, prefix: string): Tool[] {
  const tools = connection.tools
    .slice(0, MAX_TOOLS_PER_SERVER)
    .map((each) => connectorTool(connection, prefix, each));
  // The first of a name counts.
  return [...new Map(tools.toReversed().map((tool) => [tool.name, tool])).values()].toReversed();
}
