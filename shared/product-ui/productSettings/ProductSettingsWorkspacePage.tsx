/*
 * Lays out the settings, with a grouped list of entries beside the content of the active one.
 * `ENTRIES` gives each id its group, label and icon; rendering goes through `GROUPS` and picks the
 * matching entries from that table. The caller decides what is offered and what is active. A click
 * just reports the id through `onTabChange`, and the list changes once the new `activeTab` comes
 * back as a prop, which also scrolls its entry into view.
 */
import type { SettingsTabId } from "@corvane/client-sdk/productSettings/tabs.ts";
import type { MessageKey } from "@corvane/localization";
import Archive from "lucide-react/icons/archive";
import Bell from "lucide-react/icons/bell";
import Blocks from "lucide-react/icons/blocks";
import BookOpen from "lucide-react/icons/book-open";
import Brain from "lucide-react/icons/brain";
import BriefcaseBusiness from "lucide-react/icons/briefcase-business";
import Building from "lucide-react/icons/building";
import ChartColumn from "lucide-react/icons/chart-column";
import CircleUser from "lucide-react/icons/circle-user";
import CodeXml from "lucide-react/icons/code-xml";
import Download from "lucide-react/icons/download";
import EyeOff from "lucide-react/icons/eye-off";
import FlaskConical from "lucide-react/icons/flask-conical";
import FolderGit2 from "lucide-react/icons/folder-git-2";
import GitPullRequest from "lucide-react/icons/git-pull-request";
import Globe from "lucide-react/icons/globe";
import KeyRound from "lucide-react/icons/key-round";
import ListTodo from "lucide-react/icons/list-todo";
import Logs from "lucide-react/icons/logs";
import MonitorCog from "lucide-react/icons/monitor-cog";
import Network from "lucide-react/icons/network";
import RefreshCw from "lucide-react/icons/refresh-cw";
import ScrollText from "lucide-react/icons/scroll-text";
import Server from "lucide-react/icons/server";
import ShieldCheck from "lucide-react/icons/shield-check";
import SlidersHorizontal from "lucide-react/icons/sliders-horizontal";
import Smile from "lucide-react/icons/smile";
import Users from "lucide-react/icons/users";
import UsersRound from "lucide-react/icons/users-round";
import Workflow from "lucide-react/icons/workflow";
import { useEffect, useRef, type ReactNode } from "react";
import type { Icon } from "../components/icon.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { SidebarItem, SidebarSection } from "../shell/Sidebar.tsx";

/** The tabs, and the pages with routes of their own that are shown in the same frame. */
export type SettingsEntryId = SettingsTabId | "usage" | "runtimes" | "knowledge";

/**
 * The order of the sections in the list. A name is also the end of a message key, so `ai` needs a
 * text under `settings.group.ai`. `as const` keeps the names as literal types, which lets the
 * compiler reject an entry with an unknown group.
 */
const GROUPS = ["account", "workspace", "ai", "connections", "governance", "desktop"] as const;

