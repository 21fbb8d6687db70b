import type { WorkPriority } from "../workItems/vocabulary.ts";
import type { ProjectSharingTarget } from "./sharing.ts";

export const PROJECT_STATUSES = ["PLANNED", "ACTIVE", "COMPLETED", "ARCHIVED"] as const;
export const NEW_PROJECT_STATUSES = ["PLANNED", "ACTIVE"] as const;
export const PROJECT_VISIBILITIES = ["TENANT", "PRIVATE"] as const;
/** A "LOCAL_DIRECTORY" may be listed, but not added. */
export const PROJECT_RESOURCE_TYPES = ["REPOSITORY", "DOCUMENT", "URL", "LOCAL_DIRECTORY"] as const;

export type ProjectStatus = (typeof PROJECT_STATUSES)[number];

export interface DesktopProject {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly status: string;
  readonly priority: WorkPriority;
  /** The project's owner. */
  readonly assigneeId?: string | undefined;
  readonly assigneeStatus?: string | undefined;
  readonly assigneeName?: string | undefined;
  /** A private project and its items are for its creator, its owner, its sharing targets and administrators. */
  readonly visibility: string;
  readonly sharingTargets: readonly ProjectSharingTarget[];
  readonly createdBy: string;
  readonly version: number;
  /** Of "UPDATE", "DELETE" and "CREATE_WORK_ITEM". */
  readonly allowedActions: readonly string[];
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface ProjectListItem extends DesktopProject {
  readonly workItemCount?: number | undefined;
  readonly completedWorkItemCount?: number | undefined;
}

export interface ProjectListPage {
  readonly items: readonly ProjectListItem[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

export interface ProjectResourceInput {
  readonly type: (typeof PROJECT_RESOURCE_TYPES)[number];
  readonly reference: string;
  readonly label: string;
}

export interface DesktopProjectResource extends ProjectResourceInput {
  readonly id: string;
}

export interface ProjectCreateInput {
  readonly name: string;
  readonly description: string;
  readonly status: string;
  readonly visibility: string;
  readonly assigneeId: string;
  readonly sharingTargets?: readonly ProjectSharingTarget[] | undefined;
}

/** Replaces these fields. Without `assigneeId` and `clearAssignee` the owner stays. */
export interface ProjectUpdateInput extends Omit<ProjectCreateInput, "assigneeId"> {
  readonly priority: string;
  readonly assigneeId?: string | undefined;
  readonly clearAssignee: boolean;
}
