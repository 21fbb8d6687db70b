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
import SquarePen from "lucide-react/icons/square-pen";
import { use, useEffect, useState } from "react";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { matchRoute } from "../routes/routeTable.ts";
import { useNavigation, useShell, useShellState } from "../shell/context.ts";
import { productRouteTitle } from "../tabs/titles.ts";

const DESTINATIONS = [
  "/work",
  "/inbox",
  "/projects",
  "/group-chat",
  "/agents",
  "/skills",
  "/knowledge",
  "/meetings",
  "/members",
  "/settings",
  "/feedback",
];

/** The sidebar's search and create buttons, their shortcuts, and the search palette. */
export function DesktopQuickActions() {
  const t = useTranslate();
  const { navigation } = useBridge();
  const { id: workspaceId, role } = useWorkspace();
  const { applicationInfo } = useShell();
  const { activeRoute, destination, exiting } = useShellState();
  const { navigatePrimaryRoute, open } = useNavigation();
  const { pages } = use(RegistryContext);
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

  const create = () => requestProductQuickCreate();
  const commands = (): PaletteCommand[] => [
    ...(canCreate ? [{ id: "create", label: t("quickActions.newTask"), icon: SquarePen, run: create }] : []),
    ...DESTINATIONS.flatMap((route) => {
      const match = matchRoute(route, role);
      if (!match || match.redirect || !pages.has(match.page)) return [];
      const label = productRouteTitle(route, t);
      return { id: route, label, icon: routeIcon(route), run: () => void navigatePrimaryRoute(route) };
    }),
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
          load={(query) => navigation.search(workspaceId, query)}
          onNavigate={(route) => void open(route)}
          onClose={() => setSearching(false)}
        />
      )}
    </>
  );
}
