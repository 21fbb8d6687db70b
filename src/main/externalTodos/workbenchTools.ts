import { isOstrelCliSetupRequired } from "@corvane/assistant-runtime/ostrel-kelt/cliSetup.ts";
import {
  keltToolNames,
  type KeltToolResult,
  type OstrelApplication,
  type OstrelKeltEngine,
  type OstrelSite,
} from "@corvane/assistant-runtime/ostrel-kelt/engine.ts";
import { ostrelKeltSiteOrigin, selectOstrelKeltSite } from "@corvane/assistant-runtime/ostrel-kelt/sites.ts";
import { sameWorkbenchOwner } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isOneOf, isString, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { createTranslator, type Locale } from "@corvane/localization";
import type { KeltTurnSelection } from "../agentRuntime/executionHost.ts";
import type { WorkspaceApiScope } from "../identity/workspaceScope.ts";
import { messageOf, ostrelScope, requireKelt, requireUuid, type ExternalTodoCore } from "./core.ts";
import type { TodoAuthorizations, WorkbenchKeltTools } from "./members.ts";

/** A site that the workspace has as an application, or the address of another one. */
interface KeltSite extends OstrelSite {
  readonly systemName?: string;
  readonly apiBaseUrl?: string;
}

const scopeInvalid = () => new Error("OSTREL_KELT_SCOPE_INVALID");

const originOf = ({ baseUrl }: OstrelSite) => ostrelKeltSiteOrigin(baseUrl);

const isSameSite = (one: OstrelSite, other: OstrelSite) =>
  one.applicationId === other.applicationId && originOf(one) === originOf(other);

const workbenchOstrelApplication = ({ applicationId, baseUrl, ...rest }: KeltSite): OstrelApplication => ({
  id: applicationId ?? `site:${baseUrl}`,
  pcBaseUrl: baseUrl,
  ...rest,
});

async function workbenchKeltApplications({ api }: WorkspaceApiScope): Promise<readonly KeltSite[]> {
  const { applicationCounts } = await api.listExternalTodosV1("ALL", "", "", 1, 1, "true", "", "");
  return applicationCounts.flatMap(({ providerType, applicationId, systemName, pcBaseUrl, apiBaseUrl }) =>
    providerType === "OSTREL_KELT" && pcBaseUrl
      ? [{ applicationId, baseUrl: pcBaseUrl, systemName, ...(apiBaseUrl && { apiBaseUrl }) }]
      : [],
  );
}

const resultOf = (ok: boolean, metadata: KeltToolResult["metadata"], message?: string): KeltToolResult => ({
  ok,
  metadata,
  output: JSON.stringify(message === undefined ? metadata : { ...metadata, message }),
});

/** An agent may have the address from anybody. Where a login opens, people type their password. */
async function confirmSite(
  selection: KeltTurnSelection | undefined,
  url: string,
  locale: Locale,
): Promise<void> {
  const t = createTranslator(locale);
  const answer = await selection?.confirm?.({
    question: t("runtime.kelt.askSite", { host: new URL(url).host }),
    context: [t("runtime.kelt.unknownSite")],
    entries: [{ kind: "address", url }],
    act: t("runtime.kelt.openSite"),
  });
  if (answer !== "allowed")
    throw new Error(`OSTREL_KELT_AUTHORIZATION_${answer === "denied" ? "CANCELLED" : "UNAVAILABLE"}`);
}

