import type { ControlPlane } from "../module.ts";
import { controlPlaneModule } from "../module.ts";
import { notifier, type NewNotification } from "../notifications/services.ts";
import { runPeriodically } from "../periodic.ts";
import { findMembership, lastNameOf, listAdministrators } from "../workspaces/membership.ts";
import { STRANDED_KINDS, strandedWork, type StrandedWork } from "./services.ts";

const CHECK_INTERVAL_MS = 10 * 60_000;
const NAMED = 10;

const keyOf = ({ id, workspaceId, actorId }: StrandedWork) => [workspaceId, actorId, id].join(":");

/** Those that nobody was told of so far. */
function takeNews(plane: ControlPlane, all: readonly StrandedWork[]): StrandedWork[] {
  const told = new Set(plane.sql.all`SELECT id FROM told_stranded_work`.map(({ id }) => id));
  const stranded = new Set(all.map(keyOf));
  for (const id of told)
    if (!stranded.has(String(id))) plane.sql.run`DELETE FROM told_stranded_work WHERE id = ${id ?? ""}`;
  const news = all.filter((work) => !told.has(keyOf(work)));
  for (const work of news) plane.sql.run`INSERT OR IGNORE INTO told_stranded_work VALUES (${keyOf(work)})`;
  return news;
}

/** Where administrators find all that is left, of a kind that the notice names. */
function placeOf(work: readonly StrandedWork[]): string | undefined {
  if (work.some(({ isAssigned }) => isAssigned)) return "ASSIGNED_WORK";
  if (work.some(({ kind }) => kind === "automation")) return "AUTOMATIONS";
  return work.some(({ kind }) => kind === "schedule") ? "ORCHESTRATIONS" : undefined;
}

/** Once of each piece of work: nobody else would notice that it has stopped. Whoever waits for it hears of that alone. */
export const tellOfFormerMembers = (plane: ControlPlane): void => plane.transaction(() => tell(plane));

function tell(plane: ControlPlane): void {
  const news = takeNews(
    plane,
    plane.services(strandedWork).flatMap((find) => find()),
  );
  for (const work of Map.groupBy(news, ({ workspaceId, actorId }) => `${workspaceId}:${actorId}`).values()) {
    const [first] = work;
    if (!first) continue;
    const { workspaceId, actorId } = first;
    const administratorIds = listAdministrators(plane, workspaceId);
    const place = placeOf(work);
    tellOf(plane, work, administratorIds, place ? { type: place, id: actorId } : undefined);
    const knowing = [...administratorIds, actorId];
    for (const [id = "", awaited] of Map.groupBy(work, (each) => each.awaited?.by)) {
      const [one, ...others] = awaited;
      if (!one?.awaited || knowing.includes(id)) continue;
      tellOf(plane, awaited, [id], others.length === 0 ? { type: one.awaited.type, id: one.id } : undefined);
    }
  }
}

/** All of it is one person's. */
function tellOf(
  plane: ControlPlane,
  work: readonly StrandedWork[],
  recipientIds: readonly string[],
  target: NewNotification["target"],
): void {
  const [first] = work;
  if (!first) return;
  const { workspaceId, actorId } = first;
  const isViewer = findMembership(plane, { actorId }, workspaceId) !== undefined;
  const name = lastNameOf(plane, workspaceId, actorId);
  plane.service(notifier).notify({
    workspaceId,
    recipientIds,
    kind: "EXECUTION",
    source: "WORKSPACE",
    title: (translate) =>
      name
        ? translate(`automation.formerMember.${isViewer ? "viewer" : "title"}`, { name })
        : translate("automation.formerMember.unnamed"),
    body: (translate, format) =>
      STRANDED_KINDS.flatMap((kind) => {
        const ofKind = work.filter((each) => each.kind === kind);
        const names = ofKind.flatMap((each) => each.name ?? []);
        const count = ofKind.length - names.length;
        const shown = names.slice(0, NAMED);
        if (names.length > NAMED) shown.push(translate("common.moreItems", { count: names.length - NAMED }));
        if (count > 0) shown.push(translate("automation.formerMember.private", { count }));
        return shown.length === 0
          ? []
          : translate(`automation.formerMember.${kind}`, { names: format.list(shown) });
      }).join(" "),
    ...(target && { target }),
    completed: true,
  });
}

export const formerMembers = controlPlaneModule({
  name: "former members",
  migrations: { "note-told-work": "CREATE TABLE told_stranded_work (id TEXT PRIMARY KEY) STRICT" },
  start: (plane) => runPeriodically(CHECK_INTERVAL_MS, () => tellOfFormerMembers(plane)),
});
