/*
 * Turns a tab's route into the page on screen. `TabPage` matches the route for the user's role and
 * then redirects, shows the fallback page, or creates the registered component with its location
 * in `RouteContext`. `EmbeddedPage` takes the same path inside another page, after replacing the
 * navigation and document tab contexts. `PageNavigation` sits closest to the page, so the page's
 * navigation passes its gate in both cases.
 */
import { DEFAULT_ROUTE, desktopWorkspaceRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { FeaturePage } from "@corvane/product-ui/shell/statusPages.tsx";
import { DocumentTabContext, useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { usePagePart } from "@corvane/product-ui/shell/tabs/usePagePart.ts";
import { createElement, use, useEffect, useMemo } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import {
  NavigationContext,
  pageRoute,
  RouteContext,
  useNavigation,
  useShellState,
} from "../shell/context.ts";
import { leavesPage } from "../tabs/tabStore.ts";
import { PageNavigation } from "./PageNavigation.tsx";
import { PageLoading, RegistryContext } from "./registry.tsx";
import { matchRoute } from "./routeTable.ts";

interface RedirectProps {
  readonly destination: string;
  readonly onNavigate: (route: string) => Promise<void>;
}

export function DesktopRouteRedirect({ destination, onNavigate }: RedirectProps) {
  // Navigation moves the active tab, which a hidden page must leave alone.
  const visible = useDocumentTabVisible();
  // Runs again once a hidden tab becomes visible, which is when a redirect held back until then
  // takes place. An `onNavigate` with a new identity would navigate again.
  useEffect(() => {
    if (visible) void onNavigate(destination);
  }, [visible, destination, onNavigate]);
  return <PageLoading />;
}

/**
 * Shown both for a route that no row matches and for a matched page that no domain supplies.
 */
function FallbackPage({ route }: { readonly route: string }) {
  const t = useTranslate();
  const { open } = useNavigation();
  const { message } = useShellState();
  return (
    <FeaturePage
      eyebrow={t("desktop.shell.workbench")}
      title={t("desktop.shell.pageUnavailable")}
      description={t("desktop.shell.unknownRoute", { route, message })}
      action={t("nav.myWork")}
      onAction={() => void open(DEFAULT_ROUTE.route)}
    />
  );
}

interface TabPageProps {
  readonly tabId: string;
  readonly route: string;
  /** Inside another page. */
  readonly embedded?: boolean;
  /**
   * Becomes part of the location, so a new visit to the same route still reaches the page's hooks.
   */
  readonly visit?: number;
  /** Without the settings navigation that some routes are shown in. */
  readonly bare?: boolean;
}

/** The page that a route leads to. */
export function TabPage({ tabId, route, embedded = false, visit = 0, bare = false }: TabPageProps) {
  const { pages, SettingsFrame } = use(RegistryContext);
  const { navigate } = useNavigation();
  const { role } = useWorkspace();
  const match = useMemo(() => matchRoute(route, role), [route, role]);
  // The page may see another route than the tab: for an admin, "/issues" becomes "/my-issues". The
  // memo keeps the context value stable between renders.
  const location = useMemo(
    () => pageRoute(match?.route ?? route, tabId, embedded, visit),
    [match, route, tabId, embedded, visit],
  );

  // Comes before the lookup, so a redirect works even if no domain supplies the matched page.
  if (match?.redirect) return <DesktopRouteRedirect destination={match.redirect} onNavigate={navigate} />;
  const Page = match && pages.get(match.page);
  if (!Page) return <FallbackPage route={route} />;
  // A changed key mounts the page and its gate afresh: "/runs/a" to "/runs/b" does so, because
  // that row sets a key. "/issues/1" to "/issues/2" keeps the instance, as its key is
  // "workItem:undefined" both times.
  const page = <PageNavigation key={`${match.page}:${match.key}`}>{createElement(Page)}</PageNavigation>;
  return (
    <RouteContext value={location}>
      {match.settingsTab && SettingsFrame && !bare ? (
        <section className="settings-workspace-page h-full">
          <SettingsFrame activeTab={match.settingsTab}>{page}</SettingsFrame>
        </section>
      ) : (
        page
      )}
    </RouteContext>
  );
}

interface EmbeddedPageProps extends Pick<TabPageProps, "route" | "bare"> {
  /** Takes over the page's `navigate`, so that it moves inside its host. Keep its identity stable. */
  readonly onNavigate?: (href: string) => void | Promise<void>;
}

/** Another route's page inside this one: settings in the workbench, a work item in a sheet. */
export function EmbeddedPage({ route, bare, onNavigate }: EmbeddedPageProps) {
  const outer = useNavigation();
  const tabId = use(RouteContext)?.tabId ?? "";
  const { slug } = useWorkspace();
  const { part, leave } = usePagePart();
  // Only `navigate` is replaced; the other methods remain those of the host page.
  const navigation = useMemo(
    () =>
      onNavigate
        ? {
            ...outer,
            // The slug serves only to work out whether the target leaves the embedded page. If so,
            // `leave` gets the step to run; otherwise it runs at once. Either way `onNavigate`
            // receives the href as given.
            async navigate(href: string) {
              const go = () => onNavigate(href);
              await (leavesPage(route, desktopWorkspaceRoute(href, slug)) ? leave(go) : go());
            },
          }
        : outer,
    [outer, onNavigate, route, slug, leave],
  );
  return (
    <NavigationContext value={navigation}>
      <DocumentTabContext value={part}>
        <TabPage tabId={tabId} route={route} embedded bare={bare} />
      </DocumentTabContext>
    </NavigationContext>
  );
}
