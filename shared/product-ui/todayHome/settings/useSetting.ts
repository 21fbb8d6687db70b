import { useRef } from "react";
import type { InvalidationSource, QueryKey } from "../../data/invalidation.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery, type Query } from "../../data/useQuery.ts";

interface SettingOptions<Value> {
  readonly key: QueryKey;
  readonly load: () => Promise<Value>;
  readonly save: (value: Value) => Promise<Value>;
  readonly onChanged: InvalidationSource;
}

export interface Setting<Value> {
  /** With the changes that are still being saved. */
  readonly query: Query<Value>;
  readonly change: (fields: Partial<Value>) => void;
  /** Like `change`, and resolves to whether that succeeded. */
  readonly save: (fields: Partial<Value>) => Promise<boolean>;
}

/**
 * A record of settings that is saved at each change. Changes are written one after the other, each on the
 * version that the one before has made. After a failure the record is read again.
 */
export function useSetting<Value extends { readonly version: number }>({
  key,
  load,
  save,
  onChanged,
}: SettingOptions<Value>): Setting<Value> {
  const query = useQuery({ key, load, invalidateOn: [onChanged] });
  const last = useRef<Promise<Value | undefined>>(Promise.resolve(undefined));
  const { mutate, run, pendingInputs } = useMutation(
    async (fields: Partial<Value>) => {
      const { data } = query;
      const write = last.current.then(async (saved) => {
        const base = saved && saved.version > (data?.version ?? -1) ? saved : data;
        if (!base) throw new Error("TODAY_HOME_SETTING_MISSING");
        return save({ ...base, ...fields });
      });
      last.current = write.catch(() => undefined);
      query.setData(await write);
    },
    { concurrent: true, errors: { fallback: "todayHome.settings.saveFailed" }, onError: query.refetch },
  );
  const data = query.data && { ...query.data, ...(Object.assign({}, ...pendingInputs) as Partial<Value>) };
  return { query: { ...query, data }, change: mutate, save: run };
}
