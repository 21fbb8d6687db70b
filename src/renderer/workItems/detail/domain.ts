import { pageDomain } from "../../routes/pageDomain.ts";

export const workItemDetailDomain = pageDomain({
  pages: { workItem: async () => (await import("./DesktopWorkItemDetailPage.tsx")).WorkItemPage },
});
