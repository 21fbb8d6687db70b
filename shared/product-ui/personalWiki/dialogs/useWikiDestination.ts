/*
 * Loads the listing for a wiki's destination and tells a member who has no wiki yet apart from a
 * load that failed for another reason.
 */
import { failureCode } from "@corvane/client-sdk/errors/failures.ts";
import type { WorkbenchWikiDirectoryListing } from "../../../../src/shared/personalWiki/records.ts";
import { useQuery, type Query } from "../../data/useQuery.ts";

interface WikiDestinations {
  readonly destination: Query<WorkbenchWikiDirectoryListing>;
  /** The member has opened no folder as their wiki so far. */
  readonly hasNoWiki: boolean;
}

export function useWikiDestination(load: () => Promise<WorkbenchWikiDirectoryListing>): WikiDestinations {
  const destination = useQuery({ key: ["personalWiki", "destination"], load });
  // Data at hand wins over an error, so this is true only when there is no listing to show.
  const hasNoWiki =
    !destination.data && failureCode(destination.error) === "DESKTOP_PERSONAL_WIKI_REPOSITORY_NOT_FOUND";
  return { destination, hasNoWiki };
}
