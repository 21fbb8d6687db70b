/** A request with an access token to the local control plane, against a bare HTTP server in the same process. */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { Agent, createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession, refreshLoginSession } from "../platform/control-plane/login/sessions.ts";
import { median, report } from "./report.ts";

const ROUNDS = 15;
const REQUESTS = 300;
const ACCOUNTS = 500;
const REFRESHES = 20;
const LIMIT_MS = 0.25;

const dataRoot = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const plane = await startControlPlane({ dataRoot });
/**
 * 500 accounts with 20 refreshes each make 10,000 refreshes. One transaction around them saves a
 * commit for every single write.
 */
const tokens = plane.transaction(() =>
  Array.from({ length: ACCOUNTS }, (_, index) => {
    let session = openLoginSession(plane, createAccount(plane, `member-${index}@example.com`).id);
    // Each refresh starts from the token that the previous one returned. The access token of the
    // last session is the one used for requests.
    for (let count = 0; count < REFRESHES; count += 1) {
      session = refreshLoginSession(plane, session.refreshToken);
    }
    return session.accessToken;
  }),
);

/**
 * Made once in advance, so the bare server does nothing but send it. What remains is the cost of
 * HTTP itself.
 */
const body = JSON.stringify({ id: crypto.randomUUID(), displayName: "", locale: "zh-CN", version: 1 });
const bare = createServer((_request, response) => void response.end(body)).listen(0, "127.0.0.1");
// The port is chosen by the system and can't be read before the server listens.
await once(bare, "listening");
const bareUrl = `http://127.0.0.1:${(bare.address() as AddressInfo).port}`;

/**
 * Connections are reused, so setting them up doesn't hide the small difference being measured.
 */
const agent = new Agent({ keepAlive: true });
async function sendRequest(url: string, token: string): Promise<void> {
  const [response] = await once(
    request(url, { agent, headers: { Authorization: `Bearer ${token}` } }).end(),
    "response",
  );
  // An error answer may come faster than a real one, so it must not enter the times.
  if (response.statusCode !== 200) throw new Error(`Answered ${response.statusCode}`);
  // The body has to be read to its end, even though nobody needs it. Otherwise the end wouldn't
  // come and the connection couldn't be used again.
  await once(response.resume(), "end");
}

async function measure(url: string): Promise<number> {
  const start = performance.now();
  for (let count = 0; count < REQUESTS; count += 1) {
    // Steps through the accounts by 7, which shares no factor with 500, so the 300 requests of a
    // round carry 300 different tokens: 0, 7, 14 and so on, and after 497 comes 4.
    await sendRequest(url, tokens[(count * 7) % tokens.length] ?? "");
  }
  return (performance.now() - start) / REQUESTS;
}

const differences: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  // In turns, so that whatever else the machine does slows both.
  const own = await measure(`${plane.baseUrl()}/v1/me`);
  // Compared within a round and not between two medians, so that a slow round largely cancels
  // itself out.
  differences.push(own - (await measure(bareUrl)));
}
report("reading one's profile, beyond a bare response", median(differences), "ms", LIMIT_MS);

// Closes the connections kept open for reuse before the servers are asked to stop.
agent.destroy();
bare.close();
await plane.close();
rmSync(dataRoot, { recursive: true, force: true });
