/** What it costs to speak each provider's own protocol, and how much of a conversation its cache can keep. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { Agent, request, type IncomingMessage } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { modelGatewayUrl } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { Connection } from "../platform/agent-runtime/protocol/connection.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { ChatRequest } from "../platform/control-plane/models/chatRequest.ts";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startStrictProvider,
  STRICT_PROVIDER_KEY,
} from "../platform/control-plane/models/testing/strictProvider.ts";
import { forwardChat } from "../platform/control-plane/models/upstream/forwardChat.ts";
import { median, report } from "./report.ts";

/**
 * Passed to the event server as its only argument, so the CPU comparison reads a long stream while
 * the first-piece timing uses a server started with 1.
 */
const PIECES = 4000;
const ROUNDS = 12;
const FIRST_PIECE_ROUNDS = 200;
/**
 * Has to be a multiple of 10. The scripted model ends a turn on its tenth answer, so 30 steps are
 * 3 prompts of 10 requests, and the count is checked against this number later.
 */
const STEPS = 30;
const { signal } = new AbortController();

/**
 * The base goes to the gateway, which adds the rest of the path itself; the route is what the bare
 * read posts to. Both have to reach the same stream, or the ratio compares different work.
 */
const PROVIDERS: readonly (readonly [ModelProviderId, base: string, route: string])[] = [
  ["OPENAI", "/v1", "/v1/responses"],
  ["ANTHROPIC", "", "/v1/messages"],
  ["GOOGLE", "/v1beta/openai", "/v1beta/models/m:streamGenerateContent?alt=sse"],
];

/**
 * The server runs in a process of its own so that the CPU time it spends on writing events stays
 * out of this process's `cpuUsage`. The first thing it prints has to be its port, since the first
 * chunk of its output is taken as the whole number.
 */
async function startEventServer(pieces: number) {
  const program = path.join(import.meta.dirname, "support/eventServer.ts");
  const child = spawn(process.execPath, [program, `${pieces}`], { stdio: ["ignore", "pipe", "inherit"] });
  const [port] = (await once(child.stdout, "data")) as [Buffer];
  return { child, origin: `http://127.0.0.1:${port.toString().trim()}` };
}

const long = await startEventServer(PIECES);
const short = await startEventServer(1);
const agent = new Agent({ keepAlive: true });

/** A conversation as it is after some work. */
const messages = [
  { role: "system", content: "You are an agent. ".repeat(500) },
  ...Array.from({ length: 60 }, (_, index) => ({
    role: index % 2 === 0 ? "user" : "assistant",
    content: "今天的会议纪要 and more. ".repeat(60),
  })),
  { role: "user", content: "Go on" },
];
/**
 * Serialized once and sent by both the bare read and the gateway path, so building the JSON falls
 * outside the timings.
 */
const content = Buffer.from(JSON.stringify({ model: "m", stream: true, messages }));

/** Reads the provider's stream as it comes, and does nothing with it. */
async function* readBare(route: string): AsyncGenerator<unknown> {
  const headers = { "content-type": "application/json" };
  const sent = request(`${long.origin}${route}`, { agent, method: "POST", headers }).end(content);
  const [response] = (await once(sent, "response")) as [IncomingMessage];
  yield* response;
}

/**
 * Without a third argument it reads the long stream; the first-piece rounds pass `short` instead.
 * Nothing is sent until the consumer pulls the first chunk, so a measurement begun before the loop
 * includes the request itself.
 */
async function* readThroughGateway(
  provider: ModelProviderId,
  base: string,
  { origin } = long,
): AsyncGenerator<unknown> {
  const upstream = { provider, baseUrl: origin + base, apiKey: "key", model: "m" };
  yield* (await forwardChat(upstream, new ChatRequest(content), signal)).chunks;
}

/**
 * Gives user plus system time in microseconds for the whole process, which is why streams are
 * measured one after another and never side by side. The generator is drained here, so the request
 * and the parsing both count.
 */
async function cpuOf(chunks: AsyncIterable<unknown>): Promise<number> {
  const before = process.cpuUsage();
  for await (const _ of chunks);
  const { user, system } = process.cpuUsage(before);
  return user + system;
}

/**
 * The loop goes on to the end after the first match, so no stream is left half read when the next
 * round begins. A stream without a `"content"` chunk gives NaN, which then spoils the median
 * instead of passing as a quick answer.
 */
async function firstPieceOf(chunks: AsyncIterable<unknown>): Promise<number> {
  const start = performance.now();
  let first = Number.NaN;
  for await (const chunk of chunks)
    if (Number.isNaN(first) && String(chunk).includes('"content"')) first = performance.now() - start;
  return first;
}