/** The office platform for agents, always as the member for whom the agent works. */
export function workbenchKeltTools(
  core: ExternalTodoCore,
  authorizations: Pick<TodoAuthorizations, "beginExternalTodoAuthorization">,
): WorkbenchKeltTools {
  async function lastAuthorized(
    scope: WorkspaceApiScope,
    engine: OstrelKeltEngine,
    sites: readonly KeltSite[],
  ): Promise<KeltSite | undefined> {
    const dated = await Promise.all(
      sites.map(async (site) => {
        const at = await engine.storedAuthorizationAt(ostrelScope(scope, site.applicationId ?? ""));
        return { site, at };
      }),
    );
    return dated.filter(({ at }) => at > 0).sort((one, other) => other.at - one.at)[0]?.site;
  }

  const tools: WorkbenchKeltTools = {
    async invokeWorkbenchKeltTool({
      workspaceId,
      actorId,
      name,
      input,
      locale,
      reauthorize,
      selection,
      profile,
    }) {
      const scope = await core.scopeOf(workspaceId);
      if (scope.actorId !== actorId) throw scopeInvalid();
      if (!isOneOf(name, keltToolNames)) throw new Error("OSTREL_KELT_REQUEST_INVALID");
      const { applicationId } = input;
      if (applicationId !== undefined)
        requireUuid(isString(applicationId) ? applicationId : "", "DESKTOP_UNIFIED_TODO_APPLICATION_INVALID");
      const isInteractive = selection !== undefined || reauthorize === undefined;
      const { engine } = await requireKelt(core);

      const guard = async () => {
        const now = await core.scopeOf(workspaceId).catch(() => undefined);
        const isSame =
          now !== undefined &&
          sameWorkbenchOwner(now, scope) &&
          now.state.currentWorkspaceId === scope.state.currentWorkspaceId &&
          now.state.selectionVersion === scope.state.selectionVersion;
        if (!isSame) throw scopeInvalid();
        await reauthorize?.();
      };

      const origin = ostrelKeltSiteOrigin(input["baseUrl"]);
      const isNamed = applicationId !== undefined || origin !== undefined;
      const chosen = isNamed ? undefined : selection?.site;
      let preferred =
        isInteractive && !isNamed ? (chosen ?? (await engine.preferredWorkbenchSite(scope))) : undefined;
      const isUnregistered = preferred !== undefined && preferred.applicationId === undefined;
      const sites = isUnregistered ? [] : await workbenchKeltApplications(scope);
      if (preferred && !isUnregistered) {
        const known = preferred;
        preferred = sites.find((each) => isSameSite(each, known));
        // Within a turn, no other source takes the place of one that is gone.
        if (!preferred && chosen) throw scopeInvalid();
      }
      if (isInteractive && !isNamed) preferred ??= await lastAuthorized(scope, engine, sites);

      const isOtherSite =
        isInteractive &&
        applicationId === undefined &&
        origin !== undefined &&
        !sites.some((each) => originOf(each) === origin);
      const site: KeltSite | undefined = isOtherSite
        ? { baseUrl: origin }
        : selectOstrelKeltSite(sites, input, preferred);
      if (!site) {
        const applications = sites.filter((each) => origin === undefined || originOf(each) === origin);
        const metadata = { configured: false, hostAvailable: true, credentialExposed: false, applications };
        const message = createTranslator(locale ?? scope.state.locale)("runtime.kelt.selectApplication");
        return resultOf(name === "kelt_session_status", metadata, message);
      }

      await guard();
      const place: OstrelSite = {
        baseUrl: originOf(site) ?? site.baseUrl,
        ...(site.applicationId !== undefined && { applicationId: site.applicationId }),
      };
      if (selection) selection.site = place;
      const application = workbenchOstrelApplication(site);
      const owner = ostrelScope(scope, application.id);
      const systemName = site.systemName ?? site.baseUrl;
      const language = locale ?? "zh-CN";

      // During an automation, nobody is there to sign in.
      const isAttended = selection === undefined || selection.confirm !== undefined;
      const beforeOpening = async () => {
        if (!isAttended) throw new Error("OSTREL_KELT_AUTHORIZATION_UNAVAILABLE");
      };

      /** Asked once, also if the tool has to be installed in between. */
      let confirmation: Promise<void> | undefined;

      async function authorize(assertCurrent: () => Promise<void>) {
        const onOpened = () => selection?.onOpened();
        if (site?.applicationId !== undefined)
          return authorizations.beginExternalTodoAuthorization(
            workspaceId,
            site.applicationId,
            language,
            assertCurrent,
            { onOpened, beforeOpening },
          );
        const { userId: _, ...status } = await engine.ensureAuthorization(
          owner,
          application,
          language,
          assertCurrent,
          onOpened,
          () => (confirmation ??= confirmSite(selection, application.pcBaseUrl, language)),
        );
        return { applicationId: application.id, systemName, ...status };
      }

      async function recover(failure: unknown): Promise<void> {
        const setup = core.authorization?.keltSetup;
        if (!isOstrelCliSetupRequired(failure) || !setup || !isAttended) throw failure;
        await guard();
        await setup.recover(workspaceId, application.id, locale ?? scope.state.locale, {
          name: systemName,
          assertCurrent: guard,
          authorize,
          reopen: () => engine.reopenAuthorization(owner),
          ...(selection && { sourceSessionId: selection.sourceSessionId }),
        });
        await guard();
      }

      if (name === "kelt_authorize") {
        if (profile)
          await engine.importLocalProfile(owner, application, profile, guard).catch((failure: unknown) => {
            // The same site's own page then asks for a new login.
            if (messageOf(failure) !== "OSTREL_KELT_AUTH_EXPIRED") throw failure;
          });
        await authorize(guard).catch(recover);
      }
      await guard();
      const tool = name === "kelt_authorize" ? "kelt_session_status" : name;
      let result = await engine.invokeWorkbenchTool(owner, application, tool, input, locale, recover);
      const isValid = result.metadata.verification === "valid";
      if (name === "kelt_session_status" && input["live"] === true && isValid)
        await engine.verifyInstalledCli().catch((failure: unknown) => {
          if (!isOstrelCliSetupRequired(failure)) throw failure;
          result = resultOf(result.ok, { ...result.metadata, cliReady: false });
        });
      await guard();
      if (isInteractive && name === "kelt_authorize" && isValid)
        await engine.rememberWorkbenchSite(scope, place, guard);
      if (site.applicationId !== undefined || result.metadata.applicationId === undefined) return result;
      // The id only stands for the address, and means nothing to anybody else.
      const { applicationId: _, profile: __, ...metadata } = result.metadata;
      return { ...result, metadata, ...(isValid && { output: JSON.stringify(metadata) }) };
    },

    importWorkbenchKeltProfile(workspaceId, actorId, profile, applicationId, ...end) {
      const [locale, reauthorize, selection] = end;
      const input: ValueRecord = {
        baseUrl: profile.baseUrl,
        ...(applicationId !== undefined && { applicationId }),
      };
      return tools.invokeWorkbenchKeltTool({
        workspaceId,
        actorId,
        name: "kelt_authorize",
        input,
        locale,
        reauthorize,
        selection,
        profile,
      });
    },
  };
  return tools;
}
