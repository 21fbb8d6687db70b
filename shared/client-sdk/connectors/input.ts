/*
 * Turns an unknown value into connector input, or throws an error whose message is a code. The
 * schema comes first and settles each field's shape and length. The checks after it compare fields
 * with one another and with the catalog entry: the command, then the key names, then the required
 * values and the WeCom address. They run in that order, so input with several faults gets the code
 * of the first.
 */
import * as z from "zod/mini";
import { environmentKeyPattern, MCP_TRANSPORTS, secretReferencePattern } from "../agents/workers.ts";
import { parse, withCode } from "../validation/parse.ts";
import { boundedString, integer, line, list } from "../validation/schemas.ts";
import { present } from "../validation/values.ts";
import { builtinMcpId, findMcpCatalogDefinition, isWecomMcpEndpointUrl } from "./catalog.ts";
import type { McpConnectorInput } from "./records.ts";

export const MIN_MCP_TIMEOUT_MS = 1000;
export const MAX_MCP_TIMEOUT_MS = 900_000;
export const DEFAULT_MCP_TIMEOUT_MS = 30_000;
export const MAX_MCP_VALUE_LENGTH = 8192;
export const MAX_MCP_TOOLS = 10_000;
const MAX_VALUES = 50;

const COMMAND_INVALID = "RUDUZOROR_MCP_COMMAND_INVALID";
const ENVIRONMENT_INVALID = "RUDUZOROR_MCP_ENVIRONMENT_INVALID";
/**
 * The characters HTTP allows in a header name: "X-Api-Key" passes, while a space or a colon fails.
 */
export const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]{1,128}$/;

export const hasLineBreakOrNul = (value: string): boolean => /[\r\n]/.test(value) || value.includes("\0");

/**
 * Both limits are included, and fractions are refused: 1000 and 900000 pass, 999 and 1000.5 don't.
 */
export const isMcpTimeout = (milliseconds: number): boolean =>
  Number.isInteger(milliseconds) && milliseconds >= MIN_MCP_TIMEOUT_MS && milliseconds <= MAX_MCP_TIMEOUT_MS;

const inputSchema = z.lazy(() => {
  // Such a value may be sent as a request header, where a line break would begin a header of its
  // own. An empty text is refused too.
  const oneLine = (max: number) => boundedString(max, 1).check(z.refine((text) => !hasLineBreakOrNul(text)));
  const toolNames = z.optional(list(boundedString(256, 1), MAX_MCP_TOOLS));
  return z.object({
    name: withCode(line(80), "RUDUZOROR_MCP_NAME_INVALID"),
    catalogId: z.optional(z.string().check(z.regex(/^[a-z0-9-]{1,80}$/))),
    transport: z.enum(MCP_TRANSPORTS),
    command: withCode(line(1000), COMMAND_INVALID),
    arguments: withCode(list(boundedString(2000, 1), 128), "RUDUZOROR_MCP_ARGUMENTS_INVALID"),
    environmentReferences: withCode(
      z.record(z.string(), z.string().check(z.regex(secretReferencePattern))),
      ENVIRONMENT_INVALID,
    ),
    timeoutMs: withCode(integer(MIN_MCP_TIMEOUT_MS, MAX_MCP_TIMEOUT_MS), "RUDUZOROR_MCP_TIMEOUT_INVALID"),
    disabled: z.optional(z.boolean()),
    disabledTools: toolNames,
    autoApprove: toolNames,
    literalHeaders: z.optional(z.boolean()),
    configurationValues: z.optional(
      withCode(z.record(z.string(), oneLine(MAX_MCP_VALUE_LENGTH)), ENVIRONMENT_INVALID),
    ),
  });
});

function hasValidCommand({ command, transport, catalogId }: McpConnectorInput): boolean {
  // A built-in server's command must come with its own catalog id. Without one, or with another's,
  // it is refused whatever the transport.
  const builtinId = builtinMcpId(command);
  if (builtinId !== undefined) return builtinId === catalogId;
  // A catalog entry's name and icon must not stand for another address.
  if (command !== (findMcpCatalogDefinition(catalogId)?.command ?? command)) return false;
  if (transport === "STDIO") return true;
  // `URL.parse` gives null for a malformed address instead of throwing, so the caller can answer
  // with its own code.
  const url = URL.parse(command);
  return url !== null && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

function hasValidKeys(input: McpConnectorInput, keys: readonly string[]): boolean {
  const definition = findMcpCatalogDefinition(input.catalogId);
  // Any other variable, such as NODE_OPTIONS, could make a built-in server run foreign code.
  if (definition || builtinMcpId(input.command) !== undefined)
    return keys.every((key) => definition?.fields.some((field) => field.key === key));
  // Keys are header names only for a remote server. For a program they become environment
  // variables, so the flag has no effect there.
  const pattern = input.literalHeaders && input.transport !== "STDIO" ? HEADER_NAME : environmentKeyPattern;
  return keys.length <= MAX_VALUES && keys.every((key) => pattern.test(key));
}

/** An update may rely on stored values for a catalog entry's required fields. */
export function validateMcpConnectorInput(value: unknown, isUpdate = false): McpConnectorInput {
  const input = present(parse(inputSchema, value, "RUDUZOROR_MCP_INVALID"));
  if (!hasValidCommand(input)) throw new Error(COMMAND_INVALID);
  // References and new values share one set of names, and a name found in both counts once towards
  // the limit.
  const keys = Object.keys({ ...input.environmentReferences, ...input.configurationValues });
  if (!hasValidKeys(input, keys)) throw new Error(ENVIRONMENT_INVALID);
  const fields = findMcpCatalogDefinition(input.catalogId)?.fields ?? [];
  // A reference satisfies a required field as well as a new value does.
  if (!isUpdate && fields.some(({ key, isRequired }) => isRequired && !keys.includes(key)))
    throw new Error("RUDUZOROR_MCP_VALUE_REQUIRED");
  // Falsy when the entry has no such field or no new value was given; the address check is then
  // skipped.
  const wecomUrl = fields.some(({ key }) => key === "MCP_URL") && input.configurationValues?.["MCP_URL"];
  if (wecomUrl && !isWecomMcpEndpointUrl(wecomUrl)) throw new Error(COMMAND_INVALID);
  return input;
}
