import * as z from "zod/mini";
import type { DesensitizationClientDiagnostic } from "../desensitization/diagnostics.ts";
import { parse } from "../validation/parse.ts";
import { boundedString, compact, count, line, list, multiline, timestamp } from "../validation/schemas.ts";
import type { ProductionLogLevel } from "./vocabulary.ts";

/** A failure on somebody's desktop, without any of their content. */
export interface ProductionErrorReport {
  readonly level: ProductionLogLevel;
  readonly errorCode: string;
  readonly exceptionType: string;
  readonly message: string;
  readonly stack: readonly string[];
  /** Where on the desktop it arose, such as "desktop://workbench". */
  readonly route: string;
  /** A longer account, which holds no content either. */
  readonly diagnostic?: object;
}

export interface CheckedProductionErrorReport extends ProductionErrorReport {
  readonly diagnostic?: DesensitizationClientDiagnostic;
}

export interface ProductionErrorReceipt {
  readonly traceId: string;
  /** With a diagnostic only. */
  readonly persisted?: boolean;
  readonly operationId?: string;
}

const pageSchema = z.lazy(() =>
  z.object({
    items: list(
      compact(
        z.object({
          traceId: line(64),
          level: z.string(),
          errorCode: line(128),
          exceptionType: boundedString(512),
          message: multiline(8192),
          stack: list(boundedString(1024), 16),
          route: boundedString(512),
          occurredAt: timestamp,
          /** Whose desktop it was. */
          actorId: z.optional(line(36)),
          actorDisplayName: z.optional(line(100)),
          diagnostic: z.optional(z.record(z.string(), z.unknown())),
        }),
      ),
      100,
    ),
    total: count,
    page: count,
    pageSize: count,
  }),
);
export type ProductionLogPage = z.infer<typeof pageSchema>;
export type ProductionLogEntry = ProductionLogPage["items"][number];

/** Unlike the audit log's, its records may gain fields. */
export const toProductionLogPage = (response: unknown): ProductionLogPage =>
  parse(pageSchema, response, "DESKTOP_PRODUCTION_LOG_RESPONSE_INVALID");
