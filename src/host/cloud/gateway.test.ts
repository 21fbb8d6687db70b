import { randomUUID } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { sandboxUploadForm } from "@corvane/client-sdk/cloud/sandbox.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { sweepLeases } from "../../../platform/control-plane/cloud/sandbox/leases.ts";
import { findFile } from "../../../platform/control-plane/files/fileStore.ts";
import { workerSkills } from "../../../platform/control-plane/skills/services.ts";
import { createWorkAgent } from "../../../platform/control-plane/workItems/testing/agents.ts";
import { isDeliverableName } from "./task/delivery.ts";
import { startSandbox } from "./testing/sandbox.ts";

type Handle = Awaited<ReturnType<Awaited<ReturnType<typeof startSandbox>>["openTask"]>>;

const LEASE = "WORKBENCH_CLOUD_SANDBOX_LEASE";

const proxy = ({ server }: Handle, kind: string, init: RequestInit = {}, query = "", holder = server) =>
  fetch(server.url.replace("/mcp/", `/${kind}/`) + query, {
    ...init,
    headers: { authorization: holder.headers[0].value },
  });

/** As the agent calls it. */
async function callTool(handle: Handle, name: string, input: object): Promise<string> {
  const body = JSON.stringify({
    jsonrpc: "2.0",
    id: 1,
    method: "tools/call",
    params: { name, arguments: input },
  });
  const response = await proxy(handle, "mcp", { method: "POST", body });
  if (!response.ok) return String(response.status);
  return (
    (await response.json()) as { result: { content: [{ text: string }] } }
  ).result.content[0].text.trim();
}
const run = (handle: Handle, cmd: string) => callTool(handle, "sandbox_execute_bash", { cmd });

/** They are written for a Unix shell. */
const testWithCommands = test.skipIf(process.platform === "win32");

testWithCommands("commands in the sandbox have the time zone of the member", async () => {
  const { openTask, client, scope } = await startSandbox();
  await client.reportTimeZoneV1(scope.workspaceId, { timeZone: "Asia/Shanghai" }, scope.accessToken);
  expect(await run(await openTask(), "date +%z")).toBe("+0800");
});

const changing = (fields: object) => async (_request: string, send: () => Promise<Response>) => {
  const response = await send();
  return response.status === 200
    ? Response.json({ ...((await response.json()) as object), ...fields })
    : response;
};

function useFakeClock() {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
}

test("overlapping connections share one desktop lease, whose address is trusted until it is released", async () => {
  const { gateway, scope, desktop, addMember, leaseCount } = await startSandbox();
  const [connection, again] = await Promise.all([gateway.connection(scope), gateway.connection(scope)]);
  if (connection.state !== "ready") return expect.unreachable();
  expect([again, leaseCount()]).toEqual([connection, 1]);
  const { desktopUrl } = connection;
  const page = await fetch(desktopUrl);
  expect([page.headers.get("x-frame-options"), await page.text()]).toEqual([
    "SAMEORIGIN",
    expect.stringContaining("没有图形桌面"),
  ]);
  expect((await fetch(desktopUrl.replace("/index.html", "x/index.html"))).status).toBe(401);
  const trusted = () =>
    [desktopUrl, desktopUrl.replace("127.0.0.1", "localhost"), "?"].map((url) =>
      gateway.isDesktopFrameUrl(url),
    );
  expect(trusted()).toEqual([true, false, false]);

  desktop.identity = addMember("MEMBER");
  await expect(gateway.connection(scope)).rejects.toThrow("WORKBENCH_OWNER_SCOPE_DENIED");
  expect(await gateway.connection(desktop.identity)).not.toMatchObject({ directory: connection.directory });
  expect(trusted()).toEqual([false, false, false]);
  await gateway.close();
  expect(leaseCount()).toBe(1);
  desktop.identity = addMember("VIEWER");
  expect(await gateway.available(scope.workspaceId)).toBe(false);
});

