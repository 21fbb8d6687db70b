import type { ControlPlane } from "../module.ts";
import { controlPlaneModule } from "../module.ts";
import { notifier } from "../notifications/services.ts";
import { runPeriodically } from "../periodic.ts";
import { findAppearance, listAdministrators } from "../workspaces/membership.ts";
import { STRANDED_KINDS, strandedWork, type StrandedWork } from "./services.ts";

const CHECK_INTERVAL_MS = 10 * 60_000;
const NAMED = 10;

function nameOf(plane: ControlPlane, { workspaceId, actorId }: StrandedWork): string {
  const profile = plane.sql.get`SELECT display_name AS name FROM profiles WHERE actor_id = ${actorId}`;
  return findAppearance(plane, workspaceId, actorId)?.displayName || String(profile?.["name"] ?? "");
}

/** Once for each of them: nobody else would notice that their work has stopped. */
export function tellOfFormerMembers(plane: ControlPlane): void {
  const all = plane.services(strandedWork).flatMap((find) => find());
  const byMember = Map.groupBy(all, ({ workspaceId, actorId }) => `${workspaceId}:${actorId}`);
  for (const [member, work] of byMember) {
    const [first] = work;
    if (!first) continue;
    const { workspaceId } = first;
    const name = nameOf(plane, first);
    plane.service(notifier).notify({
      workspaceId,
      recipientIds: listAdministrators(plane, workspaceId),
      kind: "EXECUTION",
      source: "WORKSPACE",
      title: (translate) =>
        name
          ? translate("automation.formerMember.title", { name })
          : translate("automation.formerMember.unnamed"),
      body: (translate, format) =>
        STRANDED_KINDS.flatMap((kind) => {
          const ofKind = work.filter((each) => each.kind === kind);
          const names = ofKind.flatMap((each) => each.name ?? []);
          const count = ofKind.length - names.length;
          const shown = names.slice(0, NAMED);
          if (count > 0) shown.push(translate("automation.formerMember.private", { count }));
          return shown.length === 0
            ? []
            : translate(`automation.formerMember.${kind}`, { names: format.list(shown) });
        }).join(" "),
      key: `former-member:${member}`,
      completed: true,
    });
  }
}

export const formerMembers = controlPlaneModule({
  name: "former members",
  start: (plane) => runPeriodically(CHECK_INTERVAL_MS, () => tellOfFormerMembers(plane)),
});
