/*
 * Starts a test workspace and builds a set of desktop services for each member who needs one.
 * Members share the control plane, but each desktop has its own network, client and record of
 * changed workspaces. Client requests go through the network object, where a test can intercept
 * them, while work items made with the create helper go straight to the plane's service.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import type { WorkspaceRole } from "@corvane/client-sdk/controlPlane/operation.ts";
import type { ProjectCreateInput } from "@corvane/client-sdk/projects/records.ts";
import { actAs } from "../../../../platform/control-plane/executions/queue.ts";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import {
  workItemRecords,
  type WorkItemChange,
} from "../../../../platform/control-plane/workItems/services.ts";
import { registerTestDesktop, signedInTo } from "../../../host/runtimeIdentity/testing/registeredDesktop.ts";
import type { ExecutionOrigin } from "../../hostProgram/executionOrigin.ts";
import type { ScopeIdentity } from "../../identity/workspaceScope.ts";
import { createDesktopProjectsService } from "../../projects/service.ts";
import { createWorkItemsCore } from "../context.ts";
import { createDesktopWorkItemsService } from "../service.ts";

/** A workspace on a real control plane, whose members each have the desktop's services. */
export async function startTeam(modules?: Parameters<typeof startTestWorkspace>[0]) {
  const started = await startTestWorkspace(modules);
  const { plane } = started;

  function desktopOf(scope: typeof started.scope) {
    const { workspaceId, actorId, accessToken } = scope;
    const network = {
      /** Lets a test alter or lose a request. */
      fetch: (url: string, init?: RequestInit): Promise<Response> => fetch(url, init),
      signed: 0,
    };
    const client = createControlPlaneClient({
      baseUrl: plane.baseUrl(),
      surface: "test",
      workspaceId,
      // Looks up the fetch on every request, so replacing it later also affects this client.
      // Passing the function itself would fix the first one.
      fetch: (url, init) => network.fetch(url as string, init),
    });
    // Only these two members exist; the cast hides the rest, so code that needs another identity
    // method fails at run time.
    const identity = {
      status: async () => signedInTo(scope),
      requireSession: async () => ({ actorId, accessToken, sessionId: "session" }),
    } as unknown as ScopeIdentity;
    let registered: ReturnType<typeof registerTestDesktop> | undefined;
    // The promise is stored before it settles, so concurrent callers share one registration.
    // Nothing is registered until a test first needs the runtime identity.
    const runtime = async () => (await (registered ??= registerTestDesktop(plane, scope))).identity;
    const executionOrigin: ExecutionOrigin = {
      async withOriginAssertion(id, digest, consume) {
        // Counted before the assertion is made, so failed attempts are included.
        network.signed += 1;
        return (await runtime()).withOriginAssertion(id, digest, async (assertion) => consume(assertion));
      },
    };
    const changedWorkspaces: string[] = [];
    const projects = createDesktopProjectsService(
      identity,
      (id) => changedWorkspaces.push(id),
      () => client,
    );
    const core = createWorkItemsCore({ client, identity, executionOrigin, workspaceClient: () => client });
    return {
      ...scope,
      client,
      network,
      runtime,
      projects,
      changedWorkspaces,
      core,
      items: createDesktopWorkItemsService(core),
      caller: () => actAs(plane, { ...scope, locale: "en-US" }),
      // Depends on being called as a method, because it reaches the caller through this. The title
      // comes last and wins over one in the fields.
      create(title: string, fields?: WorkItemChange) {
        return plane.service(workItemRecords).create(this.caller(), { ...fields, title });
      },
      // The fields come last, so they can override every default, even the name.
      createProject: (name: string, fields?: Partial<ProjectCreateInput>) =>
        projects.create(workspaceId, {
          name,
          description: "Plans",
          status: "ACTIVE",
          visibility: "PRIVATE",
          assigneeId: actorId,
          ...fields,
        }),
    };
  }

  return {
    ...started,
    workspaceId: started.scope.workspaceId,
    owner: desktopOf(started.scope),
    desktopOf,
    // Adds the member to the running workspace first, then builds a desktop from the scope that
    // returns.
    join: (role: WorkspaceRole, email?: string) => desktopOf(started.addMember(role, email)),
  };
}
