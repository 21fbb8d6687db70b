import type { WorkComment } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { Translate } from "@corvane/localization";
import { useMemberNames } from "../../../components/identity/memberDirectory.ts";
import { useTranslate } from "../../../i18n/useTranslate.ts";
import { findMentionable, useDetailScope } from "../scope.ts";

interface Author extends Pick<WorkComment, "authorId" | "authorName" | "authorStatus"> {
  readonly authorType?: string | undefined;
}

export function commentAuthorLabel(
  { authorId, authorName, authorType, authorStatus }: Author,
  memberName: (actorId: string, fallback?: string) => string,
  t: Translate,
): string {
  // The recorded name is only the fallback for the member directory's.
  const known = memberName(authorId, authorName);
  if (authorType === "AGENT") return known || t("workItems.assignee.agent");
  if (authorType === "DIGITAL_EMPLOYEE") return known || t("groupChat.participant.digitalEmployee");
  const name = known || t("groupChat.service.unnamedMember");
  // Only reached by authors who aren't agents or digital employees, so those are never called
  // former members.
  return authorStatus === "REMOVED" ? t("work.collaboration.formerMember", { name }) : name;
}

/** Returns a function that gives somebody's current name and picture. */
export function useActors() {
  const [t, memberName] = [useTranslate(), useMemberNames()];
  const { mentionGroups } = useDetailScope();
  return (author: Author) => {
    const { authorId: id, authorType: type = "MEMBER" } = author;
    // A missing type counts as MEMBER, and members aren't looked up among the mentionable, so they
    // get no picture from here.
    const listed = type === "MEMBER" ? undefined : findMentionable(mentionGroups, id);
    const name = commentAuthorLabel(
      { ...author, authorName: author.authorName ?? listed?.name },
      memberName,
      t,
    );
    return { id, type: listed?.category ?? type, name, avatarUrl: listed?.avatarUrl };
  };
}
