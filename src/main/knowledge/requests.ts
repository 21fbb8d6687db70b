/*
 * Connects the shared knowledge requests with the desktop service, which is taken from the shell's
 * dependencies and may be absent there.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { knowledgeCenterRequests } from "../../shared/knowledge/requests.ts";
import type { DesktopShellDependencies } from "../dependencies.ts";
import { requestRows } from "../requestRows.ts";
import type { DesktopKnowledgeCenterService } from "./service.ts";

/**
 * Merges an optional member into the shell's dependencies, which is why `serviceOf` has to check
 * for it.
 */
declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly knowledgeCenter?: Lazy<DesktopKnowledgeCenterService>;
  }
}

function serviceOf({ knowledgeCenter }: DesktopShellDependencies) {
  if (!knowledgeCenter) throw new Error("KNOWLEDGE_CENTER_UNAVAILABLE");
  return knowledgeCenter;
}

export const knowledgeCenterRows = requestRows(knowledgeCenterRequests, serviceOf, {
  // Content with a `sourcePath` names a file on disk and goes to the upload that takes a path;
  // otherwise the request carries the bytes themselves.
  upload:
    (service) =>
    (...[workspaceId, libraryId, maintenance, filename, content, privacy]) =>
      "sourcePath" in content
        ? service.uploadNativeMedia(
            workspaceId,
            libraryId,
            maintenance,
            filename,
            content.sourcePath,
            privacy,
          )
        : service.upload(workspaceId, libraryId, maintenance, filename, content.bytes, privacy),
});
