import { use, useMemo } from "react";
import type { Choice } from "../forms/choice.tsx";
import { WorkspaceMemberNamesProvider } from "./memberDirectory.ts";
import { ProductMemberAvatar } from "./ProductMemberAvatar.tsx";

const NOBODY: readonly Choice[] = [];

/** The workspace's members for a `Combobox`, by actor id; none while they aren't needed, as there can be thousands. */
export function useMemberChoices(isNeeded = true): readonly Choice[] {
  const { profiles } = use(WorkspaceMemberNamesProvider);
  return useMemo(
    () =>
      isNeeded
        ? Array.from(profiles, ([value, { displayName: label = "" }]) => ({
            value,
            label,
            icon: <ProductMemberAvatar actorId={value} label={label} size="tiny" />,
          }))
        : NOBODY,
    [profiles, isNeeded],
  );
}
