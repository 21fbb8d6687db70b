/*
 * Joins the pin actions from the context to one cached query and one mutation. Since a change
 * returns the full list, its result replaces the cached data without another load.
 */
import type { ResourcePin } from "@corvane/client-sdk/navigation/resources.ts";
import { use } from "react";
import type { InvalidationSource } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { ResourcePinActionsContext, type ResourcePinActions } from "./pinActions.ts";

const KEY = ["navigation", "pins"] as const;

type Change = (actions: ResourcePinActions) => Promise<readonly ResourcePin[]>;

/** The user's pins, shared by the sidebar and every pin button. Outside a workspace there are none. */
export function useResourcePins(invalidateOn?: readonly InvalidationSource[]) {
  const actions = use(ResourcePinActionsContext);
  // Without actions this resolves to an empty list instead of failing.
  const pins = useQuery({ key: KEY, load: async () => (await actions?.load()) ?? [], invalidateOn });
  // The caller picks the action to perform. After an error the pins are loaded again.
  const change = useMutation(async (perform: Change) => (actions ? perform(actions) : []), {
    concurrent: true,
    errors: { PIN_LIMIT_REACHED: "pins.limitReached", fallback: "pins.changeFailed" },
    onSuccess: pins.setData,
    onError: pins.refetch,
  });
  return { isAvailable: actions !== undefined, pins, change };
}
