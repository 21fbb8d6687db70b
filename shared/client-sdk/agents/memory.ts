import { failureCode } from "../errors/failures.ts";
import type { RiskLevel } from "./workers.ts";

export const MEMORY_TYPES = ["CORE", "SITUATIONAL", "EPISODIC", "SEMANTIC", "DOCUMENT"] as const;
export const EXPERIENCE_RESULTS = ["SUCCEEDED", "FAILED", "PARTIAL", "UNKNOWN"] as const;

/** How a task was handled. */
export interface ProcessingExperience {
  readonly scenario: string;
  readonly methodSteps: readonly string[];
  readonly result: string;
  readonly resultStatus: (typeof EXPERIENCE_RESULTS)[number];
  readonly lessons: readonly string[];
  readonly reusableWhen: string;
}

export interface MemoryContent {
  readonly memoryType: (typeof MEMORY_TYPES)[number];
  readonly subject: string;
  readonly predicate: string;
  readonly objectText: string;
  readonly summary: string;
  /** 1 to 5. */
  readonly importance: number;
  readonly riskLevel: RiskLevel;
  /** Exactly for "EPISODIC". */
  readonly experience?: ProcessingExperience | undefined;
}

export interface MemoryCorrection extends MemoryContent {
  readonly reason: string;
}

/** A "PENDING" candidate is promoted to an "ACTIVE" memory or rejected; it keeps its id. */
export interface EmployeeMemory extends MemoryContent {
  readonly id: string;
  readonly employeeId: string;
  readonly status: "PENDING" | "REJECTED" | "ACTIVE" | "INVALIDATED";
  /** Whose message it came from. */
  readonly sourceActorId: string;
  /** Why it was corrected, rejected or invalidated. */
  readonly reason?: string;
  readonly occurredAt: string;
  readonly version: number;
  readonly updatedAt: string;
}

/** The tool by which a digital employee names such words, as its input has them. */
export const OFFER_TO_REMEMBER = "offer_to_remember";

/** What a message to digital employees says that is meant to last. Only its writer sees it, until they share it. */
export interface MemoryOffer {
  /** The message's, in its conversation. */
  readonly sourceSequence: number;
  readonly messageId?: string | undefined;
  readonly employees: readonly {
    readonly id: string;
    readonly name: string;
    readonly ownerId?: string | undefined;
  }[];
  /** Word for word. */
  readonly statements: readonly string[];
}

export interface MemorySnapshotInput {
  readonly currentJudgment: string;
  readonly risks: readonly string[];
  readonly openQuestions: readonly string[];
  readonly nextActions: readonly string[];
  readonly sourceMemoryIds: readonly string[];
}

export interface MemoryPolicyInput {
  readonly autoPromoteLowRisk: boolean;
  readonly retentionDays: number;
}

/** Snapshot and policy have version 0 until they are first saved. The lists hold the newest 1,000. */
export interface EmployeeMemoryOverview {
  readonly candidates: readonly EmployeeMemory[];
  readonly memories: readonly EmployeeMemory[];
  readonly snapshot: MemorySnapshotInput & { readonly version: number };
  readonly policy: MemoryPolicyInput & { readonly version: number };
}

export interface MemoryConsolidationResult {
  readonly status: "SUCCEEDED" | "SKIPPED" | "IN_PROGRESS";
  readonly reasonCode?: string;
}

/** The codes that a page has texts for. */
export function memoryPolicyProblemCode(failure: unknown): string | undefined {
  const code = failureCode(failure);
  return code !== undefined && /^(?:MEMORY_|RUDUZOROR_|WORKER_)/.test(code) ? code : undefined;
}
