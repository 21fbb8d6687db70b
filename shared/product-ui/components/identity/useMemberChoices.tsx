import { use } from "react";
import type { Choice } from "../forms/choice.tsx";
import { WorkspaceMemberNamesProvider } from "./memberDirectory.ts";
import { ProductMemberAvatar } from "./ProductMemberAvatar.tsx";

/** The workspace's members for a `Combobox`, by actor id. */
export const useMemberChoices = (): Choice[] =>
  Array.from(use(WorkspaceMemberNamesProvider).profiles, ([value, { displayName: label = "" }]) => ({
    value,
    label,
    icon: <ProductMemberAvatar actorId={value} label={label} size="tiny" />,
  }));
