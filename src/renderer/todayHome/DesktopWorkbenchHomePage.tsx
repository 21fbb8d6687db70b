import { requestProductQuickCreate } from "@corvane/product-ui/quickActions/quickCreateRequests.ts";
import { requestProductSearch } from "@corvane/product-ui/quickActions/searchRequests.ts";
import { ProductTodayHome } from "@corvane/product-ui/todayHome/ProductTodayHome.tsx";
import { useAccount } from "../data/pageContext.ts";
import { useCompanion } from "../digitalCompanion/useCompanion.ts";
import { useCompanionMemorySource } from "../digitalCompanion/useCompanionMemorySource.ts";
import { useCompanionSource } from "./sources/useCompanionSource.ts";
import { useReminderSource } from "./sources/useReminderSource.ts";
import { useHomeSection } from "./useHomeSection.ts";

/** "Today". Each of its sources is a hook in `sources/`. */
export function DesktopWorkbenchHomePage() {
  const { displayName, partnerBackgroundVariant = 1 } = useAccount();
  const companion = useCompanion().data;
  const { requestedSection, rememberHomeSection } = useHomeSection();
  return (
    <div data-slot="desktop-workbench-home-page" className="h-full">
      <ProductTodayHome
        accountDisplayName={displayName}
        partnerAvatar={companion?.avatar ?? "aurora"}
        partnerName={companion?.name}
        partnerBackgroundVariant={partnerBackgroundVariant}
        requestedSection={requestedSection}
        onSectionChange={rememberHomeSection}
        onCreateTask={() => requestProductQuickCreate()}
        onSearch={requestProductSearch}
        companionSource={useCompanionSource()}
        memorySource={useCompanionMemorySource(companion?.memories)}
        reminderSource={useReminderSource()}
      />
    </div>
  );
}
