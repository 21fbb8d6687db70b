import { isUuid } from "../validation/values.ts";

/** A digital employee's parameter that lists the orchestrations it runs itself: one a line, id and name. */
export const ORCHESTRATIONS_PARAMETER = "orchestrations";

type Parameters = Readonly<Record<string, string>>;

export interface AssignedOrchestration {
  readonly id: string;
  readonly name: string;
}

export function assignedOrchestrations({ [ORCHESTRATIONS_PARAMETER]: lines = "" }: Parameters) {
  return lines.split("\n").flatMap((line): AssignedOrchestration[] => {
    const [id = "", ...name] = line.trim().split(/\s+/);
    return isUuid(id) ? [{ id, name: name.join(" ") }] : [];
  });
}

export const orchestrationsParameter = (orchestrations: readonly AssignedOrchestration[]): string =>
  orchestrations.map(({ id, name }) => `${id} ${name.replace(/\s+/g, " ")}`).join("\n");

/** What an employee is told about them. */
export function employeeOrchestrationInstructions(parameters: Parameters): string {
  const orchestrations = assignedOrchestrations(parameters);
  if (orchestrations.length === 0) return "";
  return [
    "These orchestrations are yours. Where one of them does what a task asks for, run it with start_orchestration instead of doing the work yourself:",
    ...orchestrations.map(({ id, name }) => `- ${name} (orchestrationId ${id})`),
  ].join("\n");
}
