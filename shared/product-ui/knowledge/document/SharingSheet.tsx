/*
 * Lets a member share a document with others, change what each may do, and end a share. The chosen
 * members and their right are local state until the button sends them; the list below comes from
 * the `shares` query. Both mutations invalidate that query, so the rows, and the members still on
 * offer, follow from the reloaded list and not from local edits.
 */
import type { KnowledgeCollaboration, KnowledgeDocument } from "@corvane/client-sdk/knowledge/records.ts";
import Users from "lucide-react/icons/users";
import X from "lucide-react/icons/x";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { ProductMemberAvatar } from "../../components/identity/ProductMemberAvatar.tsx";
import { useMemberChoices } from "../../components/identity/useMemberChoices.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { KNOWLEDGE, useKnowledge, useKnowledgeQuery } from "../context.ts";
import { knowledgeErrors } from "../errors.ts";

/**
 * Exists for the two selects here; the API is given a `canEdit` boolean instead.
 */
type Right = "view" | "edit";

interface SharingSheetProps {
  readonly document: KnowledgeDocument;
  readonly onClose: () => void;
}

export function SharingSheet({ document, onClose }: SharingSheetProps) {
  const t = useTranslate();
  const { client } = useKnowledge();
  const members = useMemberChoices();
  const [actorIds, setActorIds] = useState<readonly string[]>([]);
  const [right, setRight] = useState<Right>("view");
  const shares = useKnowledgeQuery({
    key: ["shares", document.id],
    load: ({ api }) => api.listKnowledgeShares(document.id),
    documentId: document.id,
  });
  // Used by both mutations. The key leaves out the document id, so it is a prefix of the query's
  // key above and covers the share lists of other documents too.
  const writes = { invalidates: [[KNOWLEDGE, "shares"]], errors: knowledgeErrors } as const;
  // Serves new shares and changed rights alike: the button sends all chosen members with one
  // right, and a row sends its single member with the new right.
  const share = useMutation(
    (given: { readonly actorIds: readonly string[]; readonly canEdit: boolean }) =>
      client.api.shareKnowledgeDocument(document.id, { ...given, actorIds: [...given.actorIds] }),
    writes,
  );
  // Takes the id of the share, not of the member. Several shares may be ended at once, which is
  // why a row looks itself up in `pendingInputs` to disable its button and doesn't use a common
  // pending flag.
  const end = useMutation((id: string) => client.api.endKnowledgeCollaboration(id), {
    ...writes,
    concurrent: true,
  });
  const rights = (["view", "edit"] as const).map((value) => ({
    value,
    label: t(`knowledgeCenter.right.${value}`),
  }));

  // The choice is cleared only after `run` gives a truthy result. Otherwise the members stay
  // chosen, so that the same request can be sent again.
  async function shareWithChosen(): Promise<void> {
    if (await share.run({ actorIds, canEdit: right === "edit" })) setActorIds([]);
  }
  // Leaves out the owner, the current member and everybody who already has a share. While the
  // shares are still loading, the last test excludes nobody, so members with a share can be on
  // offer until the list arrives.
  const isOffered = (id: string) =>
    id !== document.owner.id &&
    id !== client.scope.actorId &&
    !shares.data?.items.some(({ sharedWith }) => sharedWith.id === id);
  // The select shows `canEdit` from the loaded share and keeps no state of its own, so a new right
  // appears there once the list has been loaded again.
  const renderShare = ({ id, sharedWith, canEdit }: KnowledgeCollaboration) => (
    <li key={id} className="flex h-11 items-center gap-2.5">
      <ProductMemberAvatar actorId={sharedWith.id} label={sharedWith.displayName} size="small" />
      <span className="min-w-0 grow truncate">{sharedWith.displayName}</span>
      <Select
        aria-label={t("knowledgeCenter.right")}
        size="compact"
        className="w-auto"
        value={canEdit ? "edit" : "view"}
        choices={rights}
        onValueChange={(next) => share.mutate({ actorIds: [sharedWith.id], canEdit: next === "edit" })}
      />
      <IconButton
        icon={X}
        size="compact"
        label={t("knowledgeCenter.endSharing", { name: sharedWith.displayName })}
        disabled={end.pendingInputs.includes(id)}
        onClick={() => end.mutate(id)}
      />
    </li>
  );
  return (
    <Sheet title={t("knowledgeCenter.share")} description={t("knowledgeCenter.shareHint")} onClose={onClose}>
      <div className="mb-4 flex gap-2">
        <Combobox
          multiple
          aria-label={t("knowledgeCenter.shareWith")}
          placeholder={t("knowledgeCenter.shareWith")}
          className="min-w-0 grow"
          choices={members.filter(({ value }) => isOffered(value))}
          value={actorIds}
          onValueChange={setActorIds}
        />
        <Select
          aria-label={t("knowledgeCenter.right")}
          className="w-auto"
          value={right}
          choices={rights}
          onValueChange={setRight}
        />
        <Button
          tone="primary"
          disabled={actorIds.length === 0}
          busy={share.isPending}
          onClick={() => void shareWithChosen()}
        >
          {t("knowledgeCenter.share")}
        </Button>
      </div>
      <AsyncView
        query={shares}
        errors={knowledgeErrors}
        empty={<EmptyState icon={Users} title={t("knowledgeCenter.notShared")} />}
      >
        {({ items }) => <ul>{items.map(renderShare)}</ul>}
      </AsyncView>
    </Sheet>
  );
}
