/*
 * Starts the example office platform and connects it to the workspace as a source of to-dos. The
 * connection is created switched off, a login is written into the user data of the running
 * application, and then the connection is switched on and synchronized. After that an agent is
 * created and entered in the settings for automatic approval. The platform is still running when
 * it is returned, so the caller has to end it.
 */
import path from "node:path";
import { DesktopOstrelKeltService } from "@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts";
import { applicationTable } from "../../../platform/control-plane/externalTodos/applications.ts";
import { startOfficePlatform, type OfficePlatform } from "../../../platform/office-platform/site.ts";
import { testAgent } from "../../../platform/control-plane/agents/testing/workers.ts";
import { createAgent } from "../../support/agents.ts";
import { browserOf } from "../../../platform/office-platform/testing/signIn.ts";
import { openSealedFolder } from "../../../src/host/externalTodos/sealedFolder.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

const CLI = path.join(import.meta.dirname, "../../../platform/office-platform/ostrel-work-cli/index.js");

/**
 * Connects the example office platform, signed in as one of its managers, and a system that pushes its
 * to-dos. The login is written as the application would, before it looks for one.
 */
export async function seedExternalTodos(app: SignedInApplication): Promise<OfficePlatform> {
  const site = await startOfficePlatform();
  const { id: workspaceId, tenantId } = app.workspace;
  const owner = { tenantId, workspaceId };
  const kelt = applicationTable.create(app.plane, owner, "TodoApplicationCreated", {
    systemCode: "KELT",
    systemName: "Kelt",
    mappingRule: "EMPLOYEE_NUMBER",
    providerType: "OSTREL_KELT",
    pcBaseUrl: site.origin,
    // Nobody looks for a login yet.
    enabled: false,
  });
  // Lies in the user data of this very instance, which is how a login made here reaches the
  // application.
  const storage = await openSealedFolder(
    path.join(app.instance.userData, "external-integrations", "ostrel-kelt"),
  );
  // Runs the same login service in the test process, with a scripted browser in place of a person
  // and the command line tool from the repository.
  const engine = new DesktopOstrelKeltService({
    storage,
    authorizationBrowser: browserOf("1001"),
    resolveCli: async () => CLI,
  });
  // The login is kept for this member and this connection, so the id of the connection must exist
  // first.
  const scope = { ...owner, actorId: app.actorId, applicationId: kelt.id };
  await engine.ensureAuthorization(scope, { id: kelt.id, pcBaseUrl: site.origin }, "zh-CN");
  const write = { id: kelt.id, tag: null, eventType: "TodoApplicationUpdated" };
  // Switched on once the login has been written, and before the synchronization that is to use it.
  applicationTable.update(app.plane, owner, write, { enabled: true });
  await app.invoke("productSettings.synchronizeExternalTodos", workspaceId);
  await nameJudgingAgent(app, kelt.id);
  return site;
}

/** Somebody has edited the agent since an administrator named it. */
async function nameJudgingAgent(app: SignedInApplication, applicationId: string): Promise<void> {
  const { id, tenantId } = app.workspace;
  // The same agent is first entered in the settings and then changed. The other way round, the
  // change would be older than the settings and there would be nothing to notice.
  const agentId = await createAgent(app, "审批助手");
  const administration = { enabled: true, agentId, allowedActions: ["SUBMIT"], entries: [] };
  await app.invoke("productSettings.updateAutoApprovalAdmin", id, applicationId, 0, administration);
  const edited = testAgent("审批助手", { instructions: "逐项核对金额与明细。\n差旅标准以最新通知为准。" });
  await app.client.updateAgentV1(tenantId, id, agentId, '"1"', edited, app.accessToken());
}