/** In the order in which each group lists them. */
const ENTRIES: Record<SettingsEntryId, readonly [(typeof GROUPS)[number], MessageKey, Icon]> = {
  profile: ["account", "settings.profile", CircleUser],
  preferences: ["account", "settings.preferences", SlidersHorizontal],
  notifications: ["account", "settings.notifications", Bell],
  tokens: ["account", "settings.apiTokens", KeyRound],
  "digital-companion": ["account", "settings.digitalCompanion", Smile],
  "archived-tasks": ["account", "settings.archivedTasks", Archive],
  desensitization: ["account", "settings.desensitization", EyeOff],
  general: ["workspace", "settings.general", Building],
  members: ["workspace", "nav.members", Users],
  organizations: ["workspace", "nav.organizations", Network],
  positions: ["workspace", "settings.positions", BriefcaseBusiness],
  groups: ["workspace", "settings.groups", UsersRound],
  "org-sync": ["workspace", "settings.orgSync", RefreshCw],
  usage: ["workspace", "nav.usage", ChartColumn],
  "ai-models": ["ai", "settings.aiModels", Brain],
  "web-search": ["ai", "settings.webSearch", Globe],
  knowledge: ["ai", "nav.knowledge", BookOpen],
  runtimes: ["ai", "nav.runtimes", Server],
  "orchestration-settings": ["ai", "nav.orchestrations", Workflow],
  repositories: ["connections", "settings.repositories.title", FolderGit2],
  github: ["connections", "settings.github", GitPullRequest],
  integrations: ["connections", "settings.integrations", Blocks],
  "unified-todos": ["connections", "settings.unifiedTodos", ListTodo],
  "open-platform": ["connections", "settings.openPlatform", CodeXml],
  guardrails: ["governance", "settings.guardrails", ShieldCheck],
  "desensitization-admin": ["governance", "settings.desensitizationAdmin", EyeOff],
  "audit-log": ["governance", "settings.auditLog", ScrollText],
  "production-logs": ["governance", "settings.productionLogs", Logs],
  "host-program": ["desktop", "settings.hostProgram", MonitorCog],
  updates: ["desktop", "settings.updates", Download],
  labs: ["desktop", "settings.labs", FlaskConical],
};

/**
 * Objects list string keys in the order in which they were written, which gives the entries their
 * order. An id that looks like a whole number would break this, as such keys come first.
 */
const entryIds = Object.keys(ENTRIES) as SettingsEntryId[];

interface ProductSettingsWorkspacePageProps {
  readonly activeTab: SettingsEntryId;
  /**
   * Asked for the entries at each render, so it should be quick. A refused entry is just missing
   * from the list: if it is the active one, `children` is shown all the same, with nothing marked.
   */
  readonly isOffered: (entry: SettingsEntryId) => boolean;
  /**
   * Also called when the active entry is clicked again.
   */
  readonly onTabChange: (entry: SettingsEntryId) => void;
  readonly children: ReactNode;
}

export function ProductSettingsWorkspacePage({
  activeTab,
  isOffered,
  onTabChange,
  children,
}: ProductSettingsWorkspacePageProps) {
  const t = useTranslate();
  // Limits the search below to this list, so that an `aria-current` elsewhere on the page, such as
  // in the content, isn't taken for the active entry.
  const list = useRef<HTMLDivElement>(null);
  // Notices and links lead to tabs far down the list.
  useEffect(() => {
    // Runs after rendering, when the mark has already moved to the new entry. `nearest` scrolls no
    // further than needed, so the list stays still when a visible entry is clicked. If no entry is
    // marked, nothing happens.
    list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [activeTab]);
  return (
    <div className="flex h-full min-h-0">
      <nav
        aria-label={t("settings.title")}
        className="flex w-54 shrink-0 flex-col border-r border-line select-none"
      >
        <p className="flex h-16 shrink-0 items-center px-4.5 pt-2 text-lg font-semibold">
          {t("settings.title")}
        </p>
        <div ref={list} className="flex min-h-0 grow flex-col gap-3.5 overflow-y-auto scroll-py-3 px-2 pb-3">
          {GROUPS.map((group) => {
            // If `isOffered` accepts just `profile`, `labs` and `updates`, `account` gets one
            // entry and `desktop` gets two, with `updates` before `labs` as in the table.
            const offered = entryIds.filter((id) => ENTRIES[id][0] === group && isOffered(id));
            // A group with nothing to offer would otherwise leave a heading with no entries below
            // it.
            if (offered.length === 0) return undefined;
            return (
              <SidebarSection key={group} title={t(`settings.group.${group}`)}>
                {offered.map((id) => (
                  <SidebarItem
                    key={id}
                    label={t(ENTRIES[id][1])}
                    icon={ENTRIES[id][2]}
                    active={id === activeTab}
                    onClick={() => onTabChange(id)}
                  />
                ))}
              </SidebarSection>
            );
          })}
        </div>
      </nav>
      <div className="min-w-0 grow">{children}</div>
    </div>
  );
}
