import type { SettingsTabId } from "@corvane/client-sdk/productSettings/tabs.ts";
import type { FunctionComponent, ReactNode } from "react";
import type { PageId, SettingsFrameTab } from "./routeTable.ts";

type Loader<Props = object> = () => Promise<FunctionComponent<Props>>;

/** The places of the main window that domains fill. Several domains may fill the same one. */
export type SlotName =
  /** Top of the sidebar: `SidebarItem`s such as search and create. Mounted even while the sidebar is hidden. */
  | "pinnedActions"
  /** Below the menu: `SidebarSection`s such as the pinned resources. */
  | "sidebarSections"
  /** Foot of the primary navigation, on screen in every mode: `RailButton`s such as the notification centre. */
  | "railTools"
  /** A panel to the right of the pages. */
  | "assistant"
  /** Mounted for as long as the workspace is open: subscriptions, notices, dialogs, toasters. */
  | "services";

/**
 * What a domain adds to the main window. Keep the file that declares it free of other imports, because
 * every start reads it.
 *
 *     export const projectsDomain = pageDomain({
 *       pages: { projects: async () => (await import("./ProjectsPage.tsx")).ProjectsPage },
 *     });
 *
 * Pages and slots take no props; they use the hooks of `shell/context.ts` and `data/pageContext.ts`.
 */
export interface PageDomain {
  /** A page also brings its navigation entry. Routes without a page show the fallback page. */
  readonly pages?: { readonly [Id in PageId]?: Loader };
  readonly slots?: { readonly [Name in SlotName]?: Loader };
  /** Sections of the settings page, usually a `ProductSettingsPanel`. Only tabs that are supplied are listed. */
  readonly settingsTabs?: { readonly [Id in SettingsTabId]?: Loader };
  /** Wraps the whole window, to offer a context to pages and slots. It is not lazy, so keep it small. */
  readonly provider?: FunctionComponent<{ readonly children: ReactNode }>;
  /** The settings navigation around pages such as usage and runtimes. */
  readonly settingsFrame?: Loader<{ readonly activeTab: SettingsFrameTab; readonly children: ReactNode }>;
}

export const pageDomain = (domain: PageDomain): PageDomain => domain;
