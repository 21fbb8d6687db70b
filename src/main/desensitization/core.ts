import type { DesensitizationArtifactCache } from "./artifactCache.ts";
import type { PolicyReader } from "./contexts.ts";
import type { DesensitizationEngine } from "./engine.ts";
import type { DesensitizationInstallerPort } from "./installer.ts";
import type { DesensitizationFileJobs } from "./jobs/fileJobs.ts";
import type { DesensitizationOriginalConfirmation } from "./jobs/originalConfirmation.ts";
import type { RedactionFiles } from "./ports.ts";
import type { ProfileStore } from "./profiles.ts";
import type { DesensitizationResults } from "./results/resultRecords.ts";
import type { RuleSynchronization } from "./ruleSynchronization.ts";
import type { ScopeService } from "./scope.ts";

/** What keeps files and the maintenance of the engine apart. Each flag is tested and set without a wait. */
export interface Activity {
  /** Preparations that use the engine. */
  preparing: number;
  /** What is installed changes, or is being removed. */
  maintenance: boolean;
  /** The start-up's activation. Nothing is redacted before it has ended, or after it has failed. */
  activation: Promise<void> | undefined;
}

/** The parts of the service that its operations share. */
export interface RedactionCore {
  readonly scopes: ScopeService;
  readonly policies: PolicyReader;
  readonly profiles: ProfileStore;
  readonly rules: RuleSynchronization;
  readonly installer: DesensitizationInstallerPort;
  readonly engine: DesensitizationEngine;
  readonly files: RedactionFiles;
  readonly jobs: DesensitizationFileJobs;
  readonly confirmations: DesensitizationOriginalConfirmation;
  readonly results: DesensitizationResults;
  readonly cache: DesensitizationArtifactCache;
  readonly activity: Activity;
  readonly statusChanged: () => void;
}
