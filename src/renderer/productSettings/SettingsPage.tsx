/*
 * Decides which settings entries a member sees and which section is shown. The page turns the
 * route into a tab, looks that tab's component up in the registry and renders it inside the frame.
 * The frame can also wrap pages of other domains: it takes any active entry and children, and
 * sends a click either to a linked route or to a settings tab route.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import {
  canOpenSettingsTab,
  settingsSectionFromRoute,
  settingsTabRoute,
} from "@corvane/client-sdk/productSettings/tabs.ts";
import { useWorkspaceRedaction } from "@corvane/product-ui/desensitization/port.ts";
import {
  ProductSettingsWorkspacePage,
  type SettingsEntryId,
} from "@corvane/product-ui/productSettings/ProductSettingsWorkspacePage.tsx";
import { useKnowledgeManagementAccess } from "@corvane/product-ui/knowledge/settings/useKnowledgeManagementAccess.ts";
import { createElement, use, useCallback, type ReactNode } from "react";
import { useWorkspace } from "../data/pageContext.ts";
import { useKnowledgeClient } from "../knowledge/useKnowledgeClient.ts";
import { RegistryContext } from "../routes/registry.tsx";
import { useNavigation, useRoute } from "../shell/context.ts";

/** Entries that lead to another domain's page, which the route table then shows inside this frame. */
const LINKED_ROUTES = { usage: "/usage", runtimes: "/runtimes", knowledge: "/settings/knowledge" } as const;

/**
 * Looks at own keys only, so an inherited name such as "toString" is not taken for a linked entry.
 */
const isLinked = (entry: string): entry is keyof typeof LINKED_ROUTES => Object.hasOwn(LINKED_ROUTES, entry);

interface SettingsFrameProps {
  readonly activeTab: SettingsEntryId;
  readonly children: ReactNode;
}

export function SettingsFrame({ activeTab, children }: SettingsFrameProps) {
  const { pages, settingsTabs } = use(RegistryContext);
  const { role } = useWorkspace();
  const { navigate } = useNavigation();
  // Redaction counts as on only for exactly true; any other answer hides its entry.
  const isRedactionOn = useWorkspaceRedaction() === true;
  const { api } = useKnowledgeClient();
  // The callback keeps its identity while api stays the same, so a render alone does not hand the
  // hook a new loader.
  const managesKnowledge = useKnowledgeManagementAccess(
    useCallback(async () => (await api.getKnowledgeBootstrap()).capabilities.manageLibraries, [api]),
  );
  // Knowledge follows the loaded capability and falls back to the role while that is null or
  // undefined. A loaded false therefore hides the entry even from a role that manages the
  // workspace. Of the other linked entries, usage needs only its registered page, while runtimes
  // also needs a managing role.
  const isOffered = (entry: SettingsEntryId) => {
    // The list must not jump for the usual answer.
    if (entry === "knowledge") return pages.has(entry) && (managesKnowledge ?? canManageWorkspace(role));
    if (isLinked(entry)) return pages.has(entry) && (entry === "usage" || canManageWorkspace(role));
    if (entry === "desensitization" && !isRedactionOn) return false;
    return settingsTabs.has(entry) && canOpenSettingsTab(entry, role);
  };
  return (
    <ProductSettingsWorkspacePage
      activeTab={activeTab}
      isOffered={isOffered}
      onTabChange={(entry) => void navigate(isLinked(entry) ? LINKED_ROUTES[entry] : settingsTabRoute(entry))}
    >
      {children}
    </ProductSettingsWorkspacePage>
  );
}

export function DesktopSettingsPage() {
  const { settingsTabs } = use(RegistryContext);
  const { id, role } = useWorkspace();
  const requested = settingsSectionFromRoute(useRoute().route, role);
  // A tab that the route names but the registry lacks falls back to "general"; if that is not
  // registered either, the frame stays empty.
  const activeTab = settingsTabs.has(requested) ? requested : "general";
  const section = settingsTabs.get(activeTab);
  // The key joins workspace and tab, so a change of either mounts the section anew and no state
  // carries over.
  return (
    <SettingsFrame activeTab={activeTab}>
      {section && createElement(section, { key: `${id}:${activeTab}` })}
    </SettingsFrame>
  );
}
