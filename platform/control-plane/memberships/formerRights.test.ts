import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { testAgent } from "../agents/testing/workers.ts";
import { libraryRights } from "../knowledge/access.ts";
import { libraries } from "../knowledge/store.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

test.each(["removed", "gone"])(
  "whoever was %s and comes back is let into private things anew",
  async (how) => {
    const { plane, scope, addMember } = await startTestWorkspace();
    const { workspaceId } = scope;
    const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
    const apiOf = (member: typeof scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
    const owner = apiOf(scope);
    const ben = addMember("MEMBER", "ben@example.com");
    const { actorId } = ben;
    const other = addMember("MEMBER", "other@example.com").actorId;

    const project = await owner.createProjectV1({
      name: "Merger",
      description: "",
      status: "PLANNED",
      visibility: "PRIVATE",
      sharingTargets: [actorId, other].map((id) => ({ type: "MEMBER", id })),
    });
    const agent = await owner.createAgentV1(testAgent("Analyst", { visibility: "PRIVATE" }));
    const { version } = await owner.getRuduzororResourcePermissionsV1("AGENT", agent.id);
    await owner.replaceRuduzororResourcePermissionsV1("AGENT", agent.id, `"${version}"`, {
      grants: [{ subjectKind: "MEMBER", subjectId: actorId, action: "READ", effect: "ALLOW" }],
    });
    const flow = (await owner.createOrchestrationV1({ name: "Payroll", description: "" })) as {
      readonly id: string;
    };
    await owner.updateOrchestrationUsageAccess(flow.id, {
      scope: "SPECIFIED",
      memberIds: [actorId, other],
      expectedVersion: 0,
    });
    const addLibrary = (fields: object) =>
      libraries.create(plane, scope, "KnowledgeLibraryCreated", {
        name: "Library",
        description: "",
        visibility: "members",
        readerIds: [actorId, other],
        editorIds: [actorId],
        reviewerIds: [],
        maximumFileMb: null,
        ...fields,
      }).id;
    const [library, open, reviewed] = [
      addLibrary({}),
      addLibrary({ visibility: "workspace" }),
      addLibrary({ reviewerIds: [actorId] }),
    ];
    const mayRead = async (member: typeof scope) => {
      const api = apiOf(member);
      return [
        (await api.listProjectsV1("", "", "10")).items.length === 1,
        (await api.listAgentsV1("")).length === 1,
        libraryRights({ ...member, role: "MEMBER" }, libraries.get(plane, scope, library)).read,
      ];
    };
    expect(await mayRead(ben)).toEqual([true, true, true]);

    if (how === "gone") await apiOf(ben).leaveWorkspaceV1('"1"');
    else await owner.removeWorkspaceMemberV1(actorId, '"1"');
    const again = addMember("MEMBER", "ben@example.com");
    expect(again.actorId).toBe(actorId);
    expect(await mayRead(again)).toEqual([false, false, false]);
    expect((await owner.getProjectV1(project.id)).sharingTargets).toEqual([{ type: "MEMBER", id: other }]);
    expect((await owner.loadOrchestrationUsageAccess(flow.id)).memberIds).toEqual([other]);
    // Without them, everybody could write to the one, and nobody would hear of what waits in the other.
    expect(libraries.get(plane, scope, open).editorIds).toEqual([actorId]);
    expect(libraries.get(plane, scope, reviewed).reviewerIds).toEqual([actorId]);
  },
);
