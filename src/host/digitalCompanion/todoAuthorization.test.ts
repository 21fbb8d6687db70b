import { expect, test, vi } from "vitest";
import { OstrelCliInstallationFailure } from "../../main/externalTodos/cliInstallation.ts";
import type { TodoAuthorizationSettings } from "../../main/externalTodos/members.ts";
import { DesktopTodayHomeToolService } from "../../main/todayHome/agentTools.ts";
import { createDesktopTodayRecordsService } from "../../main/todayHome/records.ts";
import { companionDesktop } from "./testing/companionDesktop.ts";

const applicationId = crypto.randomUUID();
const AUTHORIZED = { applicationId, systemName: "Kelt", status: "AUTHORIZED" } as const;

/** A member who asks for a login while the platform's tool is missing. */
async function askForLogin() {
  const desktop = await companionDesktop();
  const { id, companion, client, identity, prompts } = desktop;
  const tools = new DesktopTodayHomeToolService({
    records: createDesktopTodayRecordsService(client, identity),
    todos: {},
    assertWorkbenchActor: async () => undefined,
  });
  companion.setTodayHomeTool(tools);
  const begin = vi.fn<TodoAuthorizationSettings["beginExternalTodoAuthorization"]>();
  // The first attempt fails for want of the tool; later ones succeed with the value set below.
  begin.mockRejectedValueOnce(new Error("OSTREL_KELT_CLI_INSTALLATION_REQUIRED"));
  begin.mockResolvedValue(AUTHORIZED);
  const install = vi.fn<TodoAuthorizationSettings["prepareOstrelTools"]>();
  const settings = {
    beginExternalTodoAuthorization: begin,
    prepareOstrelTools: install,
    ostrelAuthorizationApplicationName: async () => "Kelt",
    reopenOstrelAuthorization: vi.fn<TodoAuthorizationSettings["reopenOstrelAuthorization"]>(
      async () => undefined,
    ),
    announceOstrelInstallation: vi.fn<TodoAuthorizationSettings["announceOstrelInstallation"]>(),
  };
  // A function, so that a test can ask again while the first login is still open.
  const authorize = () => companion.authorizeTodayTodo(id, applicationId, "en-US", settings);
  const outcome = authorize();
  // Whoever expects a failure looks at it later.
  outcome.catch(() => undefined);
  // The prompt arrives only after the first attempt has failed, so the tests start with the
  // installation still to be done.
  const prompt = await prompts.next();
  const { runtimeDirectory } = await companion.load(id);
  // Calls the tool as the agent does, with the token of its current turn and the companion's
  // runtime directory.
  const call = (phase: string) =>
    tools.invokeForModel(
      id,
      "corvane_authorize_todo",
      { applicationId, phase },
      runtimeDirectory,
      prompt.agent.request.todayHomeTurnToken ?? "",
    );
  return { ...desktop, settings, install, begin, authorize, outcome, prompt, call };
}

test("the companion's agent installs the tool, and the host decides each step", async () => {
  const { settings, install, begin, authorize, outcome, prompt, call } = await askForLogin();
  expect(settings.announceOstrelInstallation).toHaveBeenCalledOnce();
  // The phases have an order: no login before an installation, and no repair before an
  // installation has failed.
  expect(await call("authorize")).toEqual({ ok: false, reason: "OSTREL_KELT_CLI_INSTALLATION_REQUIRED" });
  expect(await call("repair")).toEqual({ ok: false, reason: "OSTREL_KELT_REPAIR_REQUIRES_DIAGNOSTIC" });
  install.mockRejectedValueOnce(new OstrelCliInstallationFailure("npm install", "E404"));
  const failed = { ok: false, step: "npm install", reason: "E404", repairAvailable: true };
  // Two calls at once share one installation. The mock fails only once, so a second run would have
  // succeeded and the results would differ.
  expect(await Promise.all([call("install"), call("install")])).toEqual([failed, failed]);
  expect(await call("repair")).toMatchObject({ ok: true });
  // One entry for both "install" calls, and none for the repair that was refused earlier.
  expect(install.mock.calls).toEqual([["install"], ["repair"]]);
  // A second click joins, and leads to the conversation.
  const joined = authorize();
  // Makes sure the second click has joined before the agent's turn ends.
  await vi.waitUntil(() => settings.announceOstrelInstallation.mock.calls.length === 2);
  // Still the attempt from the start: the refused "authorize" call didn't reach it.
  expect(begin).toHaveBeenCalledOnce();
  // The agent ends without asking for the login.
  prompt.end();
  // The host tries the login itself once the turn is over, and both clicks get its result.
  expect(await Promise.all([outcome, joined])).toEqual([AUTHORIZED, AUTHORIZED]);
  // The token is of no use after its turn.
  await expect(call("authorize")).rejects.toThrow();
});

test("an agent that ends without having done anything, and a sign-out, leave nobody waiting", async () => {
  const idle = await askForLogin();
  idle.prompt.end();
  // With nothing installed, the end of the turn settles the login as failed.
  await expect(idle.outcome).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_FAILED");

  const left = await askForLogin();
  // Signing out before the turn ends changes the code from failed to cancelled.
  await left.identity.logout();
  left.prompt.end();
  await expect(left.outcome).rejects.toThrow("OSTREL_KELT_AUTHORIZATION_CANCELLED");
});
