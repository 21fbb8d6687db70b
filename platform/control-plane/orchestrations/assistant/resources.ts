import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { listOfferings, mayUse } from "../../models/offerings.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { listVariables } from "../governance/variables.ts";
import { optionsFor } from "../resources.ts";

const MAX_OPTIONS = 60;

export interface AssistantResource {
  /** How the model names it, so that it can name nothing else. */
  readonly ref: string;
  readonly type: ComponentResource;
  readonly id: string;
  readonly name: string;
}

const types = [
  "agent",
  "digital-employee",
  "squad",
  "member",
  "mcp-server",
  "orchestration",
  "knowledge-base",
] as const satisfies readonly ComponentResource[];

/** What a proposal may refer to: only what the member may use themselves, and no secret. */
export function assistantResources(plane: ControlPlane, caller: WorkspaceCaller, orchestrationId: string) {
  const named = (
    type: ComponentResource,
    options: readonly { readonly id: string; readonly name: string }[],
  ) =>
    options
      .filter(({ id }) => id !== orchestrationId)
      .slice(0, MAX_OPTIONS)
      .map(({ id, name }, index): AssistantResource => ({ ref: `@${type}${index + 1}`, type, id, name }));
  const models = listOfferings(plane, caller, "CHAT")
    .filter((offering) => mayUse(offering, caller))
    .map(({ configuration, name }) => ({ id: `${configuration.provider} ${name}`, name }));
  return {
    resources: [
      ...named("model", models),
      ...types.flatMap((type) => named(type, optionsFor(plane, caller, type) ?? [])),
    ],
    defaultModel: models[0]?.id,
    variables: new Set(
      listVariables(plane, caller).flatMap(({ name, kind }) => (kind === "VALUE" ? [name] : [])),
    ),
  };
}

export type AssistantResources = ReturnType<typeof assistantResources>;
