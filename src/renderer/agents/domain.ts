/*
 * Maps both page names to one component, imported only when asked for.
 */
import { pageDomain } from "../routes/pageDomain.ts";

const page = async () => (await import("./DesktopAgentsPage.tsx")).DesktopAgentsPage;

export const agentsDomain = pageDomain({ pages: { agents: page, digitalEmployees: page } });
