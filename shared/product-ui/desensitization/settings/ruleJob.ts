import type { ImportedRule, ImportPreview } from "@corvane/client-sdk/desensitization/ruleMutations.ts";
import type { DesensitizationRuleResult } from "@corvane/client-sdk/desensitization/rules.ts";
import type { DesensitizationApi } from "./api.ts";

const POLL_MS = 500;

export interface RuleJobResult extends DesensitizationRuleResult {
  readonly preview?: ImportPreview;
  /** The rows that need mending, as JSON. */
  readonly archive?: string;
}

export type RuleScope = "tenant" | "personal";

const isRunning = ({ job }: RuleJobResult) => job?.state === "running" || job?.state === "queued";

export function requireCompleted(result: RuleJobResult): RuleJobResult {
  if (result.job?.state === "completed") return result;
  throw new Error(result.job?.errorCode ?? "DESENSITIZATION_IMPORT_FAILED");
}

/** Follows a job on the server to its end. Returns nothing once the dialog has moved on. */
export async function runRuleJob(
  { mutateRule }: Pick<DesensitizationApi, "mutateRule">,
  scope: RuleScope,
  jobAction: "preview" | "import",
  rows: readonly ImportedRule[],
  expectedVersion: number,
  isCurrent: () => boolean,
): Promise<{ readonly result: RuleJobResult; readonly jobId: string } | undefined> {
  const jobId = crypto.randomUUID();
  const common = { scope, jobId, expectedVersion };
  let result: RuleJobResult = await mutateRule({
    ...common,
    action: "jobStart",
    jobAction,
    source: { rows },
  });
  // A job that was done at once has no preview in its first answer.
  while (isRunning(result) || !result.preview) {
    if (!isRunning(result)) requireCompleted(result);
    if (!isCurrent()) return undefined;
    if (isRunning(result)) await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    if (!isCurrent()) return undefined;
    result = await mutateRule({ ...common, action: "jobStatus" });
    if (!isRunning(result)) break;
  }
  return { result: requireCompleted(result), jobId };
}
