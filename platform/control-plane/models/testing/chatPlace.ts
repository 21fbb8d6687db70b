/*
 * Starts a control plane for a test, with a signed-in user and a new workspace, and returns the
 * means to connect a model, call it over HTTP and read the tokens counted. Signing in comes first,
 * since its token both creates the workspace and authorises the chats.
 */
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { startTestControlPlane } from "../../testing/controlPlane.ts";
import { connectTestModel, type TestModel } from "./connectTestModel.ts";

/** A workspace in the test's own control plane, with helpers to call its models. */
export async function startChatPlace() {
  const { plane, client, signIn } = await startTestControlPlane();
  const { accessToken } = signIn("lin@example.com");
  const names = { name: "Lin", slug: "lin-at-work", workItemPrefix: "LIN" };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(
    { ...names, avatar: null },
    accessToken,
  );
  // The gateway's address includes the chat path. It is cut off here to leave a base address, and
  // the chat helper below puts it back for its own calls.
  const url = (provider: string) =>
    modelGatewayUrl(plane.baseUrl(), { tenantId, workspaceId, provider }).replace("/chat/completions", "");
  return {
    client,
    accessToken,
    tenantId,
    workspaceId,
    provide: (model: TestModel) => connectTestModel(plane, { tenantId, workspaceId }, model),
    /** By the usage page. */
    tokensUsed: () =>
      plane.sql
        .get`SELECT sum(input_tokens + cache_read_tokens + cache_write_tokens + output_tokens) AS tokens FROM model_calls`?.[
        "tokens"
      ],
    /** What a program that speaks to models calls their address. */
    url,
    chat: (provider: string, body: object, signal?: AbortSignal) =>
      fetch(`${url(provider)}/chat/completions`, {
        method: "POST",
        headers: { authorization: `Bearer ${accessToken}`, "content-type": "application/json" },
        body: JSON.stringify(body),
        ...(signal && { signal }),
      }),
  };
}
