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

/**
 * Answers only once the whole request has arrived. Without resume the body would stay unread and
 * the end event would never come. The single chunk is sent with no delay, so the provider adds
 * little to the wait.
 */
const upstream = createServer((incoming, response) => {
  incoming.resume().on("end", () => {
    response.writeHead(200, { "content-type": "text/event-stream" }).end("data: first\n\n");
  });
}).listen(0, "127.0.0.1");
// Port 0 lets the system choose a free one, and the address can be read only after the server
// listens.
await once(upstream, "listening");
const baseUrl = `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/chat/completions`;

const plane = await startControlPlane();
const { accessToken } = openLoginSession(plane, createAccount(plane, "lin@example.com").id);
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
/**
 * Every workspace has the same upstream and the same model, so they differ only in the rules they
 * get below.
 */
async function addWorkspace(slug: string) {
  const names = { name: slug, slug, workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  connectTestModel(plane, { tenantId, workspaceId }, { baseUrl, models: ["m"] });
  return { tenantId, workspaceId, provider: "CUSTOM" };
}
const [free, guarded, searched] = [
  await addWorkspace("free"),
  await addWorkspace("guarded"),
  await addWorkspace("searched"),
];

/**
 * Denies a resource such as OPENAI/model-7*, while the benchmark calls model m of the provider
 * CUSTOM. These rules have to be looked at without applying, and the default effect ALLOW lets the
 * call through.
 */
const rule = (index: number, change: Partial<GuardrailRule> = {}): GuardrailRule => ({
  name: `Rule ${index}`,
  capability: "model.call",
  resourceType: "model",
  resourceId: `OPENAI/model-${index}*`,
  effect: "DENY",
  ...change,
});
const configure = (place: typeof free, rules: readonly GuardrailRule[]) =>
  client.configureGuardrailsV1(
    place.tenantId,
    place.workspaceId,
    '"0"',
    { mode: "ENFORCING", defaultEffect: "ALLOW", rules },
    accessToken,
  );
const indexes = Array.from({ length: 100 }, (_, index) => index);
await configure(
  guarded,
  indexes.map((index) => rule(index)),
);
/** They look for data that isn't there. */
const settings = { sensitiveTypes: [...GUARDRAIL_OPTIONS.sensitiveTypes], checkpoints: ["messages"] };
// Every fifth rule, from 0 to 95, covers all resources and has the search settings: 20 of them.
// The other 80 are like those of the guarded workspace.
await configure(
  searched,
  indexes.map((index) => rule(index, index % 5 === 0 ? { resourceId: "*", settings } : {})),
);

/**
 * Keeps connections open between requests, so that setting one up is not part of every time.
 */
const agent = new Agent({ keepAlive: true });
async function timeToFirstChunk(place: typeof free, content: string): Promise<number> {
  const start = performance.now();
  const headers = { authorization: `Bearer ${accessToken}`, "content-type": "application/json" };
  const sent = request(modelGatewayUrl(plane.baseUrl(), place), { agent, method: "POST", headers }).end(
    content,
  );
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  if (response.statusCode !== 200) throw new Error(`HTTP ${response.statusCode}`);
  // Listens for the end before waiting for the data, because the end may follow the only chunk so
  // closely that a later listener would miss it.
  const ended = once(response, "end");
  await once(response, "data");
  const time = performance.now() - start;
  // The time is already taken. Waiting for the end frees the connection for the next request.
  await ended;
  return time;
}

for (const [what, repeats] of [
  ["a question", 20],
  ["a long conversation", 8000],
] as const) {
  // The piece has 18 characters, so the question has 360 and the long conversation 144,000.
  const history = "今天的会议纪要 and more. ".repeat(repeats);
  const content = JSON.stringify({
    model: "m",
    stream: true,
    messages: [{ role: "user", content: history }],
  });
  const places = [free, guarded, searched];
  const times = places.map((): number[] => []);
  // 350 rounds, of which the first 50 are run but not recorded, so that compiling the code and
  // opening connections don't count.
  for (let round = 0; round < ROUNDS + WARM_UP; round += 1) {
    // In turns, so that whatever else the machine does slows all.
    for (const [index, place] of places.entries()) {
      const time = await timeToFirstChunk(place, content);
      if (round >= WARM_UP) times[index]?.push(time);
    }
  }
  // In the order of places. Both limits below come from the workspace without rules, measured in
  // the same rounds.
  const [without = 0, withRules = 0, withSearch = 0] = times.map(median);
  report(`first chunk with 100 rules, ${what}`, withRules, "ms", without * 1.5);
  // Otherwise the conversation passes unread.
  report(`where 20 of them search what the model reads, ${what}`, withSearch, "ms", without * 1.5);
}

// Ends the connections kept open here before the servers close.
agent.destroy();
await plane.close();
// Closing only refuses new connections and waits for those in use, so the remaining ones are cut
// afterwards.
upstream.close();
upstream.closeAllConnections();
