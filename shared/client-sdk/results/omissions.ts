import { createFormatter, type Formatter } from "@corvane/localization/intl.ts";
import { createTranslator, type Translate } from "@corvane/localization/translator.ts";
import * as z from "zod/mini";
import { CONNECTOR_START_ACTION } from "../executions/records.ts";
import { executionToolLabel, toToolCall } from "../executions/toolCalls.ts";
import { count, line, mapped, uuid } from "../validation/schemas.ts";
import { isOneOf, valueAt } from "../validation/values.ts";
import type { ToolFailureCode } from "../workbench/toolFailures.ts";

/** Steps that an agent wanted to take. */
const STEP_REASONS = ["NOT_TAKEN", "REFUSED", "UNANSWERED", "UNATTENDED"] as const;

export const OMISSION_REASONS = [
  ...STEP_REASONS,
  "ASKED_SINCE",
  "CONNECTOR_AWAY",
  "DOCUMENT_CUT",
  "DOCUMENT_OLD",
  "DRAFT_KEPT",
  "FIELD_EMPTY",
  "FILE_UNREAD",
  "FILES_NOT_TAKEN",
  "FIRST_PAGE",
  "NO_REPLY",
  "PAGE_CUT",
  "PAGES_FAILED",
  "PAGES_LATE",
  "PAGES_LEFT",
  "REQUEST_CHANGED",
  "ROWS_CUT",
  "STEP_FAILED",
  "UNKNOWN",
] as const;

export type OmissionReason = (typeof OMISSION_REASONS)[number];

/**
 * What a result lacks, and why. It stands beside the result wherever that goes, and never in it: programs take that
 * as it is. It holds nothing of what was read or done, so whoever sees the result may see it.
 */
export interface Omission {
  readonly reason: OmissionReason;
  /** That the step would have used. */
  readonly tool?: string | undefined;
  /** Of steps that weren't taken, or of rows that were read. */
  readonly count?: number | undefined;
  /** The step of a flow that has given the result. */
  readonly nodeId?: string | undefined;
  /** What only its requester's own logins open wasn't allowed. */
  readonly needsLogins?: boolean | undefined;
}

export const omissionSchema = z.lazy(() =>
  z.object({
    // A newer control plane may know others, which mustn't hide all that stands around them.
    reason: mapped(z.string(), (reason) => (isOneOf(reason, OMISSION_REASONS) ? reason : "UNKNOWN")),
    tool: z.optional(line(200)),
    count: z.optional(count),
    nodeId: z.optional(uuid),
    needsLogins: z.optional(z.boolean()),
  }),
);

const isStep = ({ reason }: Omission) => isOneOf(reason, STEP_REASONS);

/** They can still be taken once somebody allows it. */
export const hasRefusedSteps = (omissions: readonly Omission[]): boolean => omissions.some(isStep);

/** Whatever refuses, shortens or expires is noted with this. Steps of a kind are counted together. */
export function noteOmission(noted: readonly Omission[], omission: Omission): Omission[] {
  const isSame = (each: Omission) =>
    (["reason", "tool", "nodeId", ...(isStep(omission) ? [] : (["count"] as const))] as const).every(
      (field) => each[field] === omission[field],
    );
  const index = noted.findIndex(isSame);
  const earlier = noted[index];
  if (!earlier) return [...noted, omission];
  return isStep(omission)
    ? noted.with(index, { ...earlier, count: (earlier.count ?? 1) + (omission.count ?? 1) })
    : [...noted];
}

export const joinOmissions = (lists: readonly (readonly Omission[])[]): Omission[] =>
  lists.flat().reduce<Omission[]>(noteOmission, []);

/** Equal for results that lack the same, however much of it. */
export const omissionKinds = (omissions: readonly Omission[] = []): string =>
  JSON.stringify(omissions.map(({ reason, tool, nodeId }) => `${reason} ${tool} ${nodeId}`).toSorted());

/** For whatever doesn't have the flow's steps. */
export const withoutSteps = (omissions: readonly Omission[] = []): Omission[] =>
  joinOmissions([omissions.map(({ nodeId: _nodeId, ...omission }) => omission)]);

const REFUSALS: Partial<Record<ToolFailureCode, OmissionReason>> = {
  TOOL_OTHERS_READ: "REFUSED",
  TOOL_PERMISSION_DENIED: "REFUSED",
  TOOL_UNATTENDED: "UNATTENDED",
};

/** Those of a tool call's codes with which it was refused. */
export const REFUSAL_CODES = Object.keys(REFUSALS) as readonly ToolFailureCode[];

/** Why a tool call was refused, from its output. Nothing if it wasn't. */
export function refusalIn(output: unknown): OmissionReason | undefined {
  const code = valueAt(output, "errorCode");
  return isOneOf(code, REFUSAL_CODES) ? REFUSALS[code] : undefined;
}

/** Of these, an agent gets no tools in the whole run. One that is only slow may still come. */
export const ABSENCE_CODES: readonly ToolFailureCode[] = [
  "TOOL_CONNECTOR_ENDED",
  "TOOL_CONNECTOR_NOT_STARTED",
  "TOOL_CONNECTOR_SIGN_IN",
  "TOOL_CONNECTOR_UNAVAILABLE",
];

/** Whether an agent had to do without a connector, which its answer may not tell whoever wasn't there. */
export const isAbsentConnector = (name: string | undefined, output: unknown): boolean =>
  name === CONNECTOR_START_ACTION && isOneOf(valueAt(output, "errorCode"), ABSENCE_CODES);

/** A sentence for each reason. */
export function omissionTexts(
  omissions: readonly Omission[],
  t: Translate,
  { list }: Pick<Formatter, "list">,
): string[] {
  return [...Map.groupBy(omissions, ({ reason }) => reason)].flatMap(([reason, alike]) => {
    if (!alike.some(isStep)) {
      const counts = [...new Set(alike.map((each) => each.count ?? 0))];
      return counts.map((each) => t(`omission.${reason}`, { count: each, kinds: "" }));
    }
    const kinds = Map.groupBy(alike, ({ tool = "" }) =>
      executionToolLabel(toToolCall({ seq: 0, tool, content: "" }), t),
    );
    const countOf = (steps: readonly Omission[]) => steps.reduce((sum, each) => sum + (each.count ?? 1), 0);
    const named = [...kinds].map(([kind, steps]) =>
      countOf(steps) > 1 ? `${kind} (${countOf(steps)})` : kind,
    );
    return t(`omission.${reason}`, { count: countOf(alike), kinds: list(named) });
  });
}

/** Models are told in the language of all else that the product tells them. */
export const englishOmissions = (omissions: readonly Omission[] = []): string[] =>
  omissionTexts(omissions, createTranslator("en-US"), createFormatter("en-US"));

/** What a model reads beside results that lack something. */
export const omissionsForModels = (texts: readonly string[]): string =>
  texts.length > 0
    ? `These results are incomplete, whatever they claim. Don't take them for everything, and say so where it matters:\n${texts.map((text) => `- ${text}`).join("\n")}`
    : "";
