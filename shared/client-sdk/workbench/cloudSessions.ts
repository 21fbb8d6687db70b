/** The bookmark of a session that only the cloud holds, followed by the session id. */
export const CLOUD_WORKBENCH_BOOKMARK_PREFIX = "cloud-workbench-remote:";

/** The directory that a cloud session works in. */
export const cloudWorkbenchSessionDirectory = (sessionId: string): string =>
  `/workspace/sessions/${sessionId.toLowerCase()}`;

/** Whether nothing is executing the session, so that another client may take it over. */
export const isCloudWorkbenchSessionHandoffState = (state: string): boolean =>
  !["starting", "running", "recovering", "stopping"].includes(state);
