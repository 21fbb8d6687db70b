/** The latency that the gateway adds to a model's first chunk, and whether it buffers any chunk. */
import { once } from "node:events";
import { Agent, createServer, request, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { storeConfiguration } from "../platform/control-plane/models/configurations.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import { installShellMainProcessFetch } from "../src/host/network/mainProcessFetch.ts";
import { WorkspaceModelGatewayBroker } from "../src/host/modelGateway/broker.ts";
import { median, report } from "./report.ts";

/**
 * Measures what the host's broker, the control plane's gateway and the two in a row add to the
 * wait for a model's first chunk. A local server plays the model, and each round sends the same
 * long conversation once through the gateway and once directly to that server. The median of the
 * differences is reported. The model holds back its second chunk until the first has arrived, so a
 * gateway that collects the whole response would leave the bench waiting forever.
 */
const ROUNDS = 400;
const WARM_UP = 50;
const LIMIT_MS = 2;
/** A conversation as it is after some work. */
const HISTORY = "今天的会议纪要 and more. ".repeat(8000);

/** A model that sends its next chunk only when the previous one has arrived. */
let goOn = () => {};
const upstream = createServer((incoming, response) => {
  // Without resume the body would stay unread and its end would never come. Waiting for the end
  // means that passing on the whole conversation counts as part of the delay.
  incoming.resume().on("end", () => {
    response.writeHead(200, { "content-type": "text/event-stream" }).write("data: first\n\n");
    // There is a single variable for this, so only one request may be under way at a time. The
    // loops below await each one before the next.
    goOn = () => void response.end("data: second\n\n");
  });
}).listen(0, "127.0.0.1");
await once(upstream, "listening");
const upstreamUrl = `http://127.0.0.1:${(upstream.address() as AddressInfo).port}/chat/completions`;

const isolatedFetch = installShellMainProcessFetch(async () => ({ direct: [] }));
const resolve = async () => ({ upstreamUrl, loadBearer: async () => "token", vision: false });
const broker = new WorkspaceModelGatewayBroker({ resolve }, isolatedFetch("model-stream"));
const lease = await broker.open({ workspaceId: "w1", provider: "CUSTOM", model: "m" });

/**
 * Connections are reused, so that setting one up doesn't count in each round.
 */
const agent = new Agent({ keepAlive: true });
const content = JSON.stringify({ model: "m", stream: true, messages: [{ role: "user", content: HISTORY }] });

/**
 * Stops the clock at the first piece of the body and not at the headers, which a gateway might
 * send on earlier.
 */
async function timeToFirstChunk(url: string, bearer: string): Promise<number> {
  const start = performance.now();
  const headers = { authorization: `Bearer ${bearer}`, "content-type": "application/json" };
  const sent = request(url, { agent, method: "POST", headers }).end(content);
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  await once(response, "data");
  const time = performance.now() - start;
  // Releases the second chunk only now that the time is taken and the first chunk is known to have
  // come through.
  goOn();
  // Reads the response to its end, since the agent can reuse a connection only after that.
  await once(response.resume(), "end");
  return time;
}

/**
 * Takes the direct time away from the time through the given address, round by round: 3.1 ms
 * against 1.9 ms counts as 1.2 ms. The first 50 of the 450 rounds are thrown away as warm-up.
 */
async function addedTime(url: string, bearer: string): Promise<number> {
  const differences: number[] = [];
  for (let round = 0; round < ROUNDS + WARM_UP; round += 1) {
    // In turns, so that whatever else the machine does slows both.
    const difference = (await timeToFirstChunk(url, bearer)) - (await timeToFirstChunk(upstreamUrl, bearer));
    if (round >= WARM_UP) differences.push(difference);
  }
  return median(differences);
}

const throughBroker = await addedTime(`${lease.baseUrl}/chat/completions`, lease.apiKey);
report("the gateway's part in the wait for a response's first chunk", throughBroker, "ms", LIMIT_MS);

// The control plane checks token, membership and the model's permission, and decrypts the key.
const plane = await startControlPlane();
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "lin@example.com").id);
const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
const scope = { tenantId, workspaceId };
/**
 * The model in use is one of 201, so the configuration isn't a trivially small one.
 */
const models = ["m", ...Array.from({ length: 200 }, (_, index) => `model-${index}`)];
/**
 * Names the signed-in account as the one member allowed to use the model, so the request passes
 * the permission check.
 */
const permissions = { m: { scope: "MEMBERS", memberIds: [actorId], version: 1 } } as const;
// The permissions come after the spread, so they replace any that the test configuration brings
// along.
storeConfiguration(plane, scope, {
  ...connectTestModel(plane, scope, { baseUrl: upstreamUrl, models }),
  permissions,
});
const gatewayUrl = modelGatewayUrl(plane.baseUrl(), { ...scope, provider: "CUSTOM" });
const throughPlane = await addedTime(gatewayUrl, accessToken);
report(
  "the control plane's part in that wait, with key and permission checked",
  throughPlane,
  "ms",
  LIMIT_MS,
);

/**
 * The broker now forwards to the control plane, which forwards to the model. The bearer it loads
 * is the account's access token, as the control plane is what it has to convince.
 */
const toPlane = async () => ({ upstreamUrl: gatewayUrl, loadBearer: async () => accessToken, vision: false });
const chainBroker = new WorkspaceModelGatewayBroker({ resolve: toPlane }, isolatedFetch("model-stream"));
const chain = await chainBroker.open({ workspaceId, provider: "CUSTOM", model: "m" });
const throughBoth = await addedTime(`${chain.baseUrl}/chat/completions`, chain.apiKey);
// The same limit as for each part alone, so the two together have to stay within 2 ms.
report("both together, as an agent's request passes them", throughBoth, "ms", LIMIT_MS);
// Closed before the control plane that it forwards to.
await chain.close();
await plane.close();

// Drops the idle connections that were kept for reuse. The upstream server then closes whatever is
// still open to it, as a kept connection could hold up the end of the process.
agent.destroy();
await lease.close();
upstream.close();
upstream.closeAllConnections();
