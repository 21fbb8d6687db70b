/*
 * Turns the ids in a usage report into names, details and avatars. entityReader picks a reader for
 * the kind of attribution and wraps it, so that the id itself survives even where no name is
 * found. The lookups go through the caller, and so the same id may have a name for one reader and
 * none for another.
 */
import type { UsageEntity } from "@corvane/client-sdk/usage/report.ts";
import type { UsageAttribution } from "@corvane/client-sdk/usage/reportQuery.ts";
import { agentDirectory } from "../agents/services.ts";
import { findMember } from "../memberships/services.ts";
import { modelLabels } from "../models/labels.ts";
import { unlessRefused, type ControlPlane, type WorkspaceCaller } from "../module.ts";
import { findProject } from "../projects/services.ts";
import { listRuntimes } from "../runtimes/services.ts";

type NameReader = (id: string) => Omit<UsageEntity, "id"> | undefined;

function readerFor(plane: ControlPlane, caller: WorkspaceCaller, attribution: UsageAttribution): NameReader {
  switch (attribution) {
    case "ORIGIN":
      return (id) => {
        const member = findMember(plane, caller, id);
        return (
          member && {
            name: member.displayName,
            detail: member.position?.name,
            avatarObjectId: member.avatarObjectId ?? undefined,
            avatarPreset: member.avatarPreset ?? undefined,
          }
        );
      };
    case "AGENT":
      // An agent that is gone or hidden from the caller makes require throw. That must not fail
      // the whole report, so its row goes without a name.
      return (id) =>
        unlessRefused(() => {
          const { name, avatarObjectId } = plane.service(agentDirectory).require(caller, id, "VIEW");
          return { name, avatarObjectId: avatarObjectId ?? undefined };
        });
    case "PROJECT":
      return (id) => {
        const project = findProject(plane, caller, id);
        return project && { name: project.name };
      };
    case "RUNTIME": {
      // Listed once for the reader, which spares a query for each row.
      const names = new Map(listRuntimes(plane, caller).map(({ id, name }) => [id, name]));
      return (id) => ({ name: names.get(id) });
    }
    case "MODEL": {
      const labelOf = modelLabels(plane, caller);
      return (id) => {
        // Undoes the joining in entityOf.MODEL. The first slash counts, as a model's name may
        // contain more: "a/b/c" is model "b/c" of provider "a".
        const separator = id.indexOf("/");
        const { name, provider } = labelOf(id.slice(0, separator), id.slice(separator + 1));
        return { name, detail: provider };
      };
    }
  }
}

/** Names only what the caller may see. */
export function entityReader(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  attribution: UsageAttribution,
): (id: string) => UsageEntity {
  const read = readerFor(plane, caller, attribution);
  // The empty id marks usage that belongs to no such entity, so there is nothing to look up.
  return (id) => ({ id, ...(id === "" ? undefined : read(id)) });
}
