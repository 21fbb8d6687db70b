/*
 * Builds a workbench in this process without a window, signs in, picks a model and hands the lot
 * to the terminal chat. The order matters: the environment is settled first, then the shell and
 * its single-instance lock, then the control plane's address, then the startup steps that supply
 * the sign-in service and the model gateway. Only after signing in can the models be listed and
 * the workbench be put together. The environment object is process.env itself, and the steps pass
 * settings on to each other by writing into it.
 */
import type { RequesterContext } from "@corvane/client-sdk/agentRuntime/workSettings.ts";
import { existsSync } from "node:fs";
import path from "node:path";
import { availableWorkbenchModelOptions } from "@corvane/client-sdk/modelProviders/options.ts";
import { createControlPlane } from "../../../platform/control-plane/controlPlane.ts";
import { readDesktopKey } from "../../../platform/control-plane/desktopKey.mjs";
import { applicationDataFolder } from "../../../platform/desktop-shell/application/folders.mjs";
import { openDesktopShell } from "../../../platform/desktop-shell/index.ts";
import { placeOfLocalControlPlane } from "../../../scripts/controlPlane.mjs";
import { ShellAgentRuntimeHost } from "../../../src/host/agentRuntime/runtimeHost/agentRuntimeHost.ts";
import { VerifiedAgenticCliPort } from "../../../src/host/agentRuntime/cliPort/verifiedAgenticCliPort.ts";
import { configureDesktopDiagnostics } from "../../../src/host/diagnostics/log.ts";
import { authRuntime, desktopAuth } from "../../../src/host/identity/authRuntime.ts";
import { identityDirectory } from "../../../src/host/identity/sessionStore.ts";
import { modelGateway, workspaceModelGateway } from "../../../src/host/modelGateway/modelGateway.ts";
import { network } from "../../../src/host/network/mainProcessFetch.ts";
import {
  createAgenticChildEnvironment,
  repairDesktopProcessPath,
} from "../../../src/host/processes/childEnvironment.ts";
import { configuration } from "../../../src/host/configuration/configuration.ts";
import { applyIdentity, servicePlatform } from "../../../src/host/startup/entry.ts";
import { DesktopHost } from "../../../src/host/lifecycle/host.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../../../src/host/workbench/store/workbenchSessionStore.ts";
import type { DesktopAuthService } from "../../../src/main/identity/auth/authService.ts";
import type { WorkbenchAccessContext } from "../../../src/main/identity/ownerAccess.ts";
import { resolveDevelopmentUserDataPath } from "../../../src/main/shell/applicationIdentity.ts";
import { DesktopWorkbench } from "../../../src/main/workbench/desktopWorkbench.ts";
import type { WorkbenchDirectories } from "../../../src/main/workbench/engine/state.ts";
import type { WorkbenchModelSelection } from "@corvane/client-sdk/workbench/models.ts";

const CHECKOUT = path.join(import.meta.dirname, "../../..");
const RUNTIME = path.join(CHECKOUT, "platform/agent-runtime/main.ts");

/**
 * Conversation sends this as the directory bookmark with each message, whether it begins a session
 * or resumes one.
 */
export const CHAT_BOOKMARK = "selection:chat";

/**
 * What a conversation needs to send a message, together with the way to shut everything down. The
 * model's provider and id go into requests, while modelName is for display.
 */
export interface ChatHost {
  readonly workbench: DesktopWorkbench;
  readonly directory: string;
  readonly access: WorkbenchAccessContext;
  readonly model: WorkbenchModelSelection;
  readonly modelName: string;
  end(): Promise<void>;
}

/** Where nobody has signed in to the development build, the chat has data and a control plane of its own. */
function chooseData(environment: NodeJS.ProcessEnv): void {
  // A root that is already set wins, and no login is looked for.
  if (environment.CORVANE_DEV_INSTANCE_ROOT) return;
  const applications = applicationDataFolder(process.platform, environment);
  const login = path.join(
    identityDirectory(resolveDevelopmentUserDataPath(applications)),
    "session.local.json",
  );
  // With session.local.json in place the variable stays unset and the chat uses that login.
  // Without it, the data goes to a folder “Corvane Dev chat” among the application data, apart
  // from the development build's own.
  if (!existsSync(login)) environment.CORVANE_DEV_INSTANCE_ROOT = path.join(applications, "Corvane Dev chat");
}

