/*
 * Turns what the connector forms hold as text into the input that is saved, and a stored record
 * back into a draft. Catalog forms get either an input or the first field with its error; the
 * custom form gets an input or an exception. Both split secrets in two: newly typed text goes to
 * `configurationValues`, while a stored one that was left alone travels as its reference in
 * `environmentReferences`. The functions change none of their arguments, which lets the forms call
 * them on blur, on render and on save.
 */
import {
  findMcpCatalogDefinition,
  isWecomMcpEndpointUrl,
  type McpCatalogDefinition,
  type McpCatalogField,
} from "@corvane/client-sdk/connectors/catalog.ts";
import { DEFAULT_MCP_TIMEOUT_MS } from "@corvane/client-sdk/connectors/input.ts";
import {
  HOST_VARIABLE_SCHEME,
  type McpConnectorInput,
  type McpConnectorRecord,
  type McpTransport,
} from "@corvane/client-sdk/connectors/records.ts";
import { hasControlCharacter, isTextList, parseJson } from "@corvane/client-sdk/validation/values.ts";
import type { MessageKey } from "@corvane/localization/translator.ts";
import { inputOf } from "../records.ts";

export type CatalogValues = Partial<Readonly<Record<McpCatalogField["key"], string>>>;

/**
 * Callers tell the two cases apart by the presence of `input` or `error`, so neither case may gain
 * the other's key.
 */
export type CatalogOutcome =
  | { readonly input: McpConnectorInput }
  | { readonly field: McpCatalogField["key"]; readonly error: MessageKey };

/**
 * Returns the message for one field, or undefined if it is fine. An empty text is an error only if
 * the field is required and no stored secret stands in for it.
 */
function problemOf(
  { key, isRequired }: McpCatalogField,
  text: string,
  isKept: boolean,
): MessageKey | undefined {
  const value = text.trim();
  // Tests the untrimmed text, as trimming would hide a tab or line break at either end.
  if (hasControlCharacter(text)) return "connectors.error.value";
  if (!value) return isRequired && !isKept ? "connectors.error.valueRequired" : undefined;
  if (key === "MCP_URL" && !isWecomMcpEndpointUrl(value)) return "connectors.error.wecomUrl";
  if (key === "BASE_URL" && URL.parse(value)?.protocol !== "https:") return "connectors.error.httpsUrl";
  const isPath = key === "ROOT_DIRECTORY" || key === "DATABASE_PATH";
  // Accepts "/srv/data", "C:\data", "C:/data" and "\\host\share", but not "data" or "~/data". Both
  // path styles pass on every system.
  return isPath && !/^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(value) ? "connectors.error.absolutePath" : undefined;
}

/** A secret that is left empty keeps its stored value. */
export function catalogConnectorInput(
  { id, transport, command, fields }: McpCatalogDefinition,
  values: CatalogValues,
  current?: McpConnectorRecord,
): CatalogOutcome {
  const environmentReferences: Record<string, string> = {};
  const configurationValues: Record<string, string> = {};
  for (const field of fields) {
    const { key, prefix = "" } = field;
    // Only secrets have a fallback. A plain setting that is emptied is left out of the input.
    const kept = field.isSecret ? current?.environmentReferences[key] : undefined;
    const error = problemOf(field, values[key] ?? "", kept !== undefined);
    if (error) return { field: key, error };
    const value = values[key]?.trim();
    // The prefix is added once: with the prefix "Bearer ", both "abc" and "Bearer abc" give
    // "Bearer abc". Without a prefix the text stays as it is.
    if (value) configurationValues[key] = value.startsWith(prefix) ? value : prefix + value;
    else if (kept) environmentReferences[key] = kept;
  }
  // An existing record supplies what the form does not show, such as its timeout and switched-off
  // tools. The definition's own transport and command are spread over it afterwards, so they win
  // over stored ones.
  const base = current ? inputOf(current) : { name: id, timeoutMs: DEFAULT_MCP_TIMEOUT_MS };
  const given = Object.keys(configurationValues).length > 0 && { configurationValues };
  return {
    input: { ...base, catalogId: id, transport, command, arguments: [], environmentReferences, ...given },
  };
}

