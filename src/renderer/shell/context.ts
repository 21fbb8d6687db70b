/** The main window's API for its pages and slots. */
import { parseRoute, type PrimaryDestination } from "@corvane/client-sdk/navigation/routes.ts";
import { useDocumentTabVisible } from "@corvane/product-ui/shell/tabs/documentTab.ts";
import { createContext, use, useEffect } from "react";
import type { DesktopApplicationInformation } from "../../shared/shell/appRequests.ts";
import type { DesktopFrame } from "../app/desktopFrame.ts";
import { required } from "../data/pageContext.ts";
import type { PageId } from "../routes/routeTable.ts";
import type { TabNavigation } from "../tabs/navigation.ts";

export interface PageRoute {
  /** Path, query and fragment, without the workspace slug. */
  readonly route: string;
  readonly path: string;
  /** The path's segments, not decoded: `["issues", id]`. */
  readonly segments: readonly string[];
  readonly query: URLSearchParams;
  readonly tabId: string;
  /** The page is shown inside another one. */
  readonly embedded: boolean;
  /** Grows whenever the user asks for this route though it is on screen already. */
  readonly visit: number;
}

export function pageRoute(route: string, tabId: string, embedded = false, visit = 0): PageRoute {
  const { pathname: path, searchParams: query } = parseRoute(route);
  return { route, path, segments: path.split("/").filter(Boolean), query, tabId, embedded, visit };
}

export interface ShellActions extends Pick<
  DesktopFrame,
  "updateAppearance" | "updateLocale" | "updateProfile" | "updateAuth"
> {
  readonly applicationInfo: DesktopApplicationInformation | undefined;
  readonly revisitOnboarding: () => void;
  /** Sets the count beside a page's navigation entry, such as the inbox's unread items. */
  readonly setBadge: (page: PageId, count: number) => void;
  /** Whether the member may use a page of which only the server knows that. */
  readonly setAccess: (page: PageId, isAllowed: boolean) => void;
  readonly setFirstRunGuideStep: (step: number | undefined) => void;
}

export interface ShellState {
  /** The route on screen; undefined while the tabs load. */
  readonly activeRoute: string | undefined;
  readonly destination: PrimaryDestination;
  /** The last route on screen other than the feedback page: where closing that page returns to. */
  readonly feedbackOrigin: string;
  /** The transition out of the full-window workbench is running. */
  readonly exiting: boolean;
  readonly badges: { readonly [Page in PageId]?: number };
  readonly access: { readonly [Page in PageId]?: boolean };
  readonly message: string;
  /** The step of the first-run guide that is on screen. */
  readonly firstRunGuideStep?: number;
}

export const RouteContext = createContext<PageRoute | undefined>(undefined);
export const NavigationContext = createContext<TabNavigation | undefined>(undefined);
export const ShellActionsContext = createContext<ShellActions | undefined>(undefined);
export const ShellStateContext = createContext<ShellState | undefined>(undefined);

/** The route of the enclosing page. */
export const useRoute = (): PageRoute => required(use(RouteContext), "PAGE_ROUTE_MISSING");

/** Its functions keep their identity, and do nothing once the window has left their workspace. */
export const useNavigation = (): TabNavigation => required(use(NavigationContext), "PAGE_SHELL_MISSING");

export const useShell = (): ShellActions => required(use(ShellActionsContext), "PAGE_SHELL_MISSING");

/** Changes with every switch of tabs: meant for slots rather than for whole pages. */
export const useShellState = (): ShellState => required(use(ShellStateContext), "PAGE_SHELL_MISSING");

/**
 * Names the tab and the window after the record that the page shows, once that is known. Other pages are called what
 * their route is, also in another language (`productRouteTitle`).
 */
export function useTabTitle(title: string | undefined): void {
  const { route, embedded } = useRoute();
  const visible = useDocumentTabVisible();
  useEffect(() => {
    if (title && visible && !embedded) document.title = title;
  }, [title, visible, embedded, route]);
}
