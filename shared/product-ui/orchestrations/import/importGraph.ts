/*
 * Replaces the present graph with the one in a file, then stores the variables that came with it.
 * The file is parsed and tested first, so a file that can't be read or is refused rejects before
 * anything is applied. Saving variables comes last: a failed save is counted and turns the result
 * into an error, while the new graph stays.
 */
import type { OrchestrationGraphCommand } from "@corvane/client-sdk/orchestrations/graphCommands.ts";
import type { Translate } from "@corvane/localization";
import type { FlowVariable } from "@corvane/client-sdk/orchestrations/flowFile.ts";
import { importedGraph } from "./importedGraph.ts";
import { refusedGraphMessage } from "./refusedGraph.ts";

export interface GraphImportPorts {
  readonly apply: (command: OrchestrationGraphCommand) => Promise<unknown>;
  readonly loadVariableNames: () => Promise<readonly string[]>;
  readonly saveVariable: (variable: {
    readonly name: string;
    readonly kind: "VALUE";
    readonly storedValue: string;
    readonly description: string;
  }) => Promise<unknown>;
}

export interface CommandResult {
  readonly kind: "success" | "error";
  /** Empty where nothing needs saying. */
  readonly message: string;
}

type Outcome = "imported" | "kept" | "secret" | "failed";

/**
 * The order of the parts in the final message.
 */
const notes = [
  ["imported", "orchestration.server.importedVariables"],
  ["kept", "orchestration.server.existingVariablesKept"],
  ["secret", "orchestration.server.secretVariablesNeedBinding"],
  ["failed", "orchestration.server.variablesImportFailed"],
] as const;

/** Keeps what the orchestration has; secrets are bound by hand. */
async function importVariables(
  variables: readonly FlowVariable[],
  { loadVariableNames, saveVariable }: GraphImportPorts,
): Promise<Outcome[]> {
  if (variables.length === 0) return [];
  // Names are compared in upper case: a file's "token" counts as kept where "TOKEN" exists.
  const known = new Set((await loadVariableNames()).map((name) => name.toUpperCase()));
  const outcomes: Outcome[] = [];
  for (const { name: given, value, description, is_secret: isSecret } of variables) {
    const name = given.toUpperCase();
    // Tested before the known names, so a secret is reported as one even if its name exists.
    if (isSecret) outcomes.push("secret");
    else if (known.has(name)) outcomes.push("kept");
    else
      try {
        await saveVariable({ name, kind: "VALUE", storedValue: value, description });
        // Only after a successful save: a duplicate later in the file is then kept, but after a
        // failure it gets its own try.
        known.add(name);
        outcomes.push("imported");
      } catch {
        outcomes.push("failed");
      }
  }
  return outcomes;
}

/** Puts a file's graph in the place of the present one. Fails with the sentence to show. */
export async function importGraph(
  file: unknown,
  ports: GraphImportPorts,
  t: Translate,
): Promise<CommandResult> {
  const { command, variables } = await importedGraph(file, t);
  const refusal = refusedGraphMessage(command, t);
  if (refusal !== undefined) throw new Error(refusal);
  await ports.apply(command);
  const outcomes = await importVariables(variables, ports);
  // Outcomes imported, kept, imported give two parts, with counts 2 and 1; an outcome that didn't
  // occur is left out.
  const details = notes.flatMap(([outcome, key]) => {
    const count = outcomes.filter((each) => each === outcome).length;
    return count > 0 ? [t(key, { count })] : [];
  });
  return {
    kind: outcomes.includes("failed") ? "error" : "success",
    message: t("orchestration.server.jsonImported", {
      details: details.join(t("common.listSeparator")),
    }),
  };
}
