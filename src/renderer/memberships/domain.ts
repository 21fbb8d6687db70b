import { pageDomain } from "../routes/pageDomain.ts";
import { DesktopWorkspaceMemberBridge } from "./DesktopWorkspaceMemberBridge.tsx";

export const membershipsDomain = pageDomain({ provider: DesktopWorkspaceMemberBridge });
