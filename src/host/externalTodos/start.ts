/*
 * Registers what the desktop needs for external to-dos: isolated browsers, the office platform's
 * engine and setup, and two ways to call its tools. Most of the work waits inside lazy values and
 * callbacks, so `run` itself loads neither the command-line tool nor the engine. Tool calls from
 * the workbench and from tasks both end in the product settings, but a task's call is first tied
 * to the workspace it names.
 */
import { existsSync } from "node:fs";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import type { ProductSettingsAuthorization } from "../../main/productSettings/core.ts";
import { runWithWorkbenchAccess } from "../../main/identity/ownerAccess.ts";
import { requireService } from "../../main/requestRows.ts";
import { lazy } from "../../shared/async/lazy.ts";
import { DESKTOP_OSTREL_CLI_INSTALLATION_PROGRESS_CHANNEL } from "../../shared/ipc/channels.ts";
import { isolatedBrowsers } from "../connectors/tokens.ts";
import { taskKeltTool } from "../controlPlaneBridge/start.ts";
import { digitalCompanionService } from "../digitalCompanion/start.ts";
import { desktopAuth } from "../identity/authRuntime.ts";
import { serviceToken, type StartStep } from "../lifecycle/host.ts";
import { sendToLiveWindow } from "../window/sendToLiveWindow.ts";
import { workbenchPorts } from "../workbench/ports.ts";
import { isolatedSignIns } from "./browsers.ts";
import { createOstrelImageFetch } from "./imageFetch.ts";
import { keltIntegration, keltLoginFolder } from "./keltIntegration.ts";
import { openSealedFolder } from "./sealedFolder.ts";

/** What the product settings need to reach the office platform Kelt. */
export const officePlatform = serviceToken<Pick<ProductSettingsAuthorization, "kelt" | "keltSetup">>(
  "OSTREL_KELT_AUTHORIZATION_UNAVAILABLE",
);

export const externalTodos: StartStep = {
  name: "external to-dos",
  run(host) {
    const { application } = host.shell;
    // Looked up at each call and not in `run`, so this step doesn't need the product settings to
    // be registered before it.
    const settings = () => requireService(host.services, "productSettings").load();
    const { authorizationBrowser, createTemporary } = isolatedSignIns(host);
    host.provide(isolatedBrowsers, createTemporary);

    const commandLineTool = lazy(async () => {
      // The tool is looked for in the directories of the search path, so that path must be settled
      // before the tool's code is set up.
      await host.searchPath;
      const { createOstrelCli } = await import("./cli/create.ts");
      return createOstrelCli(host);
    });
    const { userData } = application.paths;
    const loginFolder = keltLoginFolder(userData);
    // The engine and the removal below share this storage. It keeps texts in memory once read, so
    // a second one could go on serving logins that the first had removed.
    const logins = lazy(() => openSealedFolder(loginFolder));
    host.ownerData.push(async (owner) => {
      // Without the folder no login was stored, and neither the sessions module nor the storage
      // has to be loaded.
      if (!existsSync(loginFolder)) return [];
      const { OstrelSessions } = await import("@corvane/assistant-runtime/ostrel-kelt/sessions.ts");
      await new OstrelSessions(await logins.load()).removeAll(owner);
      return [];
    });
    host.provide(officePlatform, {
      kelt: keltIntegration(
        userData,
        () => ({
          fetchImpl: createOstrelImageFetch(),
          authorizationBrowser,
          // Resolved anew at each call, so a tool installed after the engine was built can be
          // found without building the engine again.
          resolveCli: async () => (await commandLineTool.load()).resolveUsableOstrelCli(),
        }),
        logins,
      ),
      keltSetup: {
        install: async (phase) => (await commandLineTool.load()).installManagedOstrelCli(phase),
        announce: (progress) =>
          void sendToLiveWindow(host.mainWindow, DESKTOP_OSTREL_CLI_INSTALLATION_PROGRESS_CHANNEL, progress),
        async recover(workspaceId, applicationId, locale, target) {
          const companion = await host.use(digitalCompanionService).load();
          return companion.authorizeTodayTodo(workspaceId, applicationId, locale, await settings(), target);
        },
      },
    });

    host.provide(
      workbenchPorts.keltTool,
      lazy(async () => ({
        // Named arguments are gathered into one object here; the locale is passed on as it came,
        // unlike in the task's call below.
        invoke: async (workspaceId, actorId, name, input, locale, reauthorize, selection) => {
          const call = { workspaceId, actorId, name, input, locale, reauthorize, selection };
          return (await settings()).invokeWorkbenchKeltTool(call);
        },
        importProfile: async (...call) => (await settings()).importWorkbenchKeltProfile(...call),
      })),
    );

    // A task belongs to its own workspace, whichever one the window shows.
    host.provide(taskKeltTool, async (workspaceId, actorId, name, input, locale, reauthorize) => {
      const { service: identity } = host.use(desktopAuth);
      const state = await identity.status();
      // Gives false when signed out and undefined when the user has no such workspace; both end in
      // the scope error.
      const workspace = state.authenticated && state.workspaces.find(({ id }) => id === workspaceId);
      if (!workspace) throw new Error("OSTREL_KELT_SCOPE_INVALID");
      const { sessionId: loginSessionId } = await identity.localSessionIdentity();
      // The tenant comes from the signed-in user's own list of workspaces, not from the caller,
      // who names only the workspace and the actor.
      const owner = { tenantId: workspace.tenantId, workspaceId, actorId };
      // An unsupported locale is dropped and doesn't fail the call.
      const language = isSupportedLocale(locale) ? locale : undefined;
      const call = { workspaceId, actorId, name, input, locale: language, reauthorize };
      // The settings are loaded inside the callback too, so loading and call both run with this
      // owner's access.
      return runWithWorkbenchAccess({ owner, loginSessionId }, async () =>
        (await settings()).invokeWorkbenchKeltTool(call),
      );
    });
  },
};
