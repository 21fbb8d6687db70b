/*
 * Builds a workbook from the full member list, narrowed to chosen ids or to a filter's matches,
 * and reports the outcome in a toast. A filter is first resolved to ids by paging through the
 * directory, since the rows themselves come from the full list. Login accounts are fetched last,
 * for those who remain.
 */
import type { DirectoryMember, MemberDirectoryQuery } from "@corvane/client-sdk/memberships/records.ts";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useOrganizationMembers } from "../context.ts";

/** Exports the given members, or all that match a filter. Service accounts are left out. */
export function useMemberExport() {
  const t = useTranslate();
  const { organizations, loadMemberDirectoryPage, loadAllMembers, accountCommand } = useOrganizationMembers();

  // Collects pages until one has no next cursor. Cursor and limit are set after the filter's
  // fields, so they win over the same fields in it.
  async function matchingIds(filter: MemberDirectoryQuery): Promise<string[]> {
    const found: DirectoryMember[] = [];
    for (let cursor: string | undefined = ""; cursor !== undefined;) {
      const page = await loadMemberDirectoryPage({ ...filter, cursor, limit: 100 });
      found.push(...page.items);
      cursor = page.nextCursor;
    }
    return found.map(({ actorId }) => actorId);
  }

  return useMutation(
    async (
      source:
        | { readonly actorIds: readonly string[] }
        | { readonly filter: MemberDirectoryQuery | undefined },
    ) => {
      // The workbook code is imported on demand, in parallel with loading the members.
      const [all, { downloadWorkbook, memberSheet }] = await Promise.all([
        loadAllMembers(),
        import("../workbooks.ts"),
      ]);
      // Undefined when no filter is given, which further down means everybody; an empty list means
      // nobody.
      const ids =
        "actorIds" in source ? source.actorIds : source.filter && (await matchingIds(source.filter));
      const wanted = ids && new Set(ids);
      const chosen = all.filter(({ actorId }) => wanted?.has(actorId) ?? true);
      const admitted = chosen.filter(({ role }) => role !== "SERVICE");
      const count = admitted.length;
      // The account query is skipped when nobody is left to ask about.
      const accounts =
        count > 0
          ? await accountCommand({ kind: "query", actorIds: admitted.map(({ actorId }) => actorId) })
          : {};
      const members = admitted.map((member) => ({ ...member, account: accounts[member.actorId] }));
      await downloadWorkbook(t("members.exportFileName"), [memberSheet(t, members, organizations, all)]);
      // With 10 chosen, 2 of them service accounts, 8 are exported and the warning gives 2 as
      // skipped.
      const skipped = chosen.length - count;
      if (count === 0) productToast.warning(t("members.exportEmpty"));
      else if (skipped > 0) productToast.warning(t("members.exportedWithSkipped", { count, skipped }));
      else productToast.success(t("members.exported", { count }));
    },
    { errors: { fallback: "members.exportFailed" } },
  );
}