testWithCommands(
  "leases outlive the sign-in token that took them, and a night without heartbeats",
  async () => {
    useFakeClock();
    const { gateway, scope, desktop, openTask, wait, signIn, client, plane, folder } = await startSandbox();
    const sessionId = randomUUID();
    const [handle] = await Promise.all([openTask(sessionId), gateway.connection(scope)]);
    const renewed = () =>
      plane.sql.all`SELECT id FROM sandbox_leases WHERE expires_at > ${plane.now() + 240_000}`;
    const isExpired = () =>
      client.getCloudSandboxCapabilityV1(scope.tenantId, scope.workspaceId, scope.accessToken).then(
        () => false,
        () => true,
      );
    while (!(await isExpired())) {
      wait(240_000);
      desktop.identity = { ...scope, accessToken: signIn("owner@example.com").accessToken };
      vi.advanceTimersByTime(45_000);
      await handle.ensureReady();
      await vi.waitFor(() => expect(renewed()).toHaveLength(2), { interval: 5 });
    }
    await run(handle, "echo late > late.txt");
    expect(await handle.deliverAttachments(folder, ["late.txt"])).toMatchObject([{ cloudFile: {} }]);

    const sleep = async () => {
      wait(12 * 60 * 60_000);
      await sweepLeases(plane);
      vi.advanceTimersByTime(6000);
      desktop.identity = { ...scope, accessToken: signIn("owner@example.com").accessToken };
    };
    await sleep();
    expect(await run(handle, "true")).toBe("404");
    await handle.ensureReady();
    expect(await run(handle, "cat late.txt")).toContain("late");
    await sleep();
    await openTask(sessionId);
    await expect(handle.ensureReady()).rejects.toThrow(`${LEASE}_NOT_FOUND`);
  },
);

testWithCommands("a lease reaches only its own folder, with only its own token", async () => {
  const { openTask, folder, addMember, client, scope } = await startSandbox();
  const [handle, other] = [await openTask(), await openTask()];
  await run(other, "echo secret > theirs.txt");
  expect(
    await run(
      handle,
      `ln -s /etc outside; ln -s '${folder}/new' dangling; cd '${handle.workingDirectory}'; pwd`,
    ),
  ).toBe(handle.workingDirectory);
  for (const path of [
    "../x",
    "a/../../x",
    "/etc/hosts",
    "outside/hosts",
    `${other.workingDirectory}/theirs.txt`,
  ]) {
    expect(await callTool(handle, "sandbox_read_file", { path })).toBe("SANDBOX_PATH_INVALID");
    expect(
      (await proxy(handle, "file-download", {}, `?${new URLSearchParams({ path }).toString()}`)).status,
    ).toBe(400);
    expect(
      (await proxy(handle, "file-upload", { method: "POST", body: sandboxUploadForm(path, new Blob(["x"])) }))
        .status,
    ).toBe(400);
    await expect(handle.deliverAttachments(folder, [path])).rejects.toThrow(/PATH_INVALID|READ_FAILED:400/);
  }
  await callTool(handle, "sandbox_write_file", { path: "dangling", content: "x" });
  await expect(readFile(`${folder}/new`)).rejects.toThrow("ENOENT");
  for (const [kind, method] of [
    ["mcp", "POST"],
    ["file-upload", "POST"],
    ["file-download", "GET"],
  ] as const)
    expect((await proxy(other, kind, { method }, "?path=theirs.txt", handle.server)).status).toBe(401);
  const leaseId = other.server.url.split("/").at(-1) ?? "";
  await expect(
    client.renewCloudSandboxLeaseV1(
      scope.tenantId,
      scope.workspaceId,
      leaseId,
      addMember("ADMIN").accessToken,
    ),
  ).rejects.toThrow("CLOUD_SANDBOX_LEASE_NOT_FOUND");
});

testWithCommands(
  "a conversation's next lease ends the one before with its processes, and keeps the files",
  async () => {
    const { openTask, leaseCount } = await startSandbox();
    const sessionId = randomUUID();
    const first = await openTask(sessionId);
    const pid = Number(await run(first, "echo kept > kept.txt; sleep 300 & echo $!"));
    const second = await openTask(sessionId);
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
    await first.close();
    expect([await run(first, "true"), await run(second, "cat kept.txt")]).toEqual(["404", "kept"]);
    await second.close();
    expect(leaseCount()).toBe(0);
    await expect(second.ensureReady()).rejects.toThrow("aborted");
  },
);

