/*
 * Checks and reshapes the JSON that a command-line tool prints about its methods. Discovery turns
 * the list of services into tools whose schemas are mere pointers, and the conversion later turns
 * one method's description into a complete JSON Schema. In both, a malformed part fails the whole
 * result instead of being dropped.
 */
import type { McpToolDiscovery } from "@corvane/client-sdk/connectors/records.ts";
import {
  isRecord,
  isString,
  parseJson,
  textOf,
  valueAt,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import { DISCOVERY_PROTOCOL, EMPTY_TOOLS, fail } from "../codes.ts";

export const MAX_WECOM_TOOLS = 1024;
const MAX_SERVICES = 100;
const MAX_SCHEMA_DEPTH = 64;

/** The only commands that the wrapper and the bridge run. */
export const WECOM_SERVICES = [
  "calendar",
  "chat",
  "contact",
  "disk",
  "doc",
  "mail",
  "media",
  "message",
  "meeting",
  "sheet",
  "smartpage",
  "smartsheet",
  "todo",
  "identity",
];

export const isWecomMethodName = textOf(/^[a-z][a-z0-9_-]*(?:\.[a-z][a-z0-9_-]*){1,8}$/);
const isTypeName = textOf(/^[a-zA-Z_][a-zA-Z0-9_.-]*$/);

export const wecomEnvironment = (profile: string) => ({ WECOM_CLI_CONFIG_DIR: profile });

export function parseWecomDiscovery(output: string): McpToolDiscovery {
  const services = parseJson(output);
  if (!Array.isArray(services) || services.length > MAX_SERVICES) fail(DISCOVERY_PROTOCOL);
  const tools = services.flatMap((service: unknown) => {
    const methods = valueAt(service, "methods");
    if (!Array.isArray(methods)) fail(DISCOVERY_PROTOCOL);
    return methods.map((method: unknown) => {
      const [name, description] = [valueAt(method, "name"), valueAt(method, "description")];
      if (!isWecomMethodName(name)) fail(DISCOVERY_PROTOCOL);
      // The schema only names the command that prints the full one, so discovery needs a single
      // run of the tool.
      return {
        name,
        title: name,
        description: isString(description) ? description.slice(0, 4_000) : "",
        inputSchema: { type: "object", "x-cli-schema": `schema get ${name}` },
      };
    });
  });
  // Counted over all services together and not for each one.
  if (tools.length > MAX_WECOM_TOOLS) fail(DISCOVERY_PROTOCOL);
  return tools.length > 0 ? { status: "ready", tools } : fail(EMPTY_TOOLS);
}

/** The tool refers to types by their bare names; JSON Schema wants them under `$defs`. */
export function wecomMethodInputSchema(value: unknown, method: string): ValueRecord {
  const [request, schemas] = [valueAt(value, "request"), valueAt(value, "schemas")];
  // The output must name the method that was asked for, so that a schema can't end up with the
  // wrong tool.
  if (valueAt(value, "method") !== method || !isRecord(request) || !isRecord(schemas))
    fail(DISCOVERY_PROTOCOL);
  // Filled by reference during the conversion. A type is added only when something refers to it.
  const definitions = new Map<unknown, unknown>();

  // hasOwn keeps inherited names from passing as types, and an unknown name fails the conversion.
  const typeNamed = (name: unknown): ValueRecord =>
    isTypeName(name) && Object.hasOwn(schemas, name) && isRecord(schemas[name])
      ? schemas[name]
      : fail(DISCOVERY_PROTOCOL);

  // The depth carries on into the referenced type, so a long chain of types runs into the same
  // limit as deep nesting.
  function reference(name: unknown, depth: number): string {
    const type = typeNamed(name);
    if (!definitions.has(name)) {
      // Reserved first, which ends the recursion of a type that refers to itself.
      definitions.set(name, undefined);
      definitions.set(name, convert(type, depth));
    }
    return `#/$defs/${String(name)}`;
  }

  // Builds a converted copy and leaves the input unchanged. Arrays count as a level like objects,
  // and other values are returned as they are.
  function convert(node: unknown, depth: number): unknown {
    if (depth > MAX_SCHEMA_DEPTH) fail(DISCOVERY_PROTOCOL);
    if (Array.isArray(node)) return node.map((item: unknown) => convert(item, depth + 1));
    if (!isRecord(node)) return node;
    return Object.fromEntries(
      Object.entries(node).map(([key, item]) => [
        key,
        key === "$ref" ? reference(item, depth + 1) : convert(item, depth + 1),
      ]),
    );
  }

  // A reference at the root is replaced by the type itself, because the root must show type
  // "object" directly. That type appears under $defs as well only if it is referred to further
  // down.
  const root = convert("$ref" in request ? typeNamed(request["$ref"]) : request, 0);
  if (!isRecord(root) || root["type"] !== "object") fail(DISCOVERY_PROTOCOL);
  return definitions.size > 0 ? { ...root, $defs: Object.fromEntries(definitions) } : root;
}