for (const [provider, base, route] of PROVIDERS) {
  const ratios: number[] = [];
  const delays: number[] = [];
  // The first 3 of 15 rounds warm up the code and are thrown away, which leaves 12 ratios. Bare
  // and translated reads alternate, so a slow spell of the machine tends to touch both sides of a
  // ratio.
  for (let round = 0; round < ROUNDS + 3; round += 1) {
    const bare = await cpuOf(readBare(route));
    const translated = await cpuOf(readThroughGateway(provider, base));
    if (round >= 3) ratios.push(translated / bare);
  }
  // The `CUSTOM` provider goes through the same gateway function, so subtracting its time leaves
  // what the provider's own protocol adds. With 3.1 ms for the provider and 2.7 ms for `CUSTOM`,
  // the delay is 0.4 ms; noise can make a single one negative.
  for (let round = 0; round < FIRST_PIECE_ROUNDS; round += 1) {
    const plain = await firstPieceOf(readThroughGateway("CUSTOM", "/v1", short));
    delays.push((await firstPieceOf(readThroughGateway(provider, base, short))) - plain);
  }
  report(`${provider}: CPU time of a translated stream, by that of a bare read`, median(ratios), "×", 3);
  report(`${provider}: what translating adds to the wait for the first piece`, median(delays), "ms", 1);
}
// Kept-alive sockets and running children would hold on to resources through the second half of
// the benchmark and could keep the process from ending.
agent.destroy();
long.child.kill();
short.child.kill();

/** How much of each request, in percent, the next one repeats from its beginning. */
async function unchangedShare(provider: ModelProviderId): Promise<number> {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
  const plane = await startControlPlane();
  const { accessToken } = openLoginSession(plane, createAccount(plane, "lin@example.com").id);
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "bench" });
  const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
  const { id: workspaceId, tenantId } = await client.createWorkspaceV1(names, accessToken);
  // Answers 0 to 8 of every ten ask for a file to be written, with a thought before the call, and
  // answer 9 is plain text that ends the turn. The conversation thus grows by a thought, a call
  // and its result from one request to the next.
  using strict = await startStrictProvider((index) =>
    index % 10 === 9
      ? { text: "Done." }
      : {
          thought: "Next file. ".repeat(20),
          calls: [{ name: "write_file", input: { path: `${index}.md`, content: "A line.\n".repeat(30) } }],
        },
  );
  const model = "m";
  connectTestModel(
    plane,
    { tenantId, workspaceId },
    { provider, baseUrl: strict.baseUrl(provider), apiKey: STRICT_PROVIDER_KEY, models: [model] },
  );
  // The same gateway address serves the runtime below, but without its `/chat/completions` ending,
  // as the runtime is given a base URL.
  const gateway = modelGatewayUrl(plane.baseUrl(), { tenantId, workspaceId, provider });
  const runtimeEnvironment = {
    CORVANE_SESSION_HOME: folder,
    CORVANE_WORKSPACE_MODEL_BASE_URL: gateway.replace("/chat/completions", ""),
    CORVANE_WORKSPACE_MODEL_API_KEY: accessToken,
    CORVANE_WORKSPACE_MODEL_ID: model,
    CORVANE_WORKSPACE_MODEL_PROFILE: provider,
  };
  const runtime = spawn(
    process.execPath,
    [path.join(import.meta.dirname, "../platform/agent-runtime/main.ts"), "acp", "--cwd", folder],
    { stdio: ["pipe", "pipe", "inherit"] },
  );
  try {
    // The runtime speaks over its standard input and output, while its errors go straight to this
    // terminal. A request from its side is refused and notifications are dropped, so a session
    // that needs an answer from the client would fail here.
    const connection = new Connection(runtime.stdout, runtime.stdin, {
      request: () => Promise.reject(new Error("CLIENT_METHOD_UNKNOWN")),
      notify: () => undefined,
    });
    const call = (method: string, params: object) =>
      connection.request(method, { ...params }, signal) as Promise<{ sessionId: string }>;
    const _meta = { corvane: { runtimeEnvironment } };
    const { sessionId } = await call("session/new", { cwd: folder, mcpServers: [], _meta });
    // Prompts go out one at a time in the same session, each awaited, so every request builds on
    // the finished one before it. 30 / 10 gives turns 0, 1 and 2.
    for (let turn = 0; turn < STEPS / 10; turn += 1)
      await call("session/prompt", { sessionId, prompt: [{ type: "text", text: `Write, part ${turn}` }] });
    // A cache mark is no content.
    const bodies = strict.requests.map(({ body }) =>
      JSON.stringify(body, (key, value: unknown) => (key === "cache_control" ? undefined : value)),
    );
    // A missing or extra request, or one the strict provider refused, would make the shares below
    // meaningless, so the run stops here and shows the refusals.
    if (bodies.length !== STEPS || strict.refusals.length > 0) throw new Error(strict.refusals.join("\n"));
    // `slice(1)` shifts the list by one, so `bodies[index]` is the request just before `body`. If
    // the earlier one has 2000 characters and the first 1900 are the same, the share is 95. Text
    // added at the end of the later request costs nothing.
    const shares = bodies.slice(1).map((body, index) => {
      const before = bodies[index] ?? "";
      let same = 0;
      while (same < before.length && before[same] === body[same]) same += 1;
      return (same / before.length) * 100;
    });
    // The worst pair counts, since a single request that changes its beginning loses the cache for
    // everything after that point.
    return Math.min(...shares);
  } finally {
    // The runtime goes first because it still talks to the control plane and writes into the
    // folder. The strict provider is disposed of last, when `using` ends with the function.
    runtime.kill();
    await plane.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

// The lowest share is turned round: a worst pair of 95% is reported as 5%. Providers run one by
// one, each with a fresh control plane, runtime and folder.
for (const provider of ["OPENAI", "ANTHROPIC", "GOOGLE", "DEEPSEEK"] as const) {
  const changed = 100 - (await unchangedShare(provider));
  report(`${provider}: the most of a request that the next one doesn't repeat`, changed, "%", 5);
}
