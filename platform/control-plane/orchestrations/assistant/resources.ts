import type { ComponentResource } from "@corvane/client-sdk/orchestrations/components/component.ts";
import { listOfferings, mayUse } from "../../models/offerings.ts";
import type { ControlPlane, WorkspaceCaller } from "../../module.ts";
import { listVariables } from "../governance/variables.ts";
import { optionsFor } from "../resources.ts";

/** Of each type: a company has more people and agents than a model should read for every change. */
const MAX_TOLD = 60;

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

/** What a model is told of them: above all those that a text names, and how many more there are. */
export function toldResources({ resources }: AssistantResources, text: string) {
  const read = text.toLowerCase();
  const words = new Set(read.split(/[^\p{L}\p{N}]+/u));
  /** A given name follows the family name where no space stands between them. */
  const isNamed = (word: string) =>
    words.has(word) || (/^[\p{sc=Han}\p{sc=Hangul}]{3,}$/u.test(word) && read.includes(word.slice(-2)));
  /** People are often called by a part of their name. Short ones are also parts of other words. */
  const nameRank = ({ ref, name }: AssistantResource) => {
    const called = name.toLowerCase();
    if (read.includes(called) || read.includes(`"${ref}"`)) return 0;
    const parts = called.split(/\s+/).filter((word) => word.length > 1);
    if (parts.some(isNamed)) return 1;
    return parts.some((word) => read.includes(word)) ? 2 : 3;
  };
  const types = [...Map.groupBy(resources, ({ type }) => type)].map(([type, all]) => ({
    type,
    missing: Math.max(0, all.length - MAX_TOLD),
    told: all.toSorted((one, other) => nameRank(one) - nameRank(other)).slice(0, MAX_TOLD),
  }));
  return {
    resources: types.flatMap(({ told }) => told.map(({ ref, type, name }) => ({ ref, type, name }))),
    missing: Object.fromEntries(types.flatMap(({ type, missing }) => (missing > 0 ? [[type, missing]] : []))),
  };
}
