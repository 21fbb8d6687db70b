import { pageDomain } from "../routes/pageDomain.ts";

export const automationsDomain = pageDomain({
  pages: { autopilots: async () => (await import("./DesktopAutopilotsPage.tsx")).DesktopAutopilotsPage },
  slots: { services: async () => (await import("./ConversationRecovery.tsx")).ConversationRecovery },
});