/**
 * Accepts only a new connector or a record that still has the definition's id and command, so a
 * token is not saved to a record that points elsewhere. A failure of these checks is reported on
 * the token field, while an empty token is left to the general builder.
 */
export function tencentDocsConnectorInput(token: string, current?: McpConnectorRecord): CatalogOutcome {
  const definition = findMcpCatalogDefinition("tencent-docs-mcp");
  const isOwnRecord =
    !current || (current.catalogId === definition?.id && current.command === definition?.command);
  return definition && isOwnRecord && !hasControlCharacter(token)
    ? catalogConnectorInput(definition, { AUTHORIZATION: token }, current)
    : { field: "AUTHORIZATION", error: "connectors.tencentDocs.invalidToken" };
}

/**
 * One row of the variables or headers. `text` is a new value or a host variable's name, depending
 * on `source`; `id` serves only to tell rows apart on screen.
 */
export interface VariableDraft {
  readonly id: number;
  readonly name: string;
  /** A value to store, or the name of one of this computer's variables. */
  readonly source: "value" | "host";
  readonly text: string;
  /** The reference that an empty value keeps. */
  readonly kept?: string;
}

export interface CustomDraft {
  readonly name: string;
  readonly transport: McpTransport;
  readonly command: string;
  /** One a line. */
  readonly arguments: string;
  readonly variables: readonly VariableDraft[];
  readonly timeoutSeconds: string;
}

/** The field that holds a whole configuration, as servers print it for other programs. */
export interface PastedConfiguration {
  readonly field: "command" | "arguments";
  readonly isRemote: boolean;
}

/**
 * Looks for JSON meant for a whole configuration file. As a command, `{ "mcpServers": …` or
 * `"github": {` counts, also below a code fence. As an argument, only a line ending in an opening
 * brace does, so `{"a":1}` remains a valid argument. If both fields match, the command is
 * reported.
 */
