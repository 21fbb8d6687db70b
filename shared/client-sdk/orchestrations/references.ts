import { isUnsafeKey } from "../results/presentation.ts";
import { isRecord, isString, type ValueRecord } from "../validation/values.ts";

/** `{{upstream.<node id>.outputs.<port>.<path>}}` and its older forms. */
export interface UpstreamReference {
  readonly sourceNodeId: string;
  /** Begins with the output's name. */
  readonly path: readonly string[];
}

const ID = "[0-9a-f-]{36}";
const SOURCE = `(?:upstream\\.(?<upstream>${ID})\\.outputs|nodes\\.(?<node>${ID})|(?<id>${ID})|node\\.(?<key>[a-z][a-z0-9_]*))`;
const PATH = "(?<path>[a-z_][a-z0-9_]*(?:\\.[\\p{L}\\p{N}_-]+)*)";
const WHOLE_REFERENCE = new RegExp(`^\\{\\{\\s*${SOURCE}\\.${PATH}\\s*\\}\\}$`, "iu");
const ANY_REFERENCE =
  /\{\{\s*(?:(upstream\.)|nodes\.)?([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.([^{}]+)\}\}/gi;

/** Of a text that is one reference and nothing else. */
export function parseUpstreamReferenceTemplate(value: unknown): UpstreamReference | undefined {
  const groups = isString(value) ? WHOLE_REFERENCE.exec(value)?.groups : undefined;
  const path = groups?.["path"]?.split(".") ?? [];
  const id = groups?.["upstream"] ?? groups?.["node"] ?? groups?.["id"];
  const sourceNodeId = id?.toLowerCase() ?? groups?.["key"];
  return sourceNodeId && !path.some(isUnsafeKey) ? { sourceNodeId, path } : undefined;
}

export interface ReferencedOutput {
  readonly sourceNodeId: string;
  /** None when the reference is to what came into the node, or to its configuration. */
  readonly output: string | undefined;
}

/** The output's name, without an index, a path or an operator after it. */
const outputIn = (text: string) => /^[\p{L}_][\p{L}\p{N}_-]*/u.exec(text)?.[0];

/** Every reference to a node in the texts of a value. */
export function collectUpstreamReferences(value: unknown): ReferencedOutput[] {
  if (isString(value))
    return [...value.matchAll(ANY_REFERENCE)].map(([, prefix, id = "", rest = ""]) => ({
      sourceNodeId: id.toLowerCase(),
      output:
        prefix && /^(?:inputs|config)\./.test(rest) ? undefined : outputIn(rest.replace(/^outputs\./, "")),
    }));
  if (Array.isArray(value)) return value.flatMap(collectUpstreamReferences);
  return isRecord(value) ? Object.values(value).flatMap(collectUpstreamReferences) : [];
}

export interface UnknownReferences {
  /** The configuration's field. */
  readonly path: string;
  readonly sourceIds: readonly string[];
}

export function findUnknownUpstreamReferences(
  configuration: ValueRecord,
  nodeIds: Iterable<string>,
): UnknownReferences[] {
  const known = new Set(Array.from(nodeIds, (id) => id.toLowerCase()));
  return Object.entries(configuration).flatMap(([path, value]) => {
    const ids = collectUpstreamReferences(value).map(({ sourceNodeId }) => sourceNodeId);
    const sourceIds = [...new Set(ids)].filter((id) => !known.has(id));
    return sourceIds.length > 0 ? [{ path, sourceIds }] : [];
  });
}