testWithCommands(
  "a full sandbox queues a lease until one is released, or until the queue's time is up",
  async () => {
    const { openTask, desktop } = await startSandbox();
    const held = await Promise.all(Array.from({ length: 16 }, () => openTask()));
    desktop.network = changing({ expiresAt: new Date(0).toISOString() });
    await expect(openTask()).rejects.toThrow("CLOUD_SANDBOX_CAPACITY_TIMEOUT");
    desktop.network = async (request, send) => {
      const response = await changing({ expiresAt: "2999-01-01T00:00:00Z", retryAfterSeconds: 0 })(
        request,
        send,
      );
      await held[0]?.close();
      return response;
    };
    expect(await run(await openTask(), "echo in")).toBe("in");
  },
);

test.each([
  [{ workingDirectory: "/workspace" }, 0],
  [{ mcpPath: "/v1/access/other/mcp" }, 0],
  [{ mcpPath: "https://elsewhere.example/v1/access/x/mcp" }, 0],
  [{ accessToken: "short" }, 1],
])("a lease with %j is refused", async (fields, leasesLeft) => {
  const { openTask, desktop, leaseCount } = await startSandbox();
  desktop.network = changing(fields);
  await expect(openTask()).rejects.toThrow(`${LEASE}_INVALID`);
  expect(leaseCount()).toBe(leasesLeft);
});

test("failures carry a status and a code, and nothing else of the server", async () => {
  const { openTask, desktop } = await startSandbox();
  const traceId = "a".repeat(32);
  for (const [respond, message] of [
    [
      async () => Response.json({ code: "NO_QUOTA", traceId }, { status: 429 }),
      `_FAILED:429:NO_QUOTA:${traceId}`,
    ],
    [async () => Response.json({ code: "token abc", traceId: "x" }, { status: 503 }), "_FAILED:503"],
    [() => Promise.reject(new DOMException("", "TimeoutError")), "_TIMEOUT"],
    [() => Promise.reject(new TypeError("fetch failed")), "_UNAVAILABLE"],
  ] as const) {
    desktop.network = respond;
    await expect(openTask()).rejects.toHaveProperty("message", LEASE + message);
  }
});

testWithCommands("delivered files are lasting copies, registered once for each version", async () => {
  const { openTask, folder, desktop, plane, client, scope } = await startSandbox();
  const handle = await openTask();
  const deliver = (...paths: string[]) => handle.deliverAttachments(folder, paths);
  const refuse = (status: number) => {
    desktop.network = async (request, send) =>
      request.endsWith("/attachments") ? new Response(null, { status }) : send();
  };
  await run(handle, "mkdir out; echo one > out/report.md");
  refuse(500);
  expect((await deliver("out/report.md"))[0]).not.toHaveProperty("cloudFile");
  refuse(403);
  await expect(deliver("out/report.md")).rejects.toThrow("WORKBENCH_CLOUD_ATTACHMENT_ACCESS_DENIED");
  desktop.network = (_, send) => send();
  const first = await deliver("out/report.md", ` ${handle.workingDirectory}/out/report.md`);
  expect(first).toMatchObject([{ name: "report.md", mediaType: "text/markdown", size: 4, cloudFile: {} }]);
  expect(await deliver("out/report.md")).toEqual(first);

  await run(handle, "echo second > out/report.md");
  refuse(413);
  const [uploaded] = await deliver("out/report.md");
  expect(findFile(plane, uploaded?.cloudFile?.id ?? "")).toMatchObject({ fileName: "report.md", length: 7 });
  const copy = fileURLToPath(first[0]?.uri ?? "");
  expect(await readFile(copy, "utf8")).toBe("one\n");

  // Sent once more, it leaves alone what the user has corrected.
  await writeFile(copy, "corrected");
  await run(handle, "echo one > out/report.md");
  const again = await deliver("out/report.md");
  expect(await readFile(fileURLToPath(again[0]?.uri ?? ""), "utf8")).toBe("one\n");
  expect(await readFile(copy, "utf8")).toBe("corrected");
  expect(await deliver("out/report.md")).toEqual(again);

  desktop.network = (_, send) => send();
  const { tenantId, workspaceId, accessToken } = scope;
  const rule = { name: "No archives", capability: "file.upload", resourceType: "file", resourceId: "*" };
  const rules = [{ ...rule, effect: "DENY", settings: { fileScopes: ["archive"] } }] as const;
  const policy = { mode: "ENFORCING", defaultEffect: "ALLOW", rules } as const;
  await client.configureGuardrailsV1(tenantId, workspaceId, '"0"', policy, accessToken);
  await run(handle, "tar czf out/data.bin out/report.md");
  await expect(deliver("out/data.bin")).rejects.toThrow("WORKBENCH_CLOUD_ATTACHMENT_ACCESS_DENIED");

  await expect(deliver(" ")).rejects.toThrow("DELIVERY_INPUT_INVALID");
  await expect(deliver(".")).rejects.toThrow("PATH_INVALID");
});

