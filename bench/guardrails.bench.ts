/** The wait for a response's first chunk through the control plane, with 100 guardrail rules and with none. */
import { once } from "node:events";
import { Agent, createServer, request, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { GUARDRAIL_OPTIONS, type GuardrailRule } from "@corvane/client-sdk/governance/guardrails.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import { median, report } from "./report.ts";

const ROUNDS = 300;
const WARM_UP = 50;

const upstream = createServer((incoming, response) => {
  incoming.resume().on("end", () => {
    response.writeHead(200, { "content-type": "text/event-stream" }).end("data: first\n\n");
  });
}).listen(0, "127.0.0.1");
await once(upstream, "listening");
const baseUrl = `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/chat/completions`;

const plane = await startControlPlane();
const { accessToken } = openLoginSession(plane, createAccount(plane, "lin@example.com").id);
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
async function addWorkspace(slug: string) {
  const names = { name: slug, slug, workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  connectTestModel(plane, { tenantId, workspaceId }, { baseUrl, models: ["m"] });
  return { tenantId, workspaceId, provider: "CUSTOM" };
}
const [free, guarded] = [await addWorkspace("free"), await addWorkspace("guarded")];

/** All are compared with each call. A fifth also looks for data that isn't there. */
const rules = Array.from({ length: 100 }, (_, index): GuardrailRule => {
  const searches = index % 5 === 0;
  return {
    name: `Rule ${index}`,
    capability: "model.call",
    resourceType: "model",
    resourceId: searches ? "*" : `OPENAI/model-${index}*`,
    effect: "DENY",
    settings: searches
      ? { sensitiveTypes: [...GUARDRAIL_OPTIONS.sensitiveTypes], checkpoints: ["messages"] }
      : {},
  };
});
await client.configureGuardrailsV1(
  guarded.tenantId,
  guarded.workspaceId,
  '"0"',
  { mode: "ENFORCING", defaultEffect: "ALLOW", rules },
  accessToken,
);

const agent = new Agent({ keepAlive: true });
async function timeToFirstChunk(place: typeof free, content: string): Promise<number> {
  const start = performance.now();
  const headers = { authorization: `Bearer ${accessToken}`, "content-type": "application/json" };
  const sent = request(modelGatewayUrl(plane.baseUrl(), place), { agent, method: "POST", headers }).end(
    content,
  );
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  if (response.statusCode !== 200) throw new Error(`HTTP ${response.statusCode}`);
  const ended = once(response, "end");
  await once(response, "data");
  const time = performance.now() - start;
  await ended;
  return time;
}

for (const [what, repeats] of [
  ["a question", 20],
  ["a long conversation", 8000],
] as const) {
  const history = "今天的会议纪要 and more. ".repeat(repeats);
  const content = JSON.stringify({
    model: "m",
    stream: true,
    messages: [{ role: "user", content: history }],
  });
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS + WARM_UP; round += 1) {
    // In turns, so that whatever else the machine does slows both.
    const measured = [
      await timeToFirstChunk(free, content),
      await timeToFirstChunk(guarded, content),
    ] as const;
    if (round >= WARM_UP) measured.forEach((time, index) => times[index]?.push(time));
  }
  report(`first chunk with 100 rules, ${what}`, median(times[1]), "ms", median(times[0]) * 1.5);
}

agent.destroy();
await plane.close();
upstream.close();
upstream.closeAllConnections();
