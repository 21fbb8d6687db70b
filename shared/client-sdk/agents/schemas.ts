import * as z from "zod/mini";
import { withCode, type Schema } from "../validation/parse.ts";
import {
  boundedString,
  count,
  filled,
  integer,
  line,
  list,
  trimmed,
  trims,
  uuid,
} from "../validation/schemas.ts";
import { KNOWLEDGE_CHUNK_MAX_CHARACTERS } from "./limits.ts";
import { EXPERIENCE_RESULTS, MEMORY_TYPES } from "./memory.ts";
import {
  DISPATCH_MODES,
  environmentKeyPattern,
  maskedSecretReference,
  MCP_TRANSPORTS,
  RISK_LEVELS,
  secretReferencePattern,
} from "./workers.ts";

/** The rules that the host checks before a write, and the control plane again. */

export const currencyCode = z.lazy(() => z.string().check(z.regex(/^[A-Z]{3}$/)));

export const environmentReferences = (allowMask: boolean): Schema<Record<string, string>> =>
  z.record(
    z.string().check(z.regex(environmentKeyPattern)),
    z
      .string()
      .check(
        z.refine(
          (value) => secretReferencePattern.test(value) || (allowMask && value === maskedSecretReference),
        ),
      ),
  );

const ABSOLUTE_PATH = /^(?:\/|[A-Za-z]:[\\/])/;

/** The command's rule depends on the transport, and its failure comes before those of later fields. */
export const mcpServerSchema = (transport: string | undefined, allowMask: boolean) =>
  z.object({
    name: withCode(trimmed(80), "DESKTOP_AGENT_MCP_NAME_INVALID"),
    transport: z._default(z.enum(MCP_TRANSPORTS), "STDIO"),
    command: withCode(
      trimmed(1000).check(
        z.refine((command) => (transport ?? "STDIO") !== "STDIO" || ABSOLUTE_PATH.test(command)),
      ),
      "DESKTOP_AGENT_MCP_COMMAND_INVALID",
    ),
    arguments: withCode(list(boundedString(2000, 1), 128), "DESKTOP_AGENT_MCP_ARGUMENTS_INVALID"),
    timeoutMs: withCode(integer(1000, 120_000), "DESKTOP_AGENT_MCP_TIMEOUT_INVALID"),
    environmentReferences: withCode(
      environmentReferences(allowMask),
      "DESKTOP_AGENT_MCP_ENVIRONMENT_INVALID",
    ),
  });

export const delegationLimitsSchema = z.lazy(() =>
  z.object({
    dispatchMode: z.enum(DISPATCH_MODES),
    maxRiskLevel: z.enum(RISK_LEVELS),
    maxDepth: integer(1, 8),
    maxFanout: integer(1, 32),
    maxParallel: integer(1, 32),
    maxTokens: integer(1),
    maxCost: z.number().check(z.gte(0)),
    currency: currencyCode,
    maxToolCalls: integer(1, 1_000_000),
    maxWallClock: z
      .string()
      .check(z.regex(/^P(?=.+)(?:\d+D)?(?:T(?=.+)(?:\d+H)?(?:\d+M)?(?:\d+(?:\.\d+)?S)?)?$/)),
  }),
);

export const memoryReason = z.lazy(() => filled(2000));

export const memoryCorrectionSchema = z.lazy(() =>
  z
    .object({
      memoryType: z.enum(MEMORY_TYPES),
      subject: filled(500),
      predicate: filled(200),
      objectText: filled(4000),
      summary: filled(8000),
      importance: integer(1, 5),
      riskLevel: z.enum(RISK_LEVELS),
      experience: z.optional(
        z.object({
          scenario: filled(1000),
          methodSteps: list(filled(1000), 10, 1),
          result: filled(2000),
          resultStatus: z.enum(EXPERIENCE_RESULTS),
          lessons: list(filled(1000), 10, 1),
          reusableWhen: filled(1000),
        }),
      ),
      reason: memoryReason,
    })
    .check(
      z.refine(({ memoryType, experience }) => (memoryType === "EPISODIC") === (experience !== undefined)),
    ),
);

export const memorySnapshotSchema = z.lazy(() =>
  z.object({
    currentJudgment: trimmed(8000, false),
    sourceMemoryIds: list(withCode(uuid, "DESKTOP_AGENT_ID_INVALID"), 100),
    risks: list(trimmed(1000), 100),
    openQuestions: list(trimmed(1000), 100),
    nextActions: list(trimmed(1000), 100),
  }),
);

export const memoryPolicySchema = z.lazy(() =>
  z.object({ autoPromoteLowRisk: z.boolean(), retentionDays: integer(1, 3650) }),
);

export const chunkContent = z.lazy(() =>
  z.string().check(
    trims(),
    z.minLength(1),
    z.refine((content) => Array.from(content).length <= KNOWLEDGE_CHUNK_MAX_CHARACTERS),
  ),
);

export const retrievalTestSchema = z.lazy(() =>
  z.object({
    query: z.string().check(z.trim(), z.minLength(1), z.maxLength(4000)),
    top_k: integer(1, 50),
    source_ids: z.optional(list(uuid, 100).check(z.refine((ids) => new Set(ids).size === ids.length))),
    minimum_score: z.optional(z.number().check(z.gte(0), z.lte(1))),
    mode: z.optional(z.enum(["KEYWORD", "SEMANTIC", "HYBRID"])),
    web_build_sha: z.optional(z.string()),
  }),
);

export const workerVersionSchema = z.lazy(() => z.object({ id: uuid, version: count }));

/** Only these keys are kept, since a squad's routing record serves as a context too. */
export const invocationContextSchema = z.lazy(() =>
  z.union([
    z.object({ rootWorkerId: uuid, rootVersion: count }),
    z.object({ squadId: uuid, squadVersion: count }),
  ]),
);

export const skillSelectionQuerySchema = z.lazy(() =>
  z.object({
    source: z._default(z.enum(["PERSONAL", "SKILLHUB"]), "PERSONAL"),
    query: z._default(line(200, 0), ""),
    page: z._default(integer(1, 1_000_000), 1),
    pageSize: z._default(integer(1, 100), 20),
  }),
);
