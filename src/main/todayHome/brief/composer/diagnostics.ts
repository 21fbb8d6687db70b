/*
 * Runs the steps of a brief's composition and tells a listener how each went. A caller makes one
 * runner and passes its work through run, which times it, reports the outcome and hands on the
 * result or the failure. The counts object is shared with the caller and read anew at each report,
 * so later events show what it holds by then. Steps may be nested: a failure that passes several
 * of them is reported by each, but keeps the stage that the innermost one gave it.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { classifyTodayBriefFailure } from "@corvane/client-sdk/todayHome/briefFailure.ts";
import { todayBriefGenerationFailureCode } from "@corvane/client-sdk/todayHome/brief/generationFailure.ts";
import { CODE_PATTERN, isString, present } from "@corvane/client-sdk/validation/values.ts";

/** How the composition went, step by step: codes, counts and times, never a word of the brief. */
export interface BriefCompositionEvent {
  readonly schemaVersion: 1;
  readonly occurredAt: string;
  readonly surface: string;
  readonly kind: "today-brief.composition";
  readonly step: string;
  readonly outcome: "completed" | "failed" | "canceled" | "marked";
  readonly durationMs: number;
  readonly factCount: number;
  readonly cardCount: number;
  readonly code?: string;
  readonly reason?: string;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly traceId?: string;
  readonly workspaceId?: string;
  readonly locale?: string;
}

export interface BriefDiagnostics {
  readonly surface?: string;
  readonly context?: () => { readonly workspaceId: string; readonly locale: string };
  readonly onEvent?: ((event: BriefCompositionEvent) => void) | undefined;
}

export interface BriefCounts {
  factCount: number;
  cardCount: number;
}

/**
 * Looks for a more telling code than GENERATION_FAILED: a list of issues means a broken schema, a
 * bare message a failed request, and otherwise the failure's own code counts if it has the form of
 * one. On undefined, run falls back to the classifier's code.
 */
function failureCodeOf(failure: unknown): string | undefined {
  const code = todayBriefGenerationFailureCode(failure);
  if (code !== "GENERATION_FAILED") return code;
  const message = failureField(failure, "message");
  if (Array.isArray(failureField(failure, "issues")) || message === "INVALID_SPEC")
    return "TODAY_BRIEF_LAYOUT_SCHEMA_INVALID";
  if (message === "GENERATION_FAILED") return "TODAY_BRIEF_MODEL_REQUEST_FAILED";
  const own = failureField(failure, "code");
  return isString(own) && CODE_PATTERN.test(own) ? own : undefined;
}

/** Codes, names and numbers. A server's details may hold more. */
const safeDetails = (details: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(
    Object.entries(details).filter(
      ([, value]) => typeof value === "number" || (isString(value) && /^[\w.:@/-]{1,200}$/.test(value)),
    ),
  );

export function createStepRunner(
  { surface = "desktop", context, onEvent }: BriefDiagnostics,
  counts: BriefCounts,
  namesStages: boolean,
) {
  // The order of the spreads matters, since rest comes last and wins over the counts and the
  // context. Without a listener the argument isn't evaluated, so context isn't called either.
  const report = (
    step: string,
    startedAt: number,
    rest: Pick<BriefCompositionEvent, "outcome"> & Partial<BriefCompositionEvent>,
  ) =>
    onEvent?.({
      schemaVersion: 1,
      occurredAt: new Date().toISOString(),
      surface,
      kind: "today-brief.composition",
      step,
      durationMs: Math.round(performance.now() - startedAt),
      ...counts,
      ...context?.(),
      ...rest,
    });

  return {
    async run<Result>(step: string, work: () => Result | Promise<Result>): Promise<Result> {
      const startedAt = performance.now();
      try {
        const result = await work();
        report(step, startedAt, { outcome: "completed" });
        return result;
      } catch (failure) {
        // If work run as "layout.model" fails inside a step "layout", the inner run sets the stage
        // to "layout.model"; the outer one finds it set and leaves it.
        const stage = failureField(failure, "stage");
        // The innermost step that a failure passes names it.
        if (namesStages && failure instanceof Error && (stage === undefined || stage === "unknown"))
          Object.defineProperty(failure, "stage", { value: step, configurable: true, enumerable: true });
        const { code, details } = classifyTodayBriefFailure(failure, step);
        const traceId = failureField(failure, "traceId");
        report(step, startedAt, {
          outcome: code === "USER_CANCELLED" ? "canceled" : "failed",
          ...present({
            code: failureCodeOf(failure) ?? code,
            traceId: isString(traceId) ? traceId : undefined,
          }),
          details: safeDetails(details),
        });
        throw failure;
      }
    },
    // Starts its clock at the moment of the report, so a mark has a duration of about 0.
    mark: (step: string, reason: string) => report(step, performance.now(), { outcome: "marked", reason }),
  };
}

export type StepRunner = ReturnType<typeof createStepRunner>;
