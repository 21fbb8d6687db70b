/*
 * Connects the shared model providers page to the desktop bridge, the workspace role and
 * navigation. Two queries load the configured providers and their prices, and both run again on
 * model provider events of the workspace. Edits go through createModelProviderActions, which
 * reports back through onChanged so that the cached list and the rest of the product follow. A
 * role that can't manage the workspace loads nothing and sees the permission notice.
 */
import type { ModelPrices } from "@corvane/client-sdk/controlPlane/operations/models.ts";
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import { routeParameter } from "@corvane/client-sdk/navigation/routes.ts";
import { workerRoute } from "@corvane/product-ui/agents/context.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useLocale, useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import { publishProductModelConfigurationChange } from "@corvane/product-ui/models/configurationChanges.ts";
import { ProductModelProvidersPage } from "@corvane/product-ui/models/ProductModelProvidersPage.tsx";
import { SCREEN_CAPABILITIES, type ProductModelProviderRecord } from "@corvane/product-ui/models/records.ts";
import {
  takeModelReferenceReturn,
  withModelReferenceReturn,
} from "@corvane/product-ui/models/usage/referenceReturn.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";
import { onWorkspaceEvents } from "../realtime/invalidation.ts";
import { useNavigation, useRoute } from "../shell/context.ts";
import { createModelProviderActions } from "./actions.ts";
import { toProductRecord } from "./formInput.ts";
import { NoModelPermission } from "./NoModelPermission.tsx";

export function ModelProvidersSection() {
  const t = useTranslate();
  const locale = useLocale();
  const { modelProviders: controller, memberships } = useBridge();
  const { id: workspaceId, slug, role } = useWorkspace();
  const { route, query } = useRoute();
  const { navigate, returnTo } = useNavigation();
  const canManage = canManageWorkspace(role);
  const { data, error, refetch, updateData } = useQuery({
    key: ["modelProviders", "configured"],
    enabled: canManage,
    invalidateOn: [onWorkspaceEvents(workspaceId, ["model_provider"])],
    async load(): Promise<readonly ProductModelProviderRecord[]> {
      // Asks once for each capability and joins the answers. One rejected request fails the whole
      // load, so the page reports an error rather than a partial list.
      const lists = await Promise.all(
        SCREEN_CAPABILITIES.map((capability) => controller.list(workspaceId, capability)),
      );
      return lists.flat().map(toProductRecord);
    },
  });
  const { data: prices } = useQuery({
    key: ["modelProviders", "prices"],
    enabled: canManage,
    invalidateOn: [onWorkspaceEvents(workspaceId, ["model_provider"])],
    // A failed price read counts as an empty price table, so it neither blocks the providers nor
    // raises the page's error message.
    load: () => controller.prices(workspaceId).catch((): ModelPrices => ({})),
  });
  // Stands after the hooks because React needs them to run in the same order on each render. Until
  // here the enabled flag keeps the queries from loading.
  if (!canManage) return <NoModelPermission />;

  const actions = createModelProviderActions({
    controller,
    workspaceId,
    locale,
    t,
    records: data ?? [],
    // A given change is applied to the cached list, with a list not loaded yet taken as empty.
    // Without one the list is fetched again. The change is published in both cases.
    onChanged(change) {
      if (change) updateData((current = []) => change(current));
      else refetch();
      publishProductModelConfigurationChange(slug);
    },
  });
  // The providers are held back until the prices have settled too, so they don't first appear
  // without prices.
  return (
    <ProductModelProvidersPage
      providers={prices && data}
      initialCapability={SCREEN_CAPABILITIES.find((each) => each === query.get("capability"))}
      prices={prices ?? {}}
      errorMessage={error === undefined ? undefined : t("models.loadError")}
      onRetry={refetch}
      onConnected={() => {
        // Goes back only if an origin was recorded for the reference in this route. Otherwise the
        // user stays on this page.
        const origin = takeModelReferenceReturn(workspaceId, routeParameter(route, "reference"));
        if (origin !== undefined) void returnTo(origin);
      }}
      actions={actions}
      openWorker={(workerKind, id) =>
        void navigate(
          withModelReferenceReturn(workspaceId, `${workerRoute({ workerKind, id })}?tab=settings`, route),
        )
      }
      loadMembers={async () => (await memberships.load(workspaceId)).members}
    />
  );
}