/** A control plane on this machine tells its codes, so that a person for the chat can sign in by itself. */
async function signIn(
  service: DesktopAuthService,
): Promise<{ access: WorkbenchAccessContext; requester: RequesterContext }> {
  if (!(await service.status()).authenticated) {
    const { challengeId, developmentCode } = await service.requestCode("chat@example.com");
    // Signing in by itself works only where the service returns the code along with the challenge.
    // Elsewhere the code is absent and a person has to sign in through the application.
    if (!developmentCode) throw new Error("Nobody is signed in. Sign in with the application first.");
    await service.verifyCode(challengeId, developmentCode);
  }
  // Loaded a second time after a workspace is created, since the first answer lists none and the
  // lookup below would find nothing. An identity that has workspaces but no current one among them
  // is an error; none is picked in its place.
  let identity = await service.loadWorkbenchIdentity();
  if (!identity.workspaces.length) {
    await service.createWorkspace({ name: "Terminal", slug: "terminal", workItemPrefix: "CHAT" });
    identity = await service.loadWorkbenchIdentity();
  }
  const { actorId, loginSessionId, workspaces, currentWorkspaceId, locale, displayName } = identity;
  const workspace = workspaces.find(({ id }) => id === currentWorkspaceId);
  if (!workspace) throw new Error("No workspace is chosen. Choose one in the application first.");
  const owner = { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId };
  return {
    access: { loginSessionId, owner },
    requester: { locale, displayName, aboutMe: "", enterpriseContext: workspace.agentContext },
  };
}

/** The host's side of the product as far as a conversation needs it, without a window. */
export async function openChatHost(directory: string): Promise<ChatHost> {
  const environment = process.env;
  environment.CORVANE_HEADLESS = "1";
  // Has to come before the shell is opened and the identity applied, as both are given this
  // environment.
  chooseData(environment);
  const shell = openDesktopShell({ name: "Corvane Dev", folder: CHECKOUT, environment });
  const { application } = shell;
  const identity = applyIdentity(application, environment);
  const { userData, home } = application.paths;
  configureDesktopDiagnostics(userData);
  // Taken before the control plane, the session store or the workbench exist, so a second process
  // on the same login stops here with nothing of these to close.
  if (!(await application.requestSingleInstanceLock())) {
    throw new Error("The application is running with this login. End it first.");
  }

  const place = await placeOfLocalControlPlane();
  // There are three cases. Without a place, the environment keeps the address it has. A place with
  // a socket gets a control plane that runs in this process. A place without a socket starts none,
  // yet its port and key are still used below.
  const plane = place?.socket && createControlPlane({ dataRoot: place.folder });
  if (place) {
    environment.CORVANE_DEV_API_URL = `http://127.0.0.1:${place.port}`;
    environment.CORVANE_DEV_DESKTOP_KEY = readDesktopKey(place.folder);
  }
  if (plane && place?.socket) await plane.listen(place.socket);

  const { platform } = application;
  await repairDesktopProcessPath(environment, platform, home);
  const host = new DesktopHost({
    shell,
    identity,
    environment,
    platform: servicePlatform(application, environment),
  });
  // Run one after another, each awaited before the next. The services asked for with host.use
  // further down are requested only once all steps are through.
  for (const step of [...configuration, network, authRuntime, modelGateway]) await step.run(host);
  const { service, client, accessTokens } = host.use(desktopAuth);
  const { access, requester } = await signIn(service);
  const { tenantId, workspaceId } = access.owner;
  const providers = await client.listAvailableModelsV1(tenantId, workspaceId, await accessTokens.load());
  const models = availableWorkbenchModelOptions(providers);
  // The default model, or else the first in the list. With models A and B and no default it is A;
  // an empty list ends the start with the error below.
  const model = models.find(({ isDefault }) => isDefault) ?? models[0];
  if (!model) throw new Error("The workspace has no model.");

  const nodePath = process.execPath;
  const runtimeHost = new ShellAgentRuntimeHost({
    nodePath,
    runtimePath: RUNTIME,
    cwd: userData,
    environment: createAgenticChildEnvironment(environment, nodePath, platform),
  });
  const store = new SqliteJsonlWorkbenchSessionStore(path.join(userData, "chat"));
  const cli = new VerifiedAgenticCliPort({
    application: { version: application.version, platform, environment, home, userData },
    runtimeHost,
    nodePath,
    agenticRuntimePath: RUNTIME,
    workspaceModelGateway: host.use(workspaceModelGateway),
  });
  // Naming the folder on the command line is the grant.
  const directories: WorkbenchDirectories = {
    // Compares the exact path: with /work/a granted, /work/a/b is refused as well. The caller
    // resolves symbolic links before passing the folder, so a path that still contains one doesn't
    // match.
    authorizeDirectory: async (wanted) =>
      wanted === directory ? directory : Promise.reject(new Error("DIRECTORY_SCOPE_DENIED")),
    approve: () => undefined,
    forgetProject: async () => undefined,
  };
  const workbench = new DesktopWorkbench(cli, directories, store);
  // Each request gets the same requester, read once at sign-in. A name or locale changed while the
  // chat runs shows up only in the next run.
  workbench.setRequesterContextResolver({ resolve: async () => requester });
  return {
    workbench,
    directory,
    access,
    model: { provider: model.provider as WorkbenchModelSelection["provider"], model: model.model },
    modelName: model.displayName,
    // Goes from the user to what it uses: the workbench works through the runtime host and writes
    // to the store, so it is wound up before either is closed. The control plane follows, if one
    // was started here, and the exit comes last because nothing after it could be relied on to
    // run.
    async end() {
      await workbench.prepareForQuit();
      await runtimeHost.stop();
      await store.close();
      await plane?.close();
      application.exit(0);
    },
  };
}
