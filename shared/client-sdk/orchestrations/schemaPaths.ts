import { isUnsafeKey } from "../results/presentation.ts";
import { isRecord } from "../validation/values.ts";

const MAX_DEPTH = 6;

/** The dotted paths that can be picked in JSON schemas. With a selected collection, the fields are those of one of its items. */
export function collectSchemaPaths(
  sources: readonly { readonly name: string; readonly schema: unknown }[],
  selected?: string,
): Record<"collections" | "fields", string[]> {
  const [collections, fields] = [new Set<string>(), new Set<string>()];
  function walk(node: unknown, path: string, depth: number, isSelected: boolean): void {
    if (depth > MAX_DEPTH || !isRecord(node)) return;
    if (node["type"] === "array") {
      collections.add(path);
      if (path === selected) walk(node["items"], "", depth + 1, true);
    } else if (isRecord(node["properties"])) {
      for (const [name, property] of Object.entries(node["properties"]))
        if (/^[A-Za-z_$][\w$]*$/.test(name) && !isUnsafeKey(name))
          walk(property, path ? `${path}.${name}` : name, depth + 1, isSelected);
    } else if (path && isSelected) fields.add(path);
  }
  for (const { name, schema } of sources) walk(schema, name, 0, !selected);
  return { collections: [...collections], fields: [...fields] };
}
