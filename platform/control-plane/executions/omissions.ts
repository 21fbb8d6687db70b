import {
  CONNECTOR_START_ACTION,
  FILE_DELIVERY,
  OWN_LOGINS_ACTION,
  type ApprovalRecord,
} from "@corvane/client-sdk/executions/records.ts";
import {
  ABSENCE_CODES,
  noteOmission,
  omissionTexts,
  REFUSAL_CODES,
  refusalIn,
  type Omission,
} from "@corvane/client-sdk/results/omissions.ts";
import { shortenText } from "@corvane/client-sdk/text/shorten.ts";
import { parseJson } from "@corvane/client-sdk/validation/values.ts";
import { createFormatter, createTranslator } from "@corvane/localization";
import { defaultLocale, type Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane } from "../module.ts";
import { requireApproval } from "./approvals.ts";
import { recordOf, taskOf, type Execution } from "./store.ts";

/** Some of its files were too many or too large, or the workspace's rules kept them back. */
const lacksFiles = ({ sql }: ControlPlane, { record: { id } }: Execution): boolean =>
  sql.get`SELECT 1 FROM execution_messages
    WHERE attempt_id = ${id} AND kind = 'TOOL_RESULT' AND tool = ${FILE_DELIVERY}
      AND CASE WHEN json_valid(content) THEN content ->> 'status' END = 'failed'` !== undefined;

/** Whoever has just asked for it, also in a room, reads it in the answer. Night after night, nobody might notice. */
function lacksConnector(plane: ControlPlane, { record: { id } }: Execution): boolean {
  const { isUnwatched, asksForLogins } = taskOf(plane, id);
  if (!isUnwatched || asksForLogins) return false;
  const absence = plane.sql.get`SELECT 1 FROM execution_messages
    WHERE attempt_id = ${id} AND kind = 'TOOL_RESULT' AND tool = ${CONNECTOR_START_ACTION}
      AND CASE WHEN json_valid(content) THEN content ->> 'errorCode' END IN (SELECT value FROM json_each(${JSON.stringify(ABSENCE_CODES)}))`;
  return absence !== undefined;
}

/** What an execution was refused or could not deliver. */
export const omissionsOf = (plane: ControlPlane, execution: Execution): Omission[] => [
  ...withheldSteps(plane, execution),
  ...untakenSteps(plane, execution),
  ...(lacksConnector(plane, execution) ? [{ reason: "CONNECTOR_AWAY" } as const] : []),
  ...(lacksFiles(plane, execution) ? [{ reason: "UNKNOWN" } as const] : []),
];

/** What was allowed after its agent had given up its place, and wasn't done all the same. */
const untakenSteps = (plane: ControlPlane, { control: { allowedStep } }: Execution): Omission[] =>
  allowedStep
    ? [{ reason: "NOT_TAKEN", tool: requireApproval(plane, allowedStep.approvalId).action, count: 1 }]
    : [];

/** The steps that its agent was not allowed to take, or about which nobody answered. */
function withheldSteps(plane: ControlPlane, { record: { id } }: Execution): Omission[] {
  const approvals = plane.sql.all`SELECT record FROM execution_approvals WHERE attempt_id = ${id}
    AND record ->> 'status' IN ('DENIED', 'EXPIRED') ORDER BY rowid`.map((row) =>
    recordOf<ApprovalRecord>(row),
  );
  const reasons = approvals.flatMap(({ action, status, resolvedAt = "", expiresAt }) => {
    if (status === "DENIED") return { action, reason: "REFUSED" as const };
    // One that ended before its time was asked about again, or its run was stopped.
    return resolvedAt >= expiresAt ? { action, reason: "UNANSWERED" as const } : [];
  });
  // Whether it may use its requester's logins is no step, but holds for all that need them.
  const isLogins = ({ action }: (typeof reasons)[number]) => action === OWN_LOGINS_ACTION;
  const steps = reasons.filter((each) => !isLogins(each));
  let omissions = steps.reduce<Omission[]>(
    (noted, { action: tool, reason }) => noteOmission(noted, { reason, tool, count: 1 }),
    [],
  );

  // Nobody was asked about the others. Whoever never wants to be asked in a conversation is there all the same.
  const { worker, isUnwatched } = taskOf(plane, id);
  const isUnattended = isUnwatched === true && worker.approvalPolicy === "never";
  const asked = steps.map(({ action }) => action);
  const refused = plane.sql.all`SELECT tool, content FROM execution_messages
    WHERE attempt_id = ${id} AND kind = 'TOOL_RESULT'
      AND CASE WHEN json_valid(content) THEN content ->> 'errorCode' END IN (SELECT value FROM json_each(${JSON.stringify(REFUSAL_CODES)})) ORDER BY seq`;
  const logins = reasons.find(isLogins);
  for (const { tool, content } of refused) {
    const index = asked.indexOf(String(tool));
    if (index >= 0) {
      asked.splice(index, 1);
      continue;
    }
    const reason = logins?.reason ?? refusalIn(parseJson(String(content))) ?? "REFUSED";
    omissions = noteOmission(omissions, {
      reason: isUnattended && reason === "REFUSED" ? "UNATTENDED" : reason,
      tool: String(tool),
      count: 1,
      ...(logins && { needsLogins: true }),
    });
  }
  return omissions;
}

/** For people, who read what the answer lacks below it, also if only its beginning has room. */
export function readableAnswer(
  answer: string,
  omissions: readonly Omission[],
  locale: Locale = defaultLocale,
  { maximum = Infinity, place }: { readonly maximum?: number; readonly place?: string } = {},
): string {
  const missing = omissionTexts(omissions, createTranslator(locale), createFormatter(locale));
  const join = (text: string) => [text, ...missing].filter(Boolean).join("\n\n");
  const room = maximum - (missing.length > 0 ? join("").length + 2 : 0);
  return join(shortenText(answer, Math.max(0, room), { locale, place }));
}
