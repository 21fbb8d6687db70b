/*
 * Shows who publishes the moments beside a switch for following, whose updates send the loaded
 * version along and put the answer in place of the loaded record.
 */
import { Switch } from "../../components/forms/Switch.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { MOMENTS_KEY } from "../keys.ts";
import { MomentAvatar } from "./MomentAvatar.tsx";
import type { MomentsSource } from "./port.ts";

/** Who writes the moments, and whether each new one is announced. */
export function Publisher({ source }: { readonly source: MomentsSource }) {
  const t = useTranslate();
  const { data, refetch, setData } = useQuery({
    key: [...MOMENTS_KEY, "publisher", source.key],
    invalidateOn: [source.onChanged],
    load: source.loadPublisherFollow,
  });
  // Since the answer goes straight into the query, the next switch already sends the new version.
  // After a failure the record is loaded again, as its version may have moved on elsewhere.
  const follow = useMutation(
    async (following: boolean) =>
      setData(await source.updatePublisherFollow({ following }, data?.version ?? 0)),
    { onError: refetch },
  );
  // As high as the finished row, so what stands below doesn't jump when the data arrives.
  if (!data) return <div className="h-14" />;
  const { publisher, following } = data;
  // While an update is under way the switch shows the value asked for, afterwards the loaded one.
  return (
    <div className="flex min-h-14 items-center gap-3">
      <MomentAvatar isProfile avatar={publisher.avatar} name={publisher.name} />
      <div className="min-w-0 grow">
        <p className="truncate text-lg font-semibold">{publisher.name}</p>
        {publisher.identity && <p className="truncate text-sm text-muted">{publisher.identity}</p>}
      </div>
      <label className="flex shrink-0 items-center gap-2 text-sm text-muted">
        {t("todayMoments.follow.publisher")}
        <Switch
          size="compact"
          checked={follow.pendingInputs[0] ?? following}
          disabled={follow.isPending}
          onCheckedChange={follow.mutate}
        />
      </label>
    </div>
  );
}
