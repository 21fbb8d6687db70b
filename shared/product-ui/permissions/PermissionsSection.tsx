import { areGrantsValid } from "@corvane/client-sdk/agents/grantRows.ts";
import type { PermissionGrant, PermissionPolicy } from "@corvane/client-sdk/agents/permissions.ts";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Section } from "../components/layout/Section.tsx";
import type { InvalidationSource, QueryKey } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { GrantEditor, type GrantEditorProps } from "./GrantEditor.tsx";

interface PermissionsSectionProps extends Pick<GrantEditorProps, "organizations"> {
  /** Names the resource. Under its domain's prefix, the policy reloads with the rest of the domain. */
  readonly queryKey: QueryKey;
  readonly invalidateOn?: readonly InvalidationSource[];
  readonly load: () => Promise<PermissionPolicy>;
  readonly save: (expectedVersion: number, grants: readonly PermissionGrant[]) => Promise<PermissionPolicy>;
}

/** Loads, edits and saves the grants of one resource. */
export function PermissionsSection({
  queryKey,
  invalidateOn,
  load,
  save,
  organizations,
}: PermissionsSectionProps) {
  const t = useTranslate();
  const policy = useQuery({ key: queryKey, load, invalidateOn });
  const [draft, setDraft] = useState<Pick<PermissionPolicy, "version" | "grants">>();
  const saving = useMutation(({ version, grants }: NonNullable<typeof draft>) => save(version, grants), {
    invalidates: [queryKey],
    successMessage: t("permissions.saved"),
    onSuccess(saved) {
      policy.setData(saved);
      setDraft(undefined);
    },
  });
  // Saving again after a conflict warning overwrites the other change.
  const version = (saving.failure ? policy.data : (draft ?? policy.data))?.version ?? 0;
  function discard() {
    setDraft(undefined);
    saving.reset();
  }
  return (
    <Section
      title={t("permissions.title")}
      description={t("permissions.description")}
      actions={
        draft && (
          <>
            <Button disabled={saving.isPending} onClick={discard}>
              {t("common.cancel")}
            </Button>
            <Button
              tone="primary"
              disabled={!areGrantsValid(draft.grants)}
              busy={saving.isPending}
              onClick={() => saving.mutate({ ...draft, version })}
            >
              {t("common.save")}
            </Button>
          </>
        )
      }
    >
      <AsyncView query={policy}>
        {({ grants, ownerId, canManage }) => (
          <GrantEditor
            grants={draft?.grants ?? grants}
            ownerId={ownerId}
            organizations={organizations}
            disabled={!canManage || saving.isPending}
            onChange={(next) => setDraft({ version, grants: next })}
          />
        )}
      </AsyncView>
    </Section>
  );
}
