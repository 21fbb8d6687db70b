import { CLOUD_WORKBENCH_BOOKMARK_PREFIX } from "./cloudSessions.ts";

/** A conversation's working directory as screens know it. */
export interface WorkbenchDirectory {
  readonly path: string;
  /** The host's directory bookmark; empty for a logical path without a local grant. */
  readonly authorizationId: string;
  readonly binding: "project" | "conversation";
}

/** The logical directory of a session that lives in the cloud or on another client. */
export const isDesktopRemoteWorkbenchDirectory = ({ authorizationId }: WorkbenchDirectory): boolean =>
  authorizationId.startsWith(CLOUD_WORKBENCH_BOOKMARK_PREFIX) ||
  authorizationId.startsWith("corvane-web-cloud:");

export const hasLocalGrant = (directory: WorkbenchDirectory): boolean =>
  directory.authorizationId !== "" && !isDesktopRemoteWorkbenchDirectory(directory);
