import type { KnowledgeAccess } from "./scope.ts";

/** The local capture of web pages: its jobs answer the resources below "sources/web-captures". */
export interface KnowledgeCaptureJobs {
  /**
   * `remote` sends a further resource request of the same workspace, and `current` takes its scope anew, which
   * fails once the member has left or signed out.
   */
  request(
    resource: string,
    body: unknown,
    scope: KnowledgeAccess,
    remote: (resource: string, body: unknown) => Promise<unknown>,
    current: () => Promise<KnowledgeAccess>,
  ): Promise<unknown>;
  close(): void | Promise<void>;
}
