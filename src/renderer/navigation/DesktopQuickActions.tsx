/*
 * Renders the pinned search and create buttons, handles their shortcuts and opens the search
 * palette. The only local state is whether the palette is open: the search button, the shortcut
 * and requests from elsewhere set it, and a quick create request clears it. Creating is merely
 * requested here, over a shared subscription. What the palette lists depends on the user's role,
 * on what the menu offers and on the registered pages, so that an entry doesn't lead to a page
 * that isn't there.
 */
import { resourceRoute, type ResourceReference } from "@corvane/client-sdk/navigation/resources.ts";
import { searchOnPage, WORKBENCH_ROUTE } from "@corvane/client-sdk/navigation/routes.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { searchRoute } from "@corvane/product-ui/knowledge/search/filters.ts";
import { ProductPinnedActions } from "@corvane/product-ui/quickActions/ProductPinnedActions.tsx";
import {
  ProductSearchCommand,
  type PaletteCommand,
} from "@corvane/product-ui/quickActions/ProductSearchCommand.tsx";
import {
  requestProductQuickCreate,
  subscribeProductQuickCreate,
} from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { subscribeProductSearch } from "@corvane/product-ui/quickActions/searchRequests.ts";
import { isTypingTarget, normalizeProductShortcutKey } from "@corvane/product-ui/quickActions/shortcuts.ts";
import { routeIcon } from "@corvane/product-ui/shell/routeIcons.ts";
import Download from "lucide-react/icons/download";
import SquarePen from "lucide-react/icons/square-pen";
import { use, useEffect, useState } from "react";
import { useWorkspace, useWorkspaceBridge } from "../data/pageContext.ts";
import { groupChatHref } from "../groupChats/routes.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { useHasPage } from "../routes/useHasPage.ts";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";
import { MENU_SECTIONS, useIsOffered } from "../shell/menu.ts";
import { productRouteTitle } from "../tabs/titles.ts";
import { requestUpdateCheck } from "../updates/checkRequests.ts";

/**
 * The palette gets its page commands in this order; routes that aren't offered are skipped when
 * the commands are built.
 */
const DESTINATIONS = [
  "/home",
  "/work",
  ...MENU_SECTIONS.flatMap(({ routes }) => routes),
  "/notifications",
  "/mcp-hub",
  "/settings",
  "/feedback",
];

/** Where else the words may stand that somebody searches for. */
const OTHER_SEARCHES = [
  { kind: "conversations", page: WORKBENCH_ROUTE, to: (words) => searchOnPage(WORKBENCH_ROUTE, words) },
  { kind: "messages", page: "/group-chat", to: (searchQuery) => groupChatHref({ searchQuery }) },
  { kind: "documents", page: "/knowledge", to: (query) => searchRoute({ query }) },
  { kind: "notes", page: "/wiki", to: (words) => searchOnPage("/wiki", words) },
] as const satisfies readonly {
  /**
   * Completes both the command's ID and the key of its translated label.
   */
  readonly kind: string;
  /**
   * Decides whether the search is offered, which icon it has and how it is opened.
   */
  readonly page: string;
  readonly to: (words: string) => string;
}[];

/** The sidebar's search and create buttons, their shortcuts, and the search palette. */
export function DesktopQuickActions() {
  const t = useTranslate();
  const { navigation } = useWorkspaceBridge();
  const { role } = useWorkspace();
  const { applicationInfo } = useShell();
  const { activeRoute, destination, exiting } = useShellState();
  const { navigatePrimaryRoute, open, openInWorkbench } = useNavigation();
  const { pages } = use(RegistryContext);
  const hasPage = useHasPage();
  const isOffered = useIsOffered();
  const [searching, setSearching] = useState(false);
  // One condition for the button, the palette command and the shortcut: the page must be
  // registered, and viewers and service accounts are left out.
  const canCreate = pages.has("quickCreate") && role !== "VIEWER" && role !== "SERVICE";
  // Applies to the plain "c" only; the search shortcut works without these conditions.
  const createShortcutEnabled = activeRoute !== undefined && destination === "collaboration" && !exiting;

  useEffect(() => subscribeProductSearch(() => setSearching(true)), []);
  // A create request can come from anywhere, so the palette closes on the request itself and not
  // just when its own command runs.
  useEffect(
    () => (canCreate ? subscribeProductQuickCreate(() => setSearching(false)) : undefined),
    [canCreate],
  );
  // The listener closes over both flags, so it is replaced when either changes; otherwise it would
  // go on using the old values.
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      const key = normalizeProductShortcutKey(event);
      // Ctrl and Cmd are both accepted, whatever the system.
      const command = event.metaKey || event.ctrlKey;
      if (command && key === "k") {
        event.preventDefault();
        setSearching(true);
      } else if (
        createShortcutEnabled &&
        key === "c" &&
        !command &&
        !event.altKey &&
        !isTypingTarget(event.target)
      ) {
        // The key is consumed even if the user may not create; only the request depends on that.
        event.preventDefault();
        if (canCreate) requestProductQuickCreate();
      }
    }
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [canCreate, createShortcutEnabled]);

  // Filters after the host has answered. The other fields pass through unchanged, so the note
  // about more results can stand even when entries were dropped.
  async function search(query: string) {
    const { results, recent, ...found } = await navigation.search(query);
    const canOpen = ({ type, id }: ResourceReference) => hasPage(resourceRoute(type, id));
    return { ...found, results: results.filter(canOpen), recent: recent.filter(canOpen) };
  }

  const create = () => requestProductQuickCreate();
  const commands = (): PaletteCommand[] => [
    ...(canCreate ? [{ id: "create", label: t("quickActions.newTask"), icon: SquarePen, run: create }] : []),
    ...DESTINATIONS.flatMap((route) => {
      // An empty array makes flatMap leave the route out.
      if (!isOffered(route)) return [];
      const label = productRouteTitle(route, t);
      return { id: route, label, icon: routeIcon(route), run: () => void navigatePrimaryRoute(route) };
    }),
    {
      id: "check-updates",
      label: t("desktop.settings.updateAction.check"),
      icon: Download,
      run: requestUpdateCheck,
    },
  ];

  const otherSearches = (words: string): PaletteCommand[] =>
    OTHER_SEARCHES.filter(({ page }) => isOffered(page)).map(({ kind, page, to }) => ({
      id: `search-${kind}`,
      label: t(`quickActions.searchOther.${kind}`, { words }),
      icon: routeIcon(page),
      // The workbench has its own way of opening; the other routes go through open. The words
      // "invoice toner" lead to /work?search=invoice+toner there.
      run: () => void (page === WORKBENCH_ROUTE ? openInWorkbench : open)(to(words)),
    }));

  return (
    <>
      <ProductPinnedActions
        canCreate={canCreate}
        isMac={applicationInfo?.os === "macos"}
        onCreate={create}
        onSearch={() => setSearching(true)}
      />
      {searching && (
        <ProductSearchCommand
          commands={commands()}
          otherSearches={otherSearches}
          load={search}
          onNavigate={(route) => void open(route)}
          onClose={() => setSearching(false)}
        />
      )}
    </>
  );
}
