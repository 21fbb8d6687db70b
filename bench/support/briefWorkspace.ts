/*
 * Sets up a control plane with one account, one workspace and one connected model, and builds the
 * daily brief service on top of them. The workspace has to exist before the model is connected,
 * because the connection is made for its tenant and id. The service then runs against the same
 * client, token and ids that the caller gets back, so a benchmark can also make requests of its
 * own. Everything runs until the caller calls `close`.
 */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import { connectTestModel } from "../../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../../platform/control-plane/models/testing/providerServer.ts";
import { createTodayBriefGeneration } from "../../src/main/todayHome/brief/generation/generation.ts";
import { createDesktopTodayBriefService } from "../../src/main/todayHome/brief/service.ts";
import { testSignedInState, testWorkspace } from "../../src/shared/testing/authState.ts";

/** The host's half of the daily brief on a control plane, with a model that is scripted. */
export async function startBriefWorkspace() {
  const plane = await startControlPlane();
  const baseUrl = plane.baseUrl();
  const client = createControlPlaneClient({ baseUrl, surface: "bench" });
  const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "ada@example.com").id);
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  const provider = await startProviderServer(["swift"]);
  connectTestModel(
    plane,
    { tenantId, workspaceId },
    { baseUrl: provider.baseUrl, models: ["swift"], apiKey: TEST_PROVIDER_KEY },
  );

  // The test state is overlaid with the real ids, so that the identity below describes the same
  // account and workspace as its access token.
  const state = {
    ...testSignedInState([workspaceId]),
    actorId,
    workspaces: [{ ...testWorkspace(workspaceId), tenantId }],
  };
  const service = createDesktopTodayBriefService({
    identity: { status: async () => state, loadAccessToken: async () => accessToken },
    client,
    baseUrl,
    fetchImpl: fetch,
    // News is never fetched here: a request for it fails with this error instead of reaching the
    // network.
    researchNews: () => Promise.reject(new Error("NOT_ASKED")),
    weatherUrl: baseUrl,
    generation: async (core) => createTodayBriefGeneration(core),
  });
  return {
    client,
    service,
    provider,
    state,
    workspaceId,
    actorId,
    accessToken,
    // The provider is disposed of by hand, since `using` would have stopped it as soon as this
    // function returned. The control plane, which was connected to it, closes after it.
    async close() {
      provider[Symbol.dispose]();
      await plane.close();
    },
  };
}
