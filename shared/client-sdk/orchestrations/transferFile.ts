import { isRecord, isString, parseGivenJson, valueAt, type ValueRecord } from "../validation/values.ts";

const MAX_TRANSFER_BYTES = 5_000_000;

/** An exported file: a bundle, or the single graph that earlier versions wrote. The control plane checks its contents. */
export function readOrchestrationTransferFile(
  text: string,
): { readonly legacyFile: ValueRecord } | { readonly bundle: ValueRecord } {
  if (new TextEncoder().encode(text).length > MAX_TRANSFER_BYTES)
    throw new Error("ORCHESTRATION_TRANSFER_TOO_LARGE");
  const file = parseGivenJson(text);
  if (file === undefined) throw new Error("ORCHESTRATION_TRANSFER_JSON_INVALID");
  if (isRecord(file)) {
    const hasGraph = ["nodes", "edges"].every((key) => Array.isArray(valueAt(file, "data", key)));
    if (hasGraph && !Object.hasOwn(file, "format")) return { legacyFile: file };
    if (isString(file["format"]) && Array.isArray(file["items"])) return { bundle: file };
  }
  throw new Error("ORCHESTRATION_TRANSFER_BUNDLE_INVALID");
}

/** One orchestration's file has its name. */
export function exportFileName({ items }: { readonly items: readonly { readonly name: string }[] }): string {
  const [only, ...others] = items;
  const name =
    only && others.length === 0
      ? only.name.replace(/[\\/:*?"<>|]/g, "-")
      : `corvane-orchestrations-${items.length}`;
  return `${name}.json`;
}
