import type { BuiltinSkillPreferencesRecord } from "../controlPlane/operations/builtinSkills.ts";
import type { RunnerDevice } from "../controlPlane/operations/runnerDevices.ts";
import type {
  RuntimeLocalSkill,
  SkillFileRecord,
  SkillHubCategory,
  SkillHubEntry,
  SkillRecord,
  SkillRevisionRecord,
} from "./records.ts";

/** Skills as pages get them. */

export type ProductSkillLayer = "personal" | "workspace" | "builtin";
export type SkillAction = "READ" | "UPDATE" | "DELETE" | "EXECUTE" | "PUBLISH";

export interface SkillSummary extends Omit<SkillRecord, "layer" | "createdAt" | "enabled"> {
  readonly layer: ProductSkillLayer;
  readonly enabled: boolean;
  readonly usageCount: number;
  readonly unapprovedFileCount: number;
  readonly allowedActions: readonly SkillAction[];
}

export interface ImportedSkill extends SkillSummary {
  /** Paths of files that may hold keys, and were not imported. */
  readonly leftOut: readonly string[];
}

/** A published skill is listed twice under one id; the hub's row is the one with `marketStatus`. */
export interface SkillRow extends SkillSummary {
  readonly ownerDisplayName: string;
  readonly usedBy: readonly never[];
  readonly runtimeName?: string | undefined;
  readonly marketStatus?: SkillHubEntry["status"];
  readonly marketControlVersion?: number;
  readonly categoryId?: string | undefined;
  readonly categoryName?: string | undefined;
  readonly addedByCurrentUser?: boolean;
  readonly personalSkillId?: string | undefined;
  /** For a personal copy of a hub skill. */
  readonly sourceMarketSkillId?: string;
  readonly marketVersion?: number;
  readonly installedMarketVersion?: number | undefined;
  readonly updateAvailable?: boolean;
}

/** What the skills page needs besides the skills. */
export interface SkillsPageSetup {
  readonly builtinSkillAvatarUrls: Readonly<Record<string, string>>;
  readonly builtinSkillPreferences: BuiltinSkillPreferencesRecord;
  readonly canCreate: boolean;
  readonly canUploadToSkillHub: boolean;
  readonly runnerDevices: readonly RunnerDevice[];
  readonly skillHubCategories: readonly SkillHubCategory[];
}

export interface SkillsPageModel extends SkillsPageSetup {
  readonly agents: readonly never[];
  readonly vaziSkills: readonly never[];
  readonly skills: readonly SkillRow[];
}

/** One page of the personal or the workspace's skills. */
export interface SkillListModel extends SkillsPageSetup {
  readonly layer: Exclude<ProductSkillLayer, "builtin">;
  readonly skills: readonly SkillRow[];
  readonly page: number;
  readonly total: number;
  readonly counts: Readonly<Record<Exclude<ProductSkillLayer, "builtin">, number>>;
  readonly hasCopies: boolean;
  readonly enabledPersonalCount: number;
}

/** Its content is the text of a text file, and empty for any other. */
export type SkillPageFile = SkillFileRecord;

export interface SkillDetailModel extends SkillRow {
  readonly skillHubCategories: readonly SkillHubCategory[];
  readonly files: readonly SkillPageFile[];
  readonly revisionsAvailable: boolean;
  readonly revisions: readonly (SkillRevisionRecord & { readonly changedByDisplayName: string })[];
}

export interface RuntimeSkillDiscovery {
  readonly runtimeId: string;
  readonly protocolFamily: string;
  readonly skills: readonly RuntimeLocalSkill[];
}

/** Beyond this many enabled skills, an agent chooses less reliably among them. */
export const RECOMMENDED_ENABLED_SKILLS = 150;

export interface SkillGuidanceSummary {
  readonly enabledPersonalCount: number;
  readonly recommendedLimit: number;
  readonly exceedsLimit: boolean;
}

export const SKILL_CLEANUP_PAGE_SIZES: readonly number[] = [10, 20, 50, 100];

export interface SkillCleanupQuery {
  readonly page: number;
  readonly pageSize: number;
  readonly refreshCatalog?: boolean | undefined;
}

export interface SkillCleanupSelection {
  readonly evaluatedAt: string;
  readonly selectionToken: string;
}

export interface SkillCleanupPage extends SkillCleanupSelection {
  readonly page: number;
  readonly pageSize: number;
  readonly enabledCount: number;
  readonly idleCount: number;
  readonly items: readonly {
    readonly id: string;
    readonly name: string;
    readonly version: number;
    readonly observedAt: string;
    readonly lastUsedAt: string | null;
  }[];
}

export interface SkillCleanupSnapshot extends SkillCleanupPage {
  readonly localTaskActive: boolean;
}

export interface SkillCleanupResult {
  readonly disabledCount: number;
  readonly retainedCount: number;
}
