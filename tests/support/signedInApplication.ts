/**
 * The built application with a control plane of its own, already signed in and inside a workspace. It
 * does not need Vitest, so a script can use it for screenshots:
 *
 *     await using app = await startSignedInApplication({ locale: "en-US" });
 *     await app.page.getByRole("button", { name: "Settings" }).click();
 *     await app.screenshot("settings.png", { colorScheme: "dark" });
 */
import { once } from "node:events";
import { cpSync } from "node:fs";
import {
  createControlPlaneClient,
  type ControlPlaneClient,
} from "@corvane/client-sdk/controlPlane/client.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { startControlPlane, type RunningControlPlane } from "../../platform/control-plane/controlPlane.ts";
import { createAccount } from "../../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../../platform/control-plane/login/sessions.ts";
import type { ControlPlaneModule } from "../../platform/control-plane/module.ts";
import { createDesktopAuthSessionStore } from "../../src/host/identity/sessionStore.ts";
import { parsePersonalPreferences } from "../../src/main/productSettings/personalPreferences.ts";
import { FIRST_RUN_GUIDE_REVISION } from "../../src/shared/productSettings/firstRunGuideRequests.ts";
import type { TabCommand, WorkspaceTabsSnapshot } from "../../src/shared/tabs/types.ts";
import { createInstance } from "./application.ts";
import { addMember } from "./members.ts";

interface Options {
  /** "zh-CN" by default. */
  readonly locale?: Locale;
  readonly email?: string;
  readonly workspaceName?: string;
  readonly environment?: NodeJS.ProcessEnv;
  /** Such as those for a fake microphone. */
  readonly browserSwitches?: readonly string[];
  /** Leaves the guide unanswered, so that it shows. */
  readonly firstRunGuide?: boolean;
  /** Keeps the usual times of the daily brief, which is then written with the workspace's model. */
  readonly hasBriefs?: boolean;
  /** More modules for the control plane. */
  readonly modules?: readonly ControlPlaneModule[];
  /** Keeps the control plane's data on disk, in this folder. */
  readonly dataRoot?: string;
  /** The application's data of an earlier run, which it goes on with. */
  readonly userData?: string;
  /** The address at which the application reaches the control plane, such as a connection that a test cuts. */
  readonly connectThrough?: (baseUrl: string) => string;
  /** Instead of one that ends with the application. */
  readonly controlPlane?: RunningControlPlane;
  /** Makes this a second desktop of that application's account, in its workspace. */
  readonly sameAccountAs?: WorkspaceOf & { readonly actorId: string };
  /** Makes this the desktop of another member of that application's workspace, under this name. */
  readonly colleagueOf?: WorkspaceOf & { readonly name: string };
}

interface WorkspaceOf {
  readonly plane: RunningControlPlane;
  readonly workspace: Awaited<ReturnType<ControlPlaneClient["createWorkspaceV1"]>>;
}

interface ScreenshotOptions {
  readonly colorScheme?: "light" | "dark";
  readonly width?: number;
  readonly height?: number;
}

/** Of a record that isn't an error, a test would see no more than "Object". */
const throwReadably = `(failure) => {
  throw failure instanceof Error ? failure : new Error(JSON.stringify(failure));
}`;

/** Answers what a member is asked on first entering a workspace. */
export async function skipIntroductions(
  client: ControlPlaneClient,
  workspaceId: string,
  token: string,
  { firstRunGuide = false, hasBriefs = false }: Pick<Options, "firstRunGuide" | "hasBriefs"> = {},
): Promise<void> {
  const preferences = parsePersonalPreferences(
    await client.getPersonalProductPreferencesV1(workspaceId, token),
  );
  const skipped = { ...preferences, personalizationOnboardingState: "SKIPPED" } as const;
  await client.updatePersonalProductPreferencesV1(workspaceId, `"${preferences.version}"`, skipped, token);
  // A brief that writes itself would ask the models of other tests.
  if (!hasBriefs) await client.updateTodayBriefScheduleV1(workspaceId, '"0"', {}, token);
  if (!firstRunGuide)
    await client.answerFirstRunGuideV1(workspaceId, FIRST_RUN_GUIDE_REVISION, { state: "skipped" }, token);
}

