import { writeFile } from "node:fs/promises";
import path from "node:path";
import { CHECK_REQUEST_METHOD } from "@corvane/client-sdk/toolCalls/checkRequest.ts";
import { expect, test } from "vitest";
import { startConversation } from "../testing/conversation.ts";

test("a login profile goes to the application after a click, unseen by the model", async () => {
  const profile = {
    profile: "work",
    baseUrl: "https://kelt.example",
    userId: "7",
    tenantName: "Acme",
    tirvexId: "secret-id",
    cookieHeader: "session=secret-cookie",
  };
  const authorize = (file: string) => ({ tool: "kelt_authorize", input: { profile: file } });
  const { cwd, runtime, settings, model, toolResults } = await startConversation(
    [[authorize("login.json"), authorize("broken.json")], "Done."],
    {
      answer: (method) =>
        method === "session/request_permission"
          ? { outcome: { outcome: "selected", optionId: "allow_once" } }
          : { ok: true, output: "signed in", metadata: {} },
    },
  );
  await writeFile(path.join(cwd, "login.json"), JSON.stringify({ ...profile, savedAt: 1 }));
  await writeFile(path.join(cwd, "broken.json"), JSON.stringify({ cookieHeader: profile.cookieHeader }));
  const corvane = { keltTools: { version: 1, localProfileImport: 1 } };
  await runtime.call("initialize", { clientCapabilities: { _meta: { corvane } } });
  await runtime.prompt(await runtime.open(cwd, settings), "Sign me in with login.json");
  expect(toolResults()).toEqual(["signed in", expect.stringContaining("no login profile")]);
  expect(runtime.requests.map(({ method }) => method)).toEqual([
    CHECK_REQUEST_METHOD,
    "session/request_permission",
    "corvane/session/kelt_profile_import",
    CHECK_REQUEST_METHOD,
    "session/request_permission",
  ]);
  expect(runtime.requests[2]?.params).toMatchObject({ profile });
  expect(JSON.stringify([model.requests, runtime.updates])).not.toContain("secret");
});
