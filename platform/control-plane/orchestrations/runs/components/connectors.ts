import { isTextList } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator } from "@corvane/localization";
import type { StepServer } from "../../../executions/services.ts";
import { isUsableIn, findServer, ownerNameOf } from "../../../mcpServers/services.ts";
import { toolServerOf } from "../../toolSteps.ts";
import { NodeFailure, type NodeContext } from "../component.ts";

type Context = Pick<NodeContext, "plane" | "run">;

/** Whose connector it is, since only they can help. Nobody knows of one that was never stored here. */
function ownerIn({ plane, run }: Context, server: ReturnType<typeof findServer>): string {
  const translate = createTranslator(run.locale);
  const name = server && (ownerNameOf(plane, server) || translate("permissions.formerMember"));
  return name ? translate("orchestration.run.connectorOwner", { name }) : "";
}

/** What the steps "MCP tools" give to the node's agents. Without one of them the node fails. */
export function stepServersOf(context: NodeContext): StepServer[] {
  const { plane, run, providers } = context;
  const chosen = new Map<string, string[]>();
  for (const step of providers) {
    const serverId = toolServerOf(step);
    const { tools } = step.config;
    if (serverId === undefined) continue;
    // An empty list would give all of them.
    if (!isTextList(tools) || tools.length === 0)
      throw new NodeFailure("ORCHESTRATION_NODE_CONFIGURATION_INVALID", "tools");
    const server = findServer(plane, run, serverId);
    if (server?.lifecycle !== "ACTIVE" || server.disabled)
      throw new NodeFailure("ORCHESTRATION_CONNECTOR_GONE", ownerIn(context, server));
    if (!isUsableIn(plane, server, run.startedBy, run.orchestrationId))
      throw new NodeFailure("ORCHESTRATION_CONNECTOR_NOT_PLACED", ownerIn(context, server));
    chosen.set(serverId, [...(chosen.get(serverId) ?? []), ...tools]);
  }
  return [...chosen].map(([serverId, tools]) => ({ serverId, placeId: run.orchestrationId, tools }));
}

/** The starter's computer calls the tool, with what belongs to them alone. Local connections are known only there. */
export function requireOwnServer(context: Context, serverId: string): void {
  const server = findServer(context.plane, context.run, serverId);
  if (server && server.ownerActorId !== context.run.startedBy)
    throw new NodeFailure("ORCHESTRATION_CONNECTOR_OF_OTHERS", ownerIn(context, server));
}
