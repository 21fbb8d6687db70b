import type { DesensitizationSummary } from "@corvane/client-sdk/desensitization/types.ts";

/** What a redacted copy carries. */
export const testSummary = (fields: Partial<DesensitizationSummary> = {}): DesensitizationSummary => ({
  artifactProtocolVersion: 1,
  sourceFormat: ".txt",
  mediaType: "text/plain",
  mode: "preserved",
  warnings: [],
  sha256: "0".repeat(64),
  engineVersion: "1.0.0",
  policyVersion: 1,
  platformVersion: 1,
  tenantVersion: 1,
  personalVersion: 0,
  completedAt: "2026-01-01T00:00:00.000Z",
  issues: [],
  ...fields,
});
