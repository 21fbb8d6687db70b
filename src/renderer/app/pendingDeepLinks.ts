import type { DesktopBridgeApi } from "../../bridge/api.ts";
import type { DeepLink } from "../../shared/shell/deepLinks.ts";

type DeepLinks = DesktopBridgeApi["deepLinks"];

/** What the host keeps at most. */
const QUEUE_CAPACITY = 32;

/** Takes the waiting links from the host, oldest first. Links once taken are not lost to a later failure. */
export async function consumePendingDeepLinks(deepLinks: Pick<DeepLinks, "consume">): Promise<DeepLink[]> {
  const links: DeepLink[] = [];
  while (links.length < QUEUE_CAPACITY) {
    try {
      const link = await deepLinks.consume();
      if (link === null) break;
      links.push(link);
    } catch (failure) {
      if (links.length === 0) throw failure;
      break;
    }
  }
  return links;
}
