/*
 * Shows the grants of one resource, lets them be changed and saves them against a version. The
 * loaded policy is split into access per subject; `changes` holds just the subjects that differ
 * from it, and laying those over `stored` gives `edited`, which feeds both the editor and the
 * validity check. Saving goes through `write`, which hands over merged access and the newest
 * policy, and the policy that comes back replaces the loaded one. Cancel and Save appear while
 * `changes` has a key.
 */
import {
  accessBySubject,
  areGrantsValid,
  grantRowsFromPermissions,
  grantsOfSubjects,
  type AccessBySubject,
  type GrantTarget,
} from "@corvane/client-sdk/agents/grantRows.ts";
import type { PermissionGrant, PermissionPolicy } from "@corvane/client-sdk/agents/permissions.ts";
import { isSame } from "@corvane/client-sdk/validation/mergeEdit.ts";
import type { Translate } from "@corvane/localization";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { FormError } from "../components/forms/FormError.tsx";
import { Section } from "../components/layout/Section.tsx";
import type { InvalidationSource, QueryKey } from "../data/invalidation.ts";
import { useMutation } from "../data/useMutation.ts";
import { useQuery } from "../data/useQuery.ts";
import { useSharedEdit } from "../data/useSharedEdit.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { GrantEditor, useSubjectName, type GrantEditorProps } from "./GrantEditor.tsx";

/**
 * Reads only the first row, so it expects the grants of a single subject. The last of the row's
 * actions names the level, and no row at all reads as `NONE`. One target with descendants is
 * enough to add the note in brackets.
 */
function accessText(grants: readonly PermissionGrant[] | undefined, t: Translate): string {
  const [row] = grantRowsFromPermissions(grants ?? []);
  const level = t(`permissions.level.${row?.actions.at(-1) ?? "NONE"}`);
  const isWide = row?.targets.some(({ includeDescendants }) => includeDescendants) === true;
  return isWide ? `${level} (${t("permissions.includeDescendants")})` : level;
}

interface PermissionsSectionProps extends Pick<GrantEditorProps, "organizations"> {
  /** Names the resource. Under its domain's prefix, the policy reloads with the rest of the domain. */
  readonly queryKey: QueryKey;
  /**
   * Handed to `useQuery` as it is, as further reasons to load the policy again.
   */
  readonly invalidateOn?: readonly InvalidationSource[];
  readonly load: () => Promise<PermissionPolicy>;
  readonly save: (expectedVersion: number, grants: readonly PermissionGrant[]) => Promise<PermissionPolicy>;
}

/** What changes together is what one person, organization or the workspace may do. */
const accessOf = (policy: PermissionPolicy | undefined) => accessBySubject(policy?.grants ?? []);

/** Loads, edits and saves the grants of one resource. */
export function PermissionsSection({
  queryKey,
  invalidateOn,
  load,
  save,
  organizations,
}: PermissionsSectionProps) {
  const t = useTranslate();
  const subjectName = useSubjectName(organizations);
  const policy = useQuery({ key: queryKey, load, invalidateOn });
  const [changes, setChanges] = useState<AccessBySubject>({});
  const stored = accessOf(policy.data);
  // Order matters: a change wins over what is stored. A subject whose access was taken away is a
  // key with the value undefined in `changes`, so it hides the stored grants instead of letting
  // them show through again.
  const edited = { ...stored, ...changes };
  const write = useSharedEdit<PermissionPolicy | undefined, AccessBySubject>(policy.data, edited, {
    fieldsOf: accessOf,
    load,
    labels: Object.fromEntries(
      Object.keys(edited).map((subject) => {
        // A subject's key reads `kind:id`, and only the first two parts are used, so an id must
        // not hold a colon itself.
        const [kind, id] = subject.split(":") as [GrantTarget["kind"], string];
        return [subject, [subjectName({ kind, id }), (grants) => accessText(grants, t)]];
      }),
    ),
  });
  // The version sent is that of the newest policy `write` passes in, not of the one first shown;
  // with no policy yet it is 0.
  const saving = useMutation(
    () => write((merged, newest) => save(newest?.version ?? 0, grantsOfSubjects(merged))),
    {
      invalidates: [queryKey],
      inlineError: true,
      successMessage: t("permissions.saved"),
      onSuccess(saved) {
        // The saved policy has to become the stored one as the changes are dropped, or the editor
        // would go back to the old grants.
        policy.setData(saved);
        setChanges({});
      },
    },
  );
  function change(grants: readonly PermissionGrant[]) {
    const next = accessBySubject(grants);
    const subjects = Object.keys({ ...stored, ...next });
    // The difference is worked out anew from the whole list each time, not added to earlier
    // changes. Setting a subject back to its stored access therefore removes it from `changes`,
    // and with the last one the buttons go too.
    const changed = subjects.filter((subject) => !isSame(next[subject], stored[subject]));
    setChanges(Object.fromEntries(changed.map((subject) => [subject, next[subject]])));
  }
  function discard() {
    setChanges({});
    // Also clears the error text of a failed save, which would otherwise outlive the edit it was
    // about.
    saving.reset();
  }
  const grants = grantsOfSubjects(edited);
  return (
    <Section
      title={t("permissions.title")}
      description={t("permissions.description")}
      actions={
        Object.keys(changes).length > 0 && (
          <>
            <Button disabled={saving.isPending} onClick={discard}>
              {t("common.cancel")}
            </Button>
            <Button
              tone="primary"
              disabled={!areGrantsValid(grants)}
              busy={saving.isPending}
              onClick={() => saving.mutate()}
            >
              {t("common.save")}
            </Button>
          </>
        )
      }
    >
      <AsyncView query={policy}>
        {({ ownerId, canManage }) => (
          <GrantEditor
            grants={grants}
            ownerId={ownerId}
            organizations={organizations}
            disabled={!canManage || saving.isPending}
            onChange={change}
          />
        )}
      </AsyncView>
      <FormError className="mt-2" text={saving.errorText} />
    </Section>
  );
}