export async function startSignedInApplication({
  locale = "zh-CN",
  email = "ann@example.com",
  workspaceName = "Acme",
  environment,
  browserSwitches,
  firstRunGuide = false,
  hasBriefs = false,
  modules = [],
  dataRoot,
  userData,
  connectThrough,
  controlPlane,
  sameAccountAs,
  colleagueOf,
}: Options = {}) {
  await using resources = new AsyncDisposableStack();
  const joined = sameAccountAs ?? colleagueOf;
  const startedBefore = joined?.plane ?? controlPlane;
  const plane =
    startedBefore ??
    (await startControlPlane({
      passwordHashCost: 16,
      modules,
      ...(dataRoot !== undefined && { dataRoot }),
    }));
  if (!startedBefore) resources.defer(plane.close);
  const baseUrl = plane.baseUrl();
  const client = createControlPlaneClient({ baseUrl, surface: "test", languages: () => [locale] });
  const actorId =
    sameAccountAs?.actorId ??
    (colleagueOf
      ? addMember(plane, colleagueOf.workspace.id, email, colleagueOf.name)
      : createAccount(plane, email).id);
  /** From a login of the test's own, since the application rotates the tokens of its login. */
  const accessToken = () => openLoginSession(plane, actorId).accessToken;

  let workspaceCount = 0;
  async function createWorkspace(name: string) {
    const token = accessToken();
    workspaceCount += 1;
    const slug = `workspace-${workspaceCount}`;
    const created = await client.createWorkspaceV1(
      { name, slug, workItemPrefix: "ACME", avatar: null },
      token,
    );
    await skipIntroductions(client, created.id, token, { firstRunGuide, hasBriefs });
    return created;
  }

  const connection = connectThrough?.(baseUrl) ?? baseUrl;
  const language = locale.replace("-", "_");
  const instance = createInstance(
    {
      CORVANE_DEV_API_URL: connection,
      CORVANE_DEV_APP_URL: connection,
      CORVANE_DEV_DESKTOP_KEY: plane.desktopKey,
      LANGUAGE: language,
      LANG: `${language}.UTF-8`,
      ...environment,
    },
    browserSwitches,
  );
  resources.defer(() => instance.dispose());
  if (userData !== undefined) cpSync(userData, instance.userData, { recursive: true });
  const workspace = joined?.workspace ?? (await createWorkspace(workspaceName));
  if (colleagueOf) await skipIntroductions(client, workspace.id, accessToken(), { firstRunGuide, hasBriefs });
  await createDesktopAuthSessionStore(instance.userData).save(openLoginSession(plane, actorId));
  let hostProcess = instance.start();
  async function workspaceShown(): Promise<void> {
    // A route that opens a dialog hides the window behind it from the accessibility tree.
    await app.page.getByRole("button", { name: app.workspace.name, includeHidden: true }).first().waitFor();
    await app.page.locator("main[aria-busy=false] [data-tab-active]:not(:has(> .loading-state))").waitFor();
  }

  const app = {
    instance,
    /** With `client` and `accessToken()`, for seeding and checking what the server holds. */
    plane,
    client,
    accessToken,
    actorId,
    workspace,
    page: await instance.window(),

    /** Calls a bridge method as a page would: `app.invoke("memberships.load", app.workspace.id)`. */
    invoke: <Result = unknown>(method: string, ...values: unknown[]): Promise<Result> =>
      app.page.evaluate(
        `Promise.resolve(corvaneDesktop.${method}(...${JSON.stringify(values)})).catch(${throwReadably})`,
      ),

    /** Shows a route in a tab, as a reloaded window would. */
    async open(route: string): Promise<void> {
      const { id } = app.workspace;
      const active = async () => {
        const { activeTabId, tabs } = await app.invoke<WorkspaceTabsSnapshot>("tabs.load", id);
        return tabs.find((tab) => tab.id === activeTabId);
      };
      const target = { route, title: route.slice(0, 200) };
      const showsHome = () => app.page.locator("[data-slot=today-home]").first().isVisible();
      const shownTab = app.page.locator("[data-tab-id][aria-selected=true]");
      const [shownId] = await shownTab.evaluateAll((tabs) => tabs.map((tab) => tab.dataset["tabId"]));
      if (shownId !== undefined && shownId !== (await active())?.id) {
        // The host learns of a click on a tab some time later, or when the page goes.
        await app.page.reload();
        await workspaceShown();
      }
      // A window that has only just opened may still be about to show its own first page, or to note its route.
      for (let attempt = 0; attempt < 5; attempt++) {
        const before = await active();
        const command: TabCommand = before
          ? { kind: "navigate", tabId: before.id, ...target }
          : { kind: "add", tab: { id: "tab-first", ...target } };
        await app.invoke("tabs.apply", id, command);
        await app.page.reload();
        await workspaceShown();
        const after = await active();
        const isOpen =
          after?.id === (before?.id ?? "tab-first") && (route.startsWith("/home") || !(await showsHome()));
        if (isOpen && (after.route === route || after.route !== before?.route)) return;
      }
    },

    /** Moves to a new, empty workspace. What the page showed above the last one may still be there. */
    async selectNewWorkspace(name = `${workspaceName} ${workspaceCount + 1}`): Promise<void> {
      app.workspace = await createWorkspace(name);
      await app.invoke("identity.selectWorkspace", app.workspace.id);
    },

    /** Moves to a new, empty workspace, with a freshly loaded page. */
    async enterNewWorkspace(name?: string): Promise<void> {
      await app.selectNewWorkspace(name);
      await app.page.reload();
      await workspaceShown();
    },

    /** Ends the host process; "SIGKILL" is a crash. */
    async quit(signal: NodeJS.Signals = "SIGTERM"): Promise<void> {
      if (hostProcess.kill(signal)) await once(hostProcess, "exit");
    },

    /** Quits and starts again with the same data; `page` is a new one afterwards. */
    async restart(): Promise<void> {
      await app.quit();
      hostProcess = instance.start();
      app.page = await instance.window();
      await workspaceShown();
    },

    async screenshot(
      path: string,
      { colorScheme = "light", width = 1280, height = 820 }: ScreenshotOptions = {},
    ) {
      await app.page.setViewportSize({ width, height });
      await app.page.emulateMedia({ colorScheme });
      await app.page.screenshot({ path, animations: "disabled" });
    },
  };
  await workspaceShown();
  const owned = resources.move();
  return Object.assign(app, { [Symbol.asyncDispose]: () => owned.disposeAsync() });
}

export type SignedInApplication = Awaited<ReturnType<typeof startSignedInApplication>>;
