/*
 * Shows an actor id as a small avatar and name, looked up in the member directory. Without an id
 * it shows a dash, and without a name a text that depends on how far the directory has been read.
 */
import { use } from "react";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { WorkspaceMemberNamesProvider } from "./memberDirectory.ts";
import { ProductMemberAvatar } from "./ProductMemberAvatar.tsx";

/** Who has done something, in a table's cell. */
export function MemberChip({ actorId }: { readonly actorId: string | undefined }) {
  const t = useTranslate();
  const { profiles, readState } = use(WorkspaceMemberNamesProvider);
  if (!actorId) return <span className="text-muted">—</span>;
  const name = profiles.get(actorId)?.displayName;
  // An empty display name counts as missing, just like an unlisted actor.
  if (!name) {
    const missing = {
      loading: "common.loading",
      failed: "members.loadError.unknown",
      ready: "workItems.assignee.removed",
    } as const;
    // A directory that reports no read state is taken as fully read.
    return <span className="text-muted">{t(missing[readState ?? "ready"])}</span>;
  }
  return (
    <span className="flex min-w-0 items-center gap-1.5" title={name}>
      <ProductMemberAvatar actorId={actorId} label={name} size="tiny" />
      <span className="truncate">{name}</span>
    </span>
  );
}
