import { use } from "react";
import type { Choice } from "../forms/choice.tsx";
import { MemberDirectoryContext } from "./memberDirectory.ts";
import { ProductMemberAvatar } from "./ProductMemberAvatar.tsx";

/** The workspace's members for a `Combobox`, by actor id. */
export const useMemberChoices = (): Choice[] =>
  Array.from(use(MemberDirectoryContext).profiles, ([value, { displayName: label = "" }]) => ({
    value,
    label,
    icon: <ProductMemberAvatar actorId={value} label={label} size="tiny" />,
  }));
