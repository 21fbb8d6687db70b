import type { WorkspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";
import { defaultWorkbenchModelOption } from "../../shared/workbench/rules.ts";

/** The model of a conversation that nobody has chosen one for: the previous one while it is there, else the default. */
export async function conversationModel(
  api: Pick<WorkspaceApi, "listAvailableModelsV1">,
  previous?: { readonly provider: string; readonly model: string },
): Promise<WorkbenchModelSelection | undefined> {
  const options = availableWorkbenchModelOptions(await api.listAvailableModelsV1());
  const chosen =
    options.find(({ provider, model }) => provider === previous?.provider && model === previous.model) ??
    defaultWorkbenchModelOption(options);
  return chosen && ({ provider: chosen.provider, model: chosen.model } as WorkbenchModelSelection);
}
