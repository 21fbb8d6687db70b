/*
 * Finds the message key for a route's label from the first segment of its path. Settings addresses
 * are made canonical first, so "/models" is labelled as settings and "/settings/meetings" as
 * meetings. The table is checked against the known message keys at compile time and also supplies
 * the narrower union that callers receive.
 */
import type { MessageKey } from "@corvane/localization";
import { canonicalSettingsRoute, routePath } from "./routes.ts";

const LABEL_BY_FIRST_SEGMENT = {
  agents: "nav.agents",
  attachments: "nav.attachment",
  autopilots: "nav.autopilots",
  billing: "nav.billing",
  chat: "nav.directChat",
  "digital-employees": "nav.digitalEmployees",
  "external-todos": "nav.externalTodos",
  feedback: "feedback.action.open",
  files: "nav.attachment",
  "group-chat": "nav.groupChat",
  home: "nav.home",
  inbox: "nav.myWork",
  issues: "nav.workItem",
  knowledge: "nav.knowledge",
  "mcp-hub": "nav.connectors",
  meetings: "nav.meetings",
  members: "nav.members",
  "my-issues": "nav.workspaceTaskMonitor",
  notifications: "nav.notifications",
  orchestrations: "nav.orchestrations",
  organizations: "nav.organizations",
  projects: "nav.projects",
  runs: "nav.runs",
  runtimes: "nav.runtimes",
  search: "nav.search",
  settings: "nav.settings",
  skills: "nav.skills",
  squads: "nav.squads",
  usage: "nav.usage",
  "value-flows": "nav.valueFlows",
  "value-streams": "nav.valueFlows",
  wiki: "nav.wiki",
  work: "nav.workbench",
} as const satisfies Record<string, MessageKey>;

export type RouteLabelKey = (typeof LABEL_BY_FIRST_SEGMENT)[keyof typeof LABEL_BY_FIRST_SEGMENT];

/**
 * A Map finds nothing for a segment such as "constructor", where a plain object would return an
 * inherited member. Its key type admits undefined because a split path may lack the segment.
 */
const labels = new Map<string | undefined, RouteLabelKey>(Object.entries(LABEL_BY_FIRST_SEGMENT));

export const productRouteLabelKey = (route: string): RouteLabelKey | undefined =>
  labels.get(routePath(canonicalSettingsRoute(route)).split("/")[1]);
