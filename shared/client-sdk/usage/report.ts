import type { UsageAttribution } from "./reportQuery.ts";

/** One amount for each currency. Records without a price are in none of them. */
export interface UsageCost {
  readonly amounts: readonly { readonly value: number; readonly currency: string }[];
  readonly unpricedRecords: number;
}

export interface UsageFigures {
  readonly calls: number;
  readonly inputTokens: number;
  readonly outputTokens: number;
  readonly cacheReadTokens: number;
  readonly cacheWriteTokens: number;
  readonly totalTokens: number;
  /** Those without a price. */
  readonly unpricedTokens: number;
  readonly elapsedMillis: number;
  readonly cost: UsageCost;
}

export interface UsageDay extends UsageFigures {
  readonly date: string;
}

/** A person, agent, project, runtime or model. */
export interface UsageEntity {
  /** Empty for what belongs to none, such as a conversation without an agent. */
  readonly id: string;
  /** Absent once it is deleted, and for those who may not see it. */
  readonly name?: string | undefined;
  /** Such as a person's position or a model's provider. */
  readonly detail?: string | undefined;
  readonly avatarObjectId?: string | undefined;
  readonly avatarPreset?: string | undefined;
  /** Set by the desktop. */
  readonly avatarUrl?: string | undefined;
}

export interface UsageRow extends UsageEntity, UsageFigures {}

export interface UnpricedModel {
  readonly provider: string;
  readonly model: string;
  readonly tokens: number;
}

export interface UsageReport {
  readonly attribution: UsageAttribution;
  readonly totals: UsageFigures;
  /** Every day of the range. */
  readonly days: readonly UsageDay[];
  /** One page. */
  readonly rows: readonly UsageRow[];
  readonly total: number;
  /** The entity that the query is limited to, with its place among its kind. */
  readonly ranking: readonly (UsageEntity & { readonly place: number })[];
  /** Most tokens first. */
  readonly unpricedModels: readonly UnpricedModel[];
}
