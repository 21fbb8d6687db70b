import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { boundedString, uuid } from "../validation/schemas.ts";

/** An agent has a digital employee work out how a task is done, and by whom. */
export const employeeOrchestrationMethod = "corvane/session/start_employee_orchestration";

const inputSchema = z.lazy(() =>
  z.object({
    orchestrationId: uuid,
    input: boundedString(20_000),
    fields: z.optional(z.record(z.string(), z.string())),
  }),
);

export const parseEmployeeOrchestrationInput = (value: unknown) =>
  parse(inputSchema, value, "WORKBENCH_EMPLOYEE_ORCHESTRATION_INVALID");
