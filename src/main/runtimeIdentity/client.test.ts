/*
 * Checks the runtime identity client against a stubbed `fetch`: how failures map to a code, a
 * status and a retry, what the requests carry, and that secrets stay out of printed forms. `setUp`
 * gives the client one canned response and, if asked, a token source that fails before anything is
 * sent.
 */
import { randomUUID } from "node:crypto";
import { inspect } from "node:util";
import { expect, test, vi } from "vitest";
import { testMetadata } from "../../host/runtimeIdentity/testing/registeredDesktop.ts";
import { RuntimeIdentityClient } from "./client.ts";
import type { MachineIdentity } from "./ports.ts";
import { OriginAssertionSecret, RuntimeRegistrationSecret } from "./secrets.ts";

/**
 * One id fills every role, so the summary and the scope agree and pass the heartbeat's scope
 * check.
 */
const ID = randomUUID();
const SECRET = "s".repeat(43);
const scope = { tenantId: ID, workspaceId: ID, actorId: ID };
const ids = { logicalRuntimeId: ID, registrationId: ID, machineIdentityId: ID, processBootId: ID };
const summary = {
  ...scope,
  ...ids,
  credentialGeneration: 1,
  readiness: "READY",
  registeredAt: "2026-05-04T08:00:00Z",
  resourceVersion: 7,
};
const registration = new RuntimeRegistrationSecret(summary, SECRET);

function setUp(response: Response, tokenFailure?: string) {
  // A response body can be read only once, so each call gets its own copy.
  const fetch = vi.fn(async (_url: string, _init: RequestInit) => response.clone());
  const load = () => (tokenFailure ? Promise.reject(new Error(tokenFailure)) : Promise.resolve("token"));
  return { fetch, client: new RuntimeIdentityClient("https://api.example/prefix/", { load }, { fetch }) };
}

const problem = (status: number, code: string) => Response.json({ code }, { status });

test.each([
  [problem(503, "lower_case"), undefined, "RUNTIME_IDENTITY_HTTP_503", 503, true],
  [problem(429, "SLOW_DOWN"), undefined, "SLOW_DOWN", 429, true],
  [problem(404, "RUNTIME_REGISTRATION_NOT_FOUND"), undefined, "RUNTIME_REGISTRATION_NOT_FOUND", 404, false],
  [new Response(""), undefined, "RUNTIME_IDENTITY_RESPONSE_INVALID", 200, false],
  [new Response(""), "DESKTOP_AUTH_REQUIRED", "DESKTOP_AUTH_REQUIRED", 401, false],
  [new Response(""), "DESKTOP_AUTH_EXPIRED", "RUNTIME_IDENTITY_NETWORK_FAILED", 0, true],
])("failure %# is classified", async (response, tokenFailure, code, status, retryable) => {
  // `lower_case` is not taken as a code and gives way to the HTTP status. Status 0 means that no
  // response arrived. An empty 200 is an answer, but not JSON, so it is not retried.
  await expect(setUp(response, tokenFailure).client.drain(scope, ID, 7)).rejects.toMatchObject({
    code,
    status,
    retryable,
  });
});

test("a heartbeat carries the credential instead of the session, and nothing follows a redirect", async () => {
  const { client, fetch } = setUp(
    Response.json({ registrationId: ID, logicalRuntimeId: ID, readiness: "ONLINE" }),
  );
  const identity = { machineInstallationId: ID } as unknown as MachineIdentity;
  // The canned body fails on its readiness after the request was sent, so the mock still records
  // the call.
  await expect(client.heartbeat(scope, registration, identity, testMetadata)).rejects.toThrow(
    "READINESS_INVALID",
  );
  await expect(client.drain(scope, ID, 7)).rejects.toThrow("RUNTIME_REGISTRATION_VIEW_INVALID");
  const [heartbeat, drain] = fetch.mock.calls;
  expect(heartbeat![1].headers).toMatchObject({ "X-Corvane-Registration-Credential": SECRET });
  expect(heartbeat![1].headers).not.toHaveProperty("Authorization");
  // The base URL keeps its own path, and its trailing slash is not doubled.
  expect(drain![0]).toBe(
    `https://api.example/prefix/v2/tenants/${ID}/workspaces/${ID}/runtime-registrations/${ID}:drain`,
  );
  expect(drain![1]).toMatchObject({
    redirect: "error",
    headers: { Authorization: "Bearer token", "If-Match": '"7"' },
  });
});

test("no printed form of a holder shows its secret", () => {
  const assertion = new OriginAssertionSecret({
    assertionId: ID,
    token: SECRET,
    expiresAt: summary.registeredAt,
  });
  for (const holder of [registration, assertion]) {
    // `showHidden` also lists non-enumerable properties, so a secret that is merely non-enumerable
    // would be found.
    expect(
      [String(holder), JSON.stringify(holder), inspect(holder, { showHidden: true })].join(),
    ).not.toContain(SECRET);
  }
});
