import type { DocumentPreview } from "@corvane/client-sdk/files/previewGrant.ts";
import type { SkillFileInput, SkillUploadFile } from "@corvane/client-sdk/skills/files.ts";
import type { ImportedSkill, SkillRow } from "@corvane/client-sdk/skills/pageModels.ts";
import type {
  RuntimeLocalSkill,
  SkillHubCategory,
  SkillResolution,
  WritableSkillLayer,
} from "@corvane/client-sdk/skills/records.ts";

export interface SkillTexts {
  readonly name: string;
  readonly description: string;
}

export interface RuntimeTool {
  readonly runtimeId: string;
  readonly protocolFamily: string;
}

export interface ImportOptions {
  readonly layer: WritableSkillLayer;
  readonly resolution: SkillResolution;
}

/** What the skills screens do. A write settles once the data that they were given is current again. */
export interface SkillActions {
  readonly create: (layer: WritableSkillLayer, texts: SkillTexts) => Promise<{ readonly id: string }>;
  readonly importUploaded: (
    options: ImportOptions,
    files: readonly SkillUploadFile[],
    categoryId?: string,
  ) => Promise<unknown>;
  readonly importUrl: (options: ImportOptions, source: string) => Promise<unknown>;
  readonly discoverRuntime: (tool: RuntimeTool) => Promise<readonly RuntimeLocalSkill[]>;
  readonly importRuntime: (
    options: ImportOptions,
    tool: RuntimeTool,
    skillKeys: readonly string[],
  ) => Promise<readonly ImportedSkill[]>;

  readonly updateSkill: (skill: SkillRow, texts: SkillTexts) => Promise<unknown>;
  readonly updateSkillEnabled: (skill: SkillRow, enabled: boolean) => Promise<unknown>;
  readonly updateSkillAvatar: (skill: SkillRow, avatarDataUrl: string) => Promise<unknown>;
  readonly updateBuiltinSkillAutoInvocation: (runtimeName: string, enabled: boolean) => Promise<unknown>;
  readonly replaceImport: (skill: SkillRow, files: readonly SkillUploadFile[]) => Promise<unknown>;
  readonly deleteSkill: (skill: SkillRow) => Promise<unknown>;
  /** False when the user cancels the save dialog. */
  readonly downloadSkill: (skill: SkillRow) => Promise<boolean>;

  /** The file's content is text. */
  readonly upsertFile: (
    skill: SkillRow,
    file: SkillFileInput,
    createOnly: boolean,
  ) => Promise<{ readonly path: string }>;
  readonly deleteFile: (skill: SkillRow, path: string) => Promise<unknown>;
  readonly downloadFile: (skill: SkillRow, path: string) => Promise<boolean>;
  readonly loadFilePreview: (skill: SkillRow, path: string) => Promise<DocumentPreview>;

  /** The paths of its files that may hold keys. */
  readonly keyFilesOf: (skill: SkillRow) => Promise<readonly string[]>;
  /** Without the files with these paths. Fails for a name that the hub has, unless that skill is to be replaced. */
  readonly publishSkill: (skill: SkillRow, replaces: boolean, leftOut: readonly string[]) => Promise<unknown>;
  readonly addMarketSkill: (skill: SkillRow) => Promise<unknown>;
  readonly updateFromMarket: (skill: SkillRow) => Promise<unknown>;
  readonly checkMarketUpdates: () => Promise<readonly SkillRow[]>;
  readonly assignSkillHubCategory: (skill: SkillRow, categoryId: string) => Promise<unknown>;
  readonly createSkillHubCategory: (name: string, sortOrder: number) => Promise<SkillHubCategory>;
  readonly deleteSkillHubCategory: (category: SkillHubCategory) => Promise<unknown>;
}
