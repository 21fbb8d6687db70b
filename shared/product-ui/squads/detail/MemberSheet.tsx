/*
 * Opens a side sheet about one worker of a squad. A single query loads the member's detail, and
 * its `canView` decides the content: the worker's full page from the context, or a short read-only
 * profile built from the loaded data. Until the answer is there, and when it fails, the sheet
 * shows the state of the query.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { Squad, SquadMember } from "@corvane/client-sdk/squads/records.ts";
import { workerRoute } from "../../agents/context.ts";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { squadErrors, SQUADS, useSquads } from "../context.ts";

interface MemberSheetProps {
  readonly squad: Squad;
  readonly member: SquadMember;
  readonly onClose: () => void;
}

/** The worker's own page for those who may see it, and its profile in the squad for the others. */
export function MemberSheet({ squad, member: { workerId, workerKind, name }, onClose }: MemberSheetProps) {
  const t = useTranslate();
  const format = useFormat();
  const { api, renderWorkerDetail } = useSquads();
  // The squad's version is in the key as well as in the request, so a changed squad leads to a new
  // load instead of reusing a detail that belongs to the older version.
  const detail = useQuery({
    key: [SQUADS, "member", squad.id, workerId, squad.version],
    load: () => api.loadMemberDetail(squad.id, workerId, squad.version),
    keepPrevious: true,
  });
  // Undefined both while nothing is loaded and when viewing is not allowed; either way the sheet
  // falls through to `AsyncView`. `onClose` is passed as the page's leave callback, so the sheet
  // closes when the worker page has nothing more to show.
  const page = detail.data?.canView
    ? renderWorkerDetail(workerRoute({ workerKind, id: workerId }), onClose)
    : undefined;
  // With the full page the title is the squad's name and the body has no padding; the profile is
  // titled with the worker's name. In the profile, empty texts become undefined so that they count
  // as missing: a role "Analyst" without a description reads "Analyst", with no separator after
  // it.
  return (
    <Sheet size="wide" title={page ? squad.name : name} bodyClassName={page ? "p-0" : ""} onClose={onClose}>
      {page ?? (
        <AsyncView query={detail} errors={{ ...squadErrors, fallback: "squads.route.loadFailed" }}>
          {({ member, description, roleTitle, model, skills, runCount }) => (
            <DescriptionList>
              <DescriptionItem label={t("squads.responsibility")}>
                {member.responsibility || undefined}
              </DescriptionItem>
              <DescriptionItem label={t("common.description")}>
                {[roleTitle, description].filter(Boolean).join(" · ") || undefined}
              </DescriptionItem>
              <DescriptionItem label={t("squads.model")}>
                {plainModelName(model ?? t("squads.defaultModel"))}
              </DescriptionItem>
              <DescriptionItem label={t("nav.skills")}>{format.list(skills) || undefined}</DescriptionItem>
              <DescriptionItem label={t("nav.runs")}>{format.number(runCount)}</DescriptionItem>
            </DescriptionList>
          )}
        </AsyncView>
      )}
    </Sheet>
  );
}
