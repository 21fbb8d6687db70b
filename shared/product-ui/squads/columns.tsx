/*
 * Defines how a squad is shown in table rows, with headers and cell texts in the user's language.
 * The cells derive the leader, the member count and the age of the last use from the squad record
 * itself, so rendering a row needs no further request.
 */
import type { Squad } from "@corvane/client-sdk/squads/records.ts";
import type { Column } from "../components/lists/DataTable.tsx";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { squadDate } from "./dates.ts";
import { SquadAvatar, SquadMemberAvatar } from "./SquadAvatar.tsx";

/** The columns of a table of squads, by id. */
export function useSquadColumns() {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  // The order of the properties is the order of the columns, since the directory page spreads
  // `Object.values` of this object. `satisfies` checks each column yet keeps the exact keys, so a
  // caller can also pick one by id.
  return {
    name: {
      id: "name",
      header: t("common.name"),
      cell: (squad) => (
        <span className="flex items-center gap-2">
          <SquadAvatar squad={squad} size="small" />
          <span className="max-w-4/5 shrink-0 truncate font-medium">{squad.name}</span>
          <span className="truncate text-sm text-muted">{squad.description}</span>
        </span>
      ),
    },
    leader: {
      id: "leader",
      header: t("squads.leader"),
      width: 170,
      cell({ members }) {
        // A squad without a leader yields undefined, which leaves the cell empty.
        const leader = members.find(({ role }) => role === "LEADER");
        return (
          leader && (
            <span className="flex items-center gap-2">
              <SquadMemberAvatar member={leader} size="tiny" />
              <span className="truncate">{leader.name}</span>
            </span>
          )
        );
      },
    },
    members: {
      id: "members",
      header: t("squads.members"),
      width: 90,
      align: "end",
      // Workers and people are kept in two lists, so 3 workers and 2 people show as 5.
      cell: ({ members, humanMembers }) => format.number(members.length + humanMembers.length),
    },
    routing: {
      id: "routing",
      header: t("squads.routing"),
      width: 130,
      secondary: true,
      cell: ({ routingStrategy }) => t(`squads.routing.${routingStrategy}`),
    },
    lastUsed: {
      id: "lastUsed",
      header: t("squads.lastUsed"),
      width: 110,
      className: "text-muted",
      cell: ({ lastUsedAt }) => squadDate(lastUsedAt, locale, t),
    },
  } satisfies Record<string, Column<Squad>>;
}
