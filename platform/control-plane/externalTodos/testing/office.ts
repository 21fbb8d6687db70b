/*
 * Sets up a test workspace connected to a running example office platform, with helpers that act
 * as a member's desktop. The platform starts first, since its address is provided to the control
 * plane as a service. shareLogin builds on signIn and then hands the login to the control plane
 * through the API, after which server code can work as that member.
 */
import path from "node:path";
import { DesktopOstrelKeltService } from "@corvane/assistant-runtime/ostrel-kelt/ostrelKelt.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { onTestFinished } from "vitest";
import { startOfficePlatform } from "../../../office-platform/site.ts";
import { browserOf } from "../../../office-platform/testing/signIn.ts";
import { controlPlaneModule } from "../../module.ts";
import { provide } from "../../services.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { exampleOffice } from "../services.ts";

const CLI = path.join(import.meta.dirname, "../../../office-platform/ostrel-work-cli/index.js");

/** A workspace with the example office platform. */
export async function startOfficeWorkspace() {
  const site = await startOfficePlatform();
  onTestFinished(site.close);
  const office = controlPlaneModule({
    name: "exampleOffice",
    provides: [provide(exampleOffice, () => ({ origin: Promise.resolve(site.origin) }))],
  });
  const started = await startTestWorkspace([office]);
  const { client, scope } = started;
  // The module learns the address in the next turn of the event loop.
  await new Promise(setImmediate);
  // Without an argument it acts as the workspace's own member; another member is called for with
  // their own token.
  const apiOf = (member = scope) => workspaceApi(client, { ...member, bearer: member.accessToken });
  const api = apiOf();
  // Asks for a page of one, since only the application counts matter here. They name an
  // application even if it has no to-dos yet.
  const { applicationCounts } = await api.listExternalTodosV1("ALL", "", "", 1, 1, "false", "", "");
  const applicationId = applicationCounts[0]?.applicationId ?? "";
  const member = { ...scope, applicationId };
  const application = { id: applicationId, pcBaseUrl: site.origin };

  /** Signs in as one of the site's people. */
  async function signIn(employeeId: string): Promise<DesktopOstrelKeltService> {
    // Each sign-in keeps its records in a map of its own, so two desktops in one test don't see
    // each other's login.
    const records = new Map<string, string>();
    const desktop = new DesktopOstrelKeltService({
      storage: {
        read: async (name) => records.get(name),
        write: async (name, text) => void records.set(name, text),
        remove: async (name) => void records.delete(name),
      },
      authorizationBrowser: browserOf(employeeId),
      // The service runs the CLI from the repository's example platform instead of looking for
      // another.
      resolveCli: async () => CLI,
    });
    await desktop.ensureAuthorization(member, application, "zh-CN");
    return desktop;
  }

  /** Shares the login, too, as the desktop does. */
  async function shareLogin(employeeId: string): Promise<DesktopOstrelKeltService> {
    const desktop = await signIn(employeeId);
    const session = JSON.stringify(await desktop.verifiedWorkflowSession(member, application));
    // Read right before sharing, because a generation that no longer matches is refused with a
    // 409. A second call reads the new generation and so replaces the first login.
    const { generation } = await api.getKeltDesktopContextV1(applicationId);
    await api.shareKeltSessionV1(applicationId, { generation, session });
    return desktop;
  }
  return { ...started, site, apiOf, api, applicationId, application, member, signIn, shareLogin };
}
