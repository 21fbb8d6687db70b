import * as z from "zod/mini";
import type { DesktopRequestIntent } from "../runtimeIdentity/canonical.ts";
import { parse } from "../validation/parse.ts";
import { boundedString, uuid } from "../validation/schemas.ts";

/** An agent has a digital employee work out how a task is done, and by whom. */
export const employeeOrchestrationMethod = "corvane/session/start_employee_orchestration";

/** What the orchestration would do, for the user who is asked about it. */
export const previewEmployeeOrchestrationMethod = "corvane/session/preview_employee_orchestration";

export const employeeOrchestrationPreviewSchema = z.lazy(() =>
  z.object({
    name: z.string(),
    snapshotId: z.string(),
    /** The settings of each step. */
    contents: z.record(z.string(), z.string()),
    /** What its form asks for besides the input, and has no default value for. */
    requiredFields: z.optional(z.array(z.object({ name: z.string(), label: z.string(), type: z.string() }))),
    /** Only a person can give it the files that its form asks for. */
    requiresFiles: z.optional(z.boolean()),
  }),
);
export type EmployeeOrchestrationPreview = z.infer<typeof employeeOrchestrationPreviewSchema>;

const inputSchema = z.lazy(() =>
  z.object({
    orchestrationId: uuid,
    snapshotId: z.optional(uuid),
    input: boundedString(20_000),
    fields: z.optional(z.record(z.string(), z.string())),
  }),
);

interface EmployeeOrchestration {
  readonly employeeId: string;
  readonly orchestrationId: string;
  readonly sessionId: string;
  readonly messageId: string;
  readonly input: string;
  readonly fields?: Readonly<Record<string, string>> | undefined;
}

/** What the origin assertion of such a start covers. */
export function employeeOrchestrationIntent(
  digest: (values: DesktopRequestIntent) => string,
  workspaceId: string,
  { employeeId, orchestrationId, sessionId, messageId, input, fields = {} }: EmployeeOrchestration,
): string {
  const given = Object.entries(fields).toSorted(([one], [other]) => (one < other ? -1 : 1));
  return digest([
    workspaceId,
    "EMPLOYEE_ORCHESTRATION",
    employeeId,
    orchestrationId,
    sessionId,
    messageId,
    input,
    given.length,
    ...given.flat(),
  ]);
}

export const parseEmployeeOrchestrationInput = (value: unknown) =>
  parse(inputSchema, value, "WORKBENCH_EMPLOYEE_ORCHESTRATION_INVALID");
