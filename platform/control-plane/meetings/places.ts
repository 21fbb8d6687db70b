/*
 * Suggests locations for a meeting out of those the caller has used before in the same workspace.
 * Both exported functions start from one query that lists them latest first, then narrow the list
 * by distance or by text, and cut it to MAX_PLACES last, so that the limit counts matches only.
 */
import type { MeetingLocation, MeetingPosition } from "@corvane/client-sdk/meetings/records.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";

const MAX_PLACES = 20;
const NEARBY_METRES = 2000;
const EARTH_RADIUS_METRES = 6_371_000;

function distanceBetween(one: MeetingPosition, other: MeetingPosition): number {
  const radians = (degrees: number) => (degrees * Math.PI) / 180;
  const half = (from: number, to: number) => Math.sin(radians(to - from) / 2) ** 2;
  const slope = Math.cos(radians(one.latitude)) * Math.cos(radians(other.latitude));
  // The haversine formula: rounding can lift the root just above 1, where asin gives NaN, hence
  // the cap in the next line.
  const chord = half(one.latitude, other.latitude) + slope * half(one.longitude, other.longitude);
  return 2 * EARTH_RADIUS_METRES * Math.asin(Math.min(1, Math.sqrt(chord)));
}

/** Where the member has met before, the latest first. */
function knownPlaces({ sql }: ControlPlane, { workspaceId, actorId }: WorkspaceCaller): MeetingLocation[] {
  // Grouping is by the location's JSON text, so two records that differ in the address alone stay
  // two places.
  const rows = sql.all`SELECT data ->> '$.location' AS location, max(position) AS latest FROM meetings
    WHERE workspace_id = ${workspaceId} AND (data ->> '$.actorId') = ${actorId} AND data ->> '$.location' IS NOT NULL
    GROUP BY 1 ORDER BY latest DESC`;
  return rows.map((row) => JSON.parse(row["location"] as string) as MeetingLocation);
}

export function placesNear(
  plane: ControlPlane,
  caller: WorkspaceCaller,
  position: MeetingPosition,
): MeetingLocation[] {
  return knownPlaces(plane, caller)
    .flatMap((place) => {
      const { latitude, longitude } = place;
      // Without both coordinates a place can still be found by text.
      if (latitude === undefined || longitude === undefined) return [];
      return [{ place, distance: distanceBetween(position, { latitude, longitude }) }];
    })
    .filter(({ distance }) => distance <= NEARBY_METRES)
    .sort((one, other) => one.distance - other.distance)
    .slice(0, MAX_PLACES)
    .map(({ place }) => place);
}

export function placesLike(plane: ControlPlane, caller: WorkspaceCaller, text: string): MeetingLocation[] {
  // Blank text becomes empty, which each place contains, so the latest places come back.
  const wanted = text.trim().toLowerCase();
  return knownPlaces(plane, caller)
    .filter(({ name, address = "" }) => `${name}\n${address}`.toLowerCase().includes(wanted))
    .slice(0, MAX_PLACES);
}
