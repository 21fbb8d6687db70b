/*
 * Reads the three texts that a new workspace is made from.
 */
import { readTextRecord } from "../ipc/payload.ts";

export const readWorkspaceCreate = (payload: unknown) =>
  readTextRecord(payload, "name", "slug", "workItemPrefix");
