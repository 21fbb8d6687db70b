import { formatRoute, parseRoute } from "@corvane/client-sdk/navigation/routes.ts";
import { useState } from "react";
import { useNavigation, useRoute } from "../shell/context.ts";

/** The route with these query values. Those that are empty or equal their default are left out. */
export function withRouteState(route: string, values: object, defaults: object = {}): string {
  const url = parseRoute(route);
  const texts = (record: object) =>
    Object.entries(record).map(([name, value]) => [name, String(value ?? "")] as const);
  const omitted = new Map(texts(defaults));
  for (const [name, text] of texts(values)) {
    if (text === "" || text === omitted.get(name)) url.searchParams.delete(name);
    else url.searchParams.set(name, text);
  }
  return formatRoute(url);
}

/** For a page that keeps its filters in its route: a change shows at once, while the host saves the tab. */
export function useRouteState(): readonly [route: string, change: (route: string) => void] {
  const { route } = useRoute();
  const { navigate } = useNavigation();
  const [pending, setPending] = useState<string>();
  function change(next: string): void {
    if (next === (pending ?? route)) return;
    setPending(next);
    void navigate(next).finally(() => setPending((latest) => (latest === next ? undefined : latest)));
  }
  return [pending ?? route, change];
}
