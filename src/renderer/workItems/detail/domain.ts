import { pageDomain } from "../../routes/pageDomain.ts";

export const workItemDetailDomain = pageDomain({
  pages: {
    async workItem() {
      // Requesting the page's many modules would lengthen the task that switches the route by half.
      await new Promise((resolve) => setTimeout(resolve));
      return (await import("./DesktopWorkItemDetailPage.tsx")).WorkItemPage;
    },
  },
});