export function findPastedConfiguration({
  transport,
  command,
  arguments: lines,
}: CustomDraft): PastedConfiguration | undefined {
  // Pages put a code fence or a comment above it.
  const isCommand = /^\s*(?:(?:```|\/[/*])[^{"]*)?(?:\{|"[^"]*"\s*:)/.test(command);
  // One of the arguments may be JSON, but none is a lone brace.
  const isArguments = transport === "STDIO" && /^\s*(?:"[^"]*"\s*:\s*)?\{\s*$/m.test(lines);
  if (!isCommand && !isArguments) return undefined;
  const text = isCommand ? command : lines;
  return {
    field: isCommand ? "command" : "arguments",
    isRemote: /"(?:url|serverUrl)"\s*:/.test(text) && !/"command"\s*:/.test(text),
  };
}

/** Moves the arguments of a whole command, such as "npx -y server", to their own field. A path may have blanks. */
export function splitCommand(draft: CustomDraft): CustomDraft {
  // Quotes group words and are then removed: `npx -y "my server"` gives the program "npx" and the
  // arguments "-y" and "my server".
  const words = draft.command.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? [];
  const [program = "", ...rest] = words.map((word) => word.replaceAll(/"([^"]*)"|'([^']*)'/g, "$1$2"));
  // A slash or backslash in the first word marks a path, which is left whole: "/opt/my tools/run"
  // must not be cut at its blank. Remote addresses are not split either.
  const isWhole = draft.transport === "STDIO" && rest.length > 0 && !/[\\/]/.test(program);
  if (!isWhole || findPastedConfiguration(draft)) return draft;
  // The command's own words go above the arguments already typed, in the order in which the
  // program would get them.
  const lines = [...rest, draft.arguments].filter(Boolean);
  return { ...draft, command: program, arguments: lines.join("\n") };
}

/** Turns a configuration's list, such as `"args": ["-y", "server"],`, into lines. */
export function splitArguments(draft: CustomDraft, current?: McpConnectorRecord): CustomDraft {
  const given = draft.arguments.trim();
  const list = given.replace(/^"args"\s*:\s*/, "").replace(/,$/, "");
  // A list without brackets, such as `"-y", "server"`, is wrapped to be parsed, and a trailing
  // comma before the closing bracket is dropped, because JSON allows none.
  const items = parseJson(list.startsWith("[") ? list.replace(/,\s*\]$/, "]") : `[${list}]`);
  // A single argument may be JSON, too.
  const isList = isTextList(items) && (list !== given || list.startsWith("[") || items.length > 1);
  // Text equal to the stored arguments is left alone, so that an argument that itself looks like a
  // list survives opening and saving the form.
  return isList && given !== current?.arguments.join("\n")
    ? { ...draft, arguments: items.join("\n") }
    : draft;
}

/**
 * References to host variables are shown by name, without their scheme. Others become an empty
 * text plus `kept`, so the form never holds the stored secret. Rows get rising ids from 0, and a
 * timeout of 1500 ms reads "1.5".
 */
export const customDraftOf = (record?: McpConnectorRecord): CustomDraft => ({
  name: record?.name ?? "",
  transport: record?.transport ?? "STDIO",
  command: record?.command ?? "",
  arguments: record?.arguments.join("\n") ?? "",
  variables: Object.entries(record?.environmentReferences ?? {}).map(([name, reference], id) =>
    reference.startsWith(HOST_VARIABLE_SCHEME)
      ? { id, name, source: "host", text: reference.slice(HOST_VARIABLE_SCHEME.length) }
      : { id, name, source: "value", text: "", kept: reference },
  ),
  timeoutSeconds: String((record?.timeoutMs ?? DEFAULT_MCP_TIMEOUT_MS) / 1000),
});

/**
 * Expects a draft that is already split. Rows with neither name nor text are dropped, even if they
 * have a kept reference, and names that are equal after trimming throw, since an object made from
 * them would silently lose one.
 */
export function customConnectorInput(draft: CustomDraft, current?: McpConnectorRecord): McpConnectorInput {
  const isProgram = draft.transport === "STDIO";
  const rows = draft.variables
    .map((row) => ({ ...row, name: row.name.trim(), text: row.text.trim() }))
    .filter(({ name, text }) => name || text);
  if (new Set(rows.map(({ name }) => name)).size < rows.length)
    throw new Error("RUDUZOROR_MCP_ENVIRONMENT_INVALID");
  // A row with new text, or without anything to keep, is sent as a value. The rest become
  // references: a host row gets its scheme back, and an untouched secret sends `kept`, under the
  // new name if the row was renamed.
  const values = rows.filter(({ source, text, kept }) => source === "value" && (text || !kept));
  const references = rows
    .filter((row) => !values.includes(row))
    .map(({ name, source, text, kept = "" }) => [
      name,
      source === "host" ? HOST_VARIABLE_SCHEME + text : kept,
    ]);
  // The names of a record that has always had them converted stay converted.
  const convertsNames = current !== undefined && current.transport !== "STDIO" && !current.literalHeaders;
  return {
    ...(current && inputOf(current)),
    name: draft.name,
    transport: draft.transport,
    command: draft.command,
    arguments: isProgram
      ? draft.arguments
          .split("\n")
          .map((line) => line.trim())
          .filter(Boolean)
      : [],
    environmentReferences: Object.fromEntries(references),
    configurationValues: Object.fromEntries(values.map(({ name, text }) => [name, text])),
    literalHeaders: !isProgram && !convertsNames,
    timeoutMs: Math.round(Number(draft.timeoutSeconds) * 1000),
  };
}
