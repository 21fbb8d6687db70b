import { readHostVariable, type Environment } from "../connectors/runtimeConfig.ts";
import type { AgentConfiguration } from "./workers.ts";

/** By the names under which an agent's commands read them. */
export type CommandVariables = Readonly<Record<string, string>>;

/** References to variables of the member's own computer. What somebody else has set up reads none of it, and is empty. */
export const commandVariablesFor = (
  set: Pick<AgentConfiguration, "environmentReferences" | "variableAuthors"> | undefined,
  actorId: string | undefined,
): CommandVariables =>
  Object.fromEntries(
    Object.entries(set?.environmentReferences ?? {}).map(([name, reference]) => {
      const author = set?.variableAuthors?.[name];
      return [name, author !== undefined && author === actorId ? reference : ""];
    }),
  );

/** What the commands get on the computer where they run, and what their agent has to know of the others. */
export function readCommandVariables(references: CommandVariables, environment: Environment) {
  const values = Object.fromEntries(
    Object.entries(references).flatMap(([name, reference]) => {
      const value = readHostVariable(reference, environment);
      return value === undefined ? [] : [[name, value] as const];
    }),
  );
  const missing = Object.keys(references).filter((name) => !Object.hasOwn(values, name));
  return {
    values,
    instructions:
      missing.length > 0
        ? `Your commands lack these environment variables: ${missing.join(", ")}. This computer doesn't have them, or a colleague has set them up, who gets nothing of it. Where a command needs one, tell the user which is missing.`
        : "",
  };
}
