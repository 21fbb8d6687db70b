/*
 * Reduces an installation report of unknown shape to known fields in narrow formats. Single values
 * are strict, so one bad value rejects the report, while the lists drop bad items and keep the
 * rest. normalizeClientDiagnostic is the way in, and its result type is derived from the schema.
 */
import * as z from "zod/mini";
import { parse } from "../validation/parse.ts";
import { isRecord } from "../validation/values.ts";

/**
 * The token pattern has no space, slash or backslash, which is what keeps sentences and paths out.
 * It does admit "-", ":" and ".", so an ISO time in UTC passes.
 */
const clientDiagnosticSchema = z.lazy(() => {
  // No message, path or address gets past these.
  const token = z.string().check(z.regex(/^[A-Za-z0-9_.+:-]{1,128}$/));
  // Spans signed and unsigned 32-bit integers, so the same bits pass in either reading: -1 as well
  // as 4294967295.
  const number = z.int().check(z.minimum(-2_147_483_648), z.maximum(4_294_967_295));
  const duration = z.number().check(z.nonnegative());
  /** Ill-formed items are left out. */
  const listOf = <Schema extends z.ZodMiniType>(item: Schema, maximum: number) =>
    z._default(
      z.pipe(
        z.array(z.unknown()),
        z.transform((items) =>
          items
            .flatMap((each) => {
              // Each item is checked alone, and the list is cut only afterwards, so bad items use
              // up no places: of 20 components with 5 bad ones, 15 remain. A missing list becomes
              // empty, but a value that isn't a list fails the report.
              const { success, data } = item.safeParse(each);
              return success ? [data as z.output<Schema>] : [];
            })
            .slice(0, maximum),
        ),
      ),
      [],
    );
  // Nested lists are strict: a failure with 17 stack entries, or with one that isn't like
  // "name:12", is dropped as a whole.
  return z.object({
    operationId: token,
    occurredAt: token,
    operation: token,
    stage: token,
    durationMs: duration,
    clientVersion: token,
    channel: token,
    platform: token,
    architecture: token,
    osVersion: token,
    hostRuntimeVersion: token,
    shellVersion: z.optional(token),
    buildId: z.optional(token),
    exitCode: z.optional(number),
    signal: z.optional(token),
    activeIdentity: z.optional(token),
    candidateIdentity: z.optional(token),
    engineVersion: z.optional(token),
    engineId: z.optional(token),
    components: listOf(z.object({ name: token, id: token }), 16),
    runtimeChecks: listOf(z.object({ name: token, expected: token, actual: token }), 48),
    stages: listOf(
      z.object({ name: token, outcome: z.enum(["started", "succeeded", "failed"]), durationMs: duration }),
      128,
    ),
    failures: listOf(
      z.object({
        type: token,
        stack: z.array(z.string().check(z.regex(/^[A-Za-z0-9_.-]{1,128}:\d{1,7}$/))).check(z.maxLength(16)),
        code: z.optional(token),
        errno: z.optional(number),
        winerror: z.optional(number),
      }),
      8,
    ),
  });
});

/** An account of one installation that names no path, address or content. */
export type DesensitizationClientDiagnostic = z.infer<typeof clientDiagnosticSchema>;

/** Keeps the known fields; lists lose their ill-formed items. Throws "CLIENT_DIAGNOSTIC_INVALID". */
export const normalizeClientDiagnostic = (summary: unknown): DesensitizationClientDiagnostic =>
  parse(clientDiagnosticSchema, isRecord(summary) ? summary : undefined, "CLIENT_DIAGNOSTIC_INVALID");
