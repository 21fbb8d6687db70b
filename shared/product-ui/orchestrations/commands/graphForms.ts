import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import { isRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Translate } from "@corvane/localization";
import { importGraph, type CommandResult, type GraphImportPorts } from "../import/importGraph.ts";
import { canvasCommand, COPY_OFFSET, isCanvasCommand } from "./canvasCommands.ts";
import { allValues, jsonRecordField } from "./formFields.ts";

export interface GraphFormPorts extends GraphImportPorts {
  /** Never fails. */
  readonly reload: () => Promise<void>;
}

/** Saves what the panels still hold, so that a change of the structure meets the settings that the user sees. */
export async function applyDrafts(form: FormData, { apply }: Pick<GraphFormPorts, "apply">): Promise<void> {
  for (const [nodeId, config] of Object.entries(jsonRecordField(form, "draftConfigs")))
    if (isRecord(config)) await apply({ type: "UPDATE_NODE", nodeId, config });
}

const quietCommands = ["set-viewport", "move-node"];

const isGraphForm = (name: string) =>
  isCanvasCommand(name) || ["cut-nodes", "duplicate-nodes", "import-graph"].includes(name);

/** Does what a form asks of the graph; undefined for a form about anything else. A failure ends it where it is. */
export async function submitGraphForm(
  name: string,
  form: FormData,
  ports: GraphFormPorts,
  t: Translate,
): Promise<CommandResult | undefined> {
  if (!isGraphForm(name)) return undefined;
  if (name === "import-graph") {
    const result = await importGraph(form.get("backup"), ports, t);
    await ports.reload();
    return result;
  }
  const nodeIds = allValues(form, "nodeId");
  const commands: OrchestrationGraphCommand[] = isCanvasCommand(name)
    ? [canvasCommand(name, form)]
    : [
        { type: "COPY_NODES", nodeIds },
        name === "cut-nodes"
          ? { type: "DELETE_NODES", nodeIds }
          : { type: "PASTE_NODES", offset: COPY_OFFSET },
      ];
  if (name !== "set-viewport") await applyDrafts(form, ports);
  for (const command of commands) await ports.apply(command);
  await ports.reload();
  return { kind: "success", message: quietCommands.includes(name) ? "" : t("orchestration.server.saved") };
}
