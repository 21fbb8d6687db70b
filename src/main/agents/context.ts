import type { ControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import { strongVersion } from "@corvane/client-sdk/validation/entityTag.ts";
import { isString, isUuid } from "@corvane/client-sdk/validation/values.ts";
import type { DesktopWorkspaceHostSupervisor } from "../hostProgram/workspaces/workspaceHostSupervisor.ts";
import type { DesktopAuthService } from "../identity/auth/authService.ts";
import { currentWorkbenchAccess } from "../identity/ownerAccess.ts";
import { workspaceScope, type ScopeIdentity } from "../identity/workspaceScope.ts";
import type { RunJournal } from "./delegation/mentionRuns.ts";
import { LoadCache } from "./loadCache.ts";
import { readersCheck } from "./readers.ts";

export const desktopAgentReadTimeoutMs = 6000;
export const ID_INVALID = "DESKTOP_AGENT_ID_INVALID";

export interface AgentServiceScope {
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly actorId: string;
  readonly currentRole: string;
  readonly bearer: string;
}

export interface AgentsServiceOptions {
  readonly client: ControlPlaneClient;
  readonly identity: ScopeIdentity & Pick<DesktopAuthService, "authorizeAgentWorkspace">;
  readonly baseUrl: string;
  /** Reads do without it; runs and tests need it. */
  readonly runtimeIdentity?: Pick<
    DesktopWorkspaceHostSupervisor,
    "healthSnapshot" | "executionLocationRollout" | "enqueueDirect" | "withOriginAssertion"
  >;
  readonly fetchImpl?: typeof fetch;
  readonly runJournal?: RunJournal;
}

export function requireUuid(...ids: readonly unknown[]): void {
  if (!ids.every(isUuid)) throw new Error(ID_INVALID);
}

export const strongEtag = (version: number): string =>
  strongVersion(version, "DESKTOP_AGENT_VERSION_INVALID");

export const requireVersion = (version: number): void => void strongEtag(version);

export function problemCode(failure: unknown): string | undefined {
  const code = failureField(failure, "code");
  return isString(code) ? code : undefined;
}

/** Only an error's message reaches a page, so the code that it may learn becomes the message. */
export async function withProblemCode<Result>(
  codeOf: (failure: unknown) => string | undefined,
  fallback: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  try {
    return await operation();
  } catch (cause) {
    throw new Error(codeOf(cause) ?? fallback, { cause });
  }
}

export function decodeBase64(value: string, code: string): Buffer {
  if (value.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(value)) throw new Error(code);
  return Buffer.from(value, "base64");
}

/** What the parts of the agents service share. */
export function createAgentsContext(options: AgentsServiceOptions) {
  const { identity } = options;
  const ownerScope = workspaceScope(identity, {
    denied: "DESKTOP_AGENT_WORKSPACE_SCOPE_DENIED",
  });

  /** A page acts in the current workspace, on the remembered authorization; a workbench call in its owner's. */
  async function scope(workspaceId: string): Promise<AgentServiceScope> {
    requireUuid(workspaceId);
    if (!currentWorkbenchAccess())
      return { ...(await identity.authorizeAgentWorkspace(workspaceId)), workspaceId };
    const { tenantId, actorId, role, bearer } = await ownerScope(workspaceId);
    return { tenantId, workspaceId, actorId, currentRole: role, bearer };
  }

  return {
    ...options,
    fetchImpl: options.fetchImpl ?? ((...request: Parameters<typeof fetch>) => fetch(...request)),
    cache: new LoadCache(),
    requireReaders: readersCheck(options.client),
    scope,
    /** Resolves the scope and checks the ids. `path` is the leading arguments of an operation on them. */
    target: async <const Ids extends readonly string[]>(workspaceId: string, ...ids: Ids) => {
      const resolved = await scope(workspaceId);
      requireUuid(...ids);
      return { ...resolved, path: [resolved.tenantId, workspaceId, ...ids] as const };
    },
  };
}

export type AgentsContext = ReturnType<typeof createAgentsContext>;
