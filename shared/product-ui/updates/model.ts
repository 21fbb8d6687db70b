import type { DesktopUpdateState } from "../../../src/shared/updates/types.ts";

/** Release notes in the page's language. */
export interface ProductReleaseNotes {
  readonly version: string;
  readonly publishedAt?: string;
  readonly title: string;
  readonly summary: string;
  readonly details: string;
}

export interface ProductUpdateModel {
  readonly automaticChecks: boolean;
  readonly automaticDownloads: boolean;
  readonly currentVersion: string;
  readonly currentReleaseNotes?: ProductReleaseNotes;
  readonly description: string;
  readonly latestReleaseNotes?: ProductReleaseNotes;
  readonly lastCheckedAt?: string;
  /** A percentage, only while downloading. */
  readonly progress?: number;
  readonly canRetryDownload: boolean;
  readonly rollbackAllowed: boolean;
  readonly stage: DesktopUpdateState["kind"];
  readonly targetVersion?: string;
  readonly title: string;
}

/** "retry" goes on with a download that has failed. */
export type UpdateAction = "check" | "download" | "retry" | "install" | "rollback";

/** What the user can do next; nothing while something is under way. */
export function nextUpdateAction({
  canRetryDownload,
  rollbackAllowed,
  stage,
}: ProductUpdateModel): UpdateAction | undefined {
  if (stage === "available") return "download";
  if (stage === "ready") return "install";
  if (canRetryDownload) return "retry";
  if (rollbackAllowed) return "rollback";
  return ["checking", "downloading", "installing", "restarting"].includes(stage) ? undefined : "check";
}
