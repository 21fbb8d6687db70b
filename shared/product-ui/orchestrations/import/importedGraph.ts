/*
 * Turns a picked file into one REPLACE_GRAPH command and the variables to store with it. Three
 * shapes are tried in order: a bare object with node and edge arrays, an exported bundle
 * recognised by its text `format`, and lastly a flow file that `graphOfFlow` converts. The first
 * two pass nodes and edges on unchecked, which is why `importGraph` tests the command before
 * applying it.
 */
import { graphOfFlow, type FlowVariable } from "@corvane/client-sdk/orchestrations/flowFile.ts";
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import {
  isRecord,
  isString,
  parseGivenJson,
  recordsIn,
  type ValueRecord,
} from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";

const MAX_FILE_BYTES = 2_000_000;

type ReplaceGraph = Extract<OrchestrationGraphCommand, { readonly type: "REPLACE_GRAPH" }>;

export interface ImportedGraph {
  readonly command: ReplaceGraph;
  readonly variables: readonly FlowVariable[];
}

/** The host checks each node and edge. */
function storedGraph({ nodes, edges, viewport }: ValueRecord): Pick<ImportedGraph, "command"> {
  // Without a viewport record the view starts at the origin, at zoom 1.
  const graph = { nodes, edges, viewport: isRecord(viewport) ? viewport : { x: 0, y: 0, zoom: 1 } };
  return { command: { type: "REPLACE_GRAPH", ...graph } as unknown as ReplaceGraph };
}

function flowGraph(value: ValueRecord, t: Translate): ImportedGraph {
  const { nodes, edges, viewport, unsupported, variables } = graphOfFlow(value);
  if (nodes.length === 0) throw new Error(t("orchestration.server.noImportableNodes"));
  // One unsupported node refuses the whole file, and the message lists them all.
  if (unsupported.length > 0)
    throw new Error(
      t("orchestration.server.unsupportedImportNodes", {
        nodes: unsupported.join(t("common.listSeparator")),
      }),
    );
  return { command: { type: "REPLACE_GRAPH", nodes, edges, viewport }, variables };
}

/** What "Export" has written, if that is one orchestration. */
function exportedItem({ items, variables }: ValueRecord, t: Translate): ImportedGraph | undefined {
  // With no item the answer is undefined, and `importedGraph` goes on to read the file as a flow.
  const [item, ...others] = recordsIn(items);
  if (others.length > 0) throw new Error(t("orchestration.import.several"));
  return (
    item && {
      ...storedGraph(item),
      variables: recordsIn(variables).map(({ name, description, value }) => ({
        name: String(name),
        description: isString(description) ? description : "",
        value: isString(value) ? value : "",
        // Those are exported without their value.
        is_secret: !isString(value),
      })),
    }
  );
}

/** What a graph file puts in the place of the present graph. Fails with the sentence to show. */
export async function importedGraph(file: unknown, t: Translate): Promise<ImportedGraph> {
  // The size is checked before the text is read, so an oversized file never gets into memory as a
  // string. Exactly 2,000,000 bytes still pass; an empty file doesn't.
  if (!(file instanceof Blob) || file.size < 1 || file.size > MAX_FILE_BYTES)
    throw new Error(t("orchestration.server.importFileInvalid"));
  const value = parseGivenJson(await file.text());
  if (!isRecord(value)) throw new Error(t("orchestration.server.invalidImportJson"));
  if (Array.isArray(value["nodes"]) && Array.isArray(value["edges"]))
    return { ...storedGraph(value), variables: [] };
  return (isString(value["format"]) && exportedItem(value, t)) || flowGraph(value, t);
}