test.each([
  ["a\tb", false, false],
  ["x".repeat(256), false, false],
  ["Con.txt", true, false],
  ["lpt²", true, false],
  ["a:b", true, false],
  ["contract.pdf", true, true],
])("the name %j is deliverable on macOS: %s, on Windows: %s", (name, onMac, onWindows) => {
  expect([isDeliverableName(name, "darwin"), isDeliverableName(name, "win32")]).toEqual([onMac, onWindows]);
});

testWithCommands(
  "skills are staged for their own user or worker only, also through a terminal that streams",
  async () => {
    const { openTask, client, scope, desktop, plane } = await startSandbox();
    const { tenantId, workspaceId, accessToken } = scope;
    const files = Object.entries({
      "SKILL.md": "---\nname: greet\ndescription: Greets\n---\nRun it.",
      "scripts/it's.sh": "#!/bin/sh\necho hello",
    }).map(([path, text]) => ({
      path,
      content: btoa(text),
      mediaType: "text/plain",
      approved: true as const,
    }));
    const content = { name: "greet", description: "Greets", files };
    const source = { layer: "PERSONAL", sourceKind: "UPLOAD", source: "", resolution: "FAIL" } as const;
    const skill = await client.importSkillV1(
      tenantId,
      workspaceId,
      { ...content, ...source },
      undefined,
      accessToken,
    );
    const handle = await openTask();
    const request = { skillId: skill.id, expectedVersion: skill.version, layer: "PERSONAL" } as const;
    const greet = ({ cloudSkillDirectory }: { cloudSkillDirectory: string }) =>
      run(handle, `"${cloudSkillDirectory}/scripts/it's.sh"`);
    const [staged, again] = await Promise.all([
      handle.materializeSkill(request),
      handle.materializeSkill(request),
    ]);
    expect(again).toBe(staged);
    expect(await greet(staged)).toBe("hello");

    const agent = await createWorkAgent(client, scope, accessToken, "Greeter");
    const own = plane.service(workerSkills).create(scope, agent.id, content);
    const assigned = {
      skillId: own.id,
      expectedVersion: own.version,
      layer: "ASSIGNED",
      workerId: agent.id,
    } as const;
    desktop.network = async (sent, send) => {
      if (sent.includes("/file-upload/")) return new Response(null, { status: 404 });
      if (!sent.includes("/mcp/")) return send();
      const events = `data: {"method":"notifications/progress"}\n\ndata: ${await (await send()).text()}\n\n`;
      return new Response(events, { headers: { "content-type": "text/event-stream" } });
    };
    expect(await greet(await handle.materializeSkill(assigned))).toBe("hello");
    for (const denied of [
      { ...request, layer: "WORKSPACE" as const },
      { ...request, expectedVersion: 99 },
      { ...assigned, workerId: ".." },
    ])
      await expect(handle.materializeSkill(denied)).rejects.toThrow("DESKTOP_CLOUD_SKILL_SCOPE_DENIED");
  },
);

test("a preparation is kept until it is released", async () => {
  const { gateway, scope } = await startSandbox();
  const id = randomUUID().toUpperCase();
  const send = (operation: "prepare" | "heartbeat" | "release") =>
    gateway.prepareTaskEnvironment(scope.workspaceId, id, operation);
  await send("prepare");
  expect(await send("heartbeat")).toMatchObject({ state: "READY", requestId: `prepare-${id}` });
  await send("release");
  await expect(send("heartbeat")).rejects.toThrow("CLOUD_SANDBOX_PREPARATION_STATE_CONFLICT");
});
