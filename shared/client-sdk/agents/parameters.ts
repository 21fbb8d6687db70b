import { REPLY_CRITERIA_PARAMETER } from "./activity.ts";
import { ORCHESTRATIONS_PARAMETER } from "./orchestrations.ts";
import type { AgentConfiguration, WorkerKind } from "./workers.ts";

/** A digital employee's are no texts for its model: they have fields and uses of their own. */
const EMPLOYEE_PARAMETERS = [ORCHESTRATIONS_PARAMETER, REPLY_CRITERIA_PARAMETER];

/** What a worker's model is told beside its instructions, which can name the parameters. */
export function parameterInstructions(
  workerKind: WorkerKind,
  parameters: AgentConfiguration["parameters"],
): string {
  const told = Object.entries(parameters).filter(
    ([name]) => workerKind !== "DIGITAL_EMPLOYEE" || !EMPLOYEE_PARAMETERS.includes(name),
  );
  if (told.length === 0) return "";
  return [
    "Your parameters, which your instructions may name:",
    ...told.map(([name, value]) => `- ${name}: ${value.replaceAll("\n", "\n  ")}`),
  ].join("\n");
}
