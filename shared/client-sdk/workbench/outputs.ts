/** "live" while a turn works on them, "completed" after it ended well, else "reported". */
export const workbenchOutputFreshnesses = ["live", "completed", "reported"] as const;
export type WorkbenchOutputFreshness = (typeof workbenchOutputFreshnesses)[number];

export const workbenchFileChanges = [
  "created",
  "modified",
  "deleted",
  "moved",
  "generated",
  "unknown",
] as const;
export const workbenchResourceStatuses = [
  "running",
  "completed",
  "failed",
  "stopped",
  "active",
  "available",
] as const;
export const workbenchSubagentActivityKinds = [
  "plan",
  "read",
  "search",
  "edit",
  "execute",
  "fetch",
  "think",
  "result",
  "other",
] as const;
export const workbenchSubagentActivityStatuses = [
  "pending",
  "running",
  "completed",
  "failed",
  "stopped",
] as const;
export const workbenchSourceTypes = ["local_file", "url", "user_input", "mcp"] as const;
export const workbenchSourceStates = ["discovered", "opened", "cited"] as const;

/** A file that a conversation created or changed; the path is relative to its directory. */
export interface WorkbenchFileResource {
  readonly id: string;
  readonly path: string;
  readonly change: (typeof workbenchFileChanges)[number];
}

export interface WorkbenchSubagentActivity {
  readonly id: string;
  readonly kind: (typeof workbenchSubagentActivityKinds)[number];
  readonly title: string;
  readonly detail?: string;
  readonly status: (typeof workbenchSubagentActivityStatuses)[number];
}

export interface WorkbenchSubagentResource {
  readonly id: string;
  readonly name: string;
  readonly status: (typeof workbenchResourceStatuses)[number];
  readonly activities?: readonly WorkbenchSubagentActivity[];
  readonly summary?: string;
}

export interface WorkbenchProcessResource {
  readonly id: string;
  readonly commandSummary: string;
  readonly status: (typeof workbenchResourceStatuses)[number];
  readonly exitCode?: number;
}

export interface WorkbenchBrowserResource {
  readonly id: string;
  readonly title: string;
  readonly url?: string;
  readonly status: (typeof workbenchResourceStatuses)[number];
}

export interface WorkbenchSourceResource {
  readonly id: string;
  readonly label: string;
  readonly sourceType: (typeof workbenchSourceTypes)[number];
  /** An address, a path in the conversation's directory, or a text. */
  readonly reference: string;
  readonly state: (typeof workbenchSourceStates)[number];
}

/** Everything that a conversation touches, by list. */
export interface WorkbenchResources {
  readonly files: WorkbenchFileResource;
  readonly subagents: WorkbenchSubagentResource;
  readonly processes: WorkbenchProcessResource;
  readonly browsers: WorkbenchBrowserResource;
  readonly sources: WorkbenchSourceResource;
}

interface Output {
  /** When the entry last changed: never after the snapshot's `capturedAt`. */
  readonly updatedAt: number;
}

export interface WorkbenchOutputFile extends WorkbenchFileResource, Output {
  /** The tool entry that last changed the file. */
  readonly historySequence?: number;
}

export interface WorkbenchOutputSnapshot {
  /** Rises with every change. */
  readonly revision: number;
  readonly capturedAt: number;
  readonly freshness: WorkbenchOutputFreshness;
  readonly files: readonly WorkbenchOutputFile[];
  readonly subagents: readonly (WorkbenchSubagentResource & Output)[];
  readonly processes: readonly (WorkbenchProcessResource & Output)[];
  readonly browsers: readonly (WorkbenchBrowserResource & Output)[];
  readonly sources: readonly (WorkbenchSourceResource & Output)[];
}

export type WorkbenchResourceChange<Resource> =
  | { readonly op: "remove"; readonly id: string }
  | ({ readonly op: "upsert" } & Resource);

/** What the agent runtime reports beside a tool call. */
export type WorkbenchResourceDelta = { readonly version: 1 } & {
  readonly [List in keyof WorkbenchResources]?: readonly WorkbenchResourceChange<WorkbenchResources[List]>[];
};
