/*
 * Turns agents into picker choices with an avatar, grouped by kind, for the squad forms and the
 * member list.
 */
import type { SquadCandidate } from "@corvane/client-sdk/squads/records.ts";
import type { Translate } from "@corvane/localization";
import { AgentAvatar } from "../../agents/AgentAvatar.tsx";

/**
 * Any kind other than `AGENT` lands in the digital employees group.
 */
export const workerChoices = (
  workers: readonly Pick<SquadCandidate, "id" | "name" | "workerKind" | "avatarObjectId">[],
  t: Translate,
) =>
  workers.map((worker) => ({
    value: worker.id,
    label: worker.name,
    icon: <AgentAvatar agent={worker} size="tiny" />,
    group: t(worker.workerKind === "AGENT" ? "nav.agents" : "nav.digitalEmployees"),
  }));
