import { resourceRoute, type ResourceReference } from "@corvane/client-sdk/navigation/resources.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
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
import { RegistryContext } from "../routes/registry.tsx";
import { useHasPage } from "../routes/useHasPage.ts";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";
import { MENU_SECTIONS, useIsOffered } from "../shell/menu.ts";
import { productRouteTitle } from "../tabs/titles.ts";
import { requestUpdateCheck } from "../updates/checkRequests.ts";

const DESTINATIONS = [
  "/home",
  "/work",
  ...MENU_SECTIONS.flatMap(({ routes }) => routes),
  "/notifications",
  "/mcp-hub",
  "/settings",
  "/feedback",
];

/** The sidebar's search and create buttons, their shortcuts, and the search palette. */
export function DesktopQuickActions() {
  const t = useTranslate();
  const { navigation } = useWorkspaceBridge();
  const { role } = useWorkspace();
  const { applicationInfo } = useShell();
  const { activeRoute, destination, exiting } = useShellState();
  const { navigatePrimaryRoute, open } = useNavigation();
  const { pages } = use(RegistryContext);
  const hasPage = useHasPage();
  const isOffered = useIsOffered();
  const [searching, setSearching] = useState(false);
  const canCreate = pages.has("quickCreate") && role !== "VIEWER" && role !== "SERVICE";
  const createShortcutEnabled = activeRoute !== undefined && destination === "collaboration" && !exiting;

  useEffect(() => subscribeProductSearch(() => setSearching(true)), []);
  useEffect(
    () => (canCreate ? subscribeProductQuickCreate(() => setSearching(false)) : undefined),
    [canCreate],
  );
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      const key = normalizeProductShortcutKey(event);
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
        event.preventDefault();
        if (canCreate) requestProductQuickCreate();
      }
    }
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [canCreate, createShortcutEnabled]);

  async function search(query: string) {
    const { results, recent, ...found } = await navigation.search(query);
    const canOpen = ({ type, id }: ResourceReference) => hasPage(resourceRoute(type, id));
    return { ...found, results: results.filter(canOpen), recent: recent.filter(canOpen) };
  }

  const create = () => requestProductQuickCreate();
  const commands = (): PaletteCommand[] => [
    ...(canCreate ? [{ id: "create", label: t("quickActions.newTask"), icon: SquarePen, run: create }] : []),
    ...DESTINATIONS.flatMap((route) => {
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
          load={search}
          onNavigate={(route) => void open(route)}
          onClose={() => setSearching(false)}
        />
      )}
    </>
  );
}
