/*
 * Collects the places that a file dialog offers. Candidates are four folders of the user, then the
 * drives or mount points; those that exist as folders remain, each path once and in this order.
 */
import { readdir } from "node:fs/promises";
import { userInfo } from "node:os";
import path from "node:path";
import type { ShellPaths } from "../../interface.ts";
import type { FileTexts, Place } from "./contract.ts";
import { kindOf, withSeparator } from "./folders.ts";

export type HomePaths = Pick<ShellPaths, "home" | "desktop" | "documents" | "downloads">;

/** The user's own folders, and the drives of the machine. */
export async function findPlaces(paths: HomePaths, texts: FileTexts): Promise<Place[]> {
  const own = (["home", "desktop", "documents", "downloads"] as const).map((icon) => ({
    icon,
    name: texts[`shell.files.place.${icon}`],
    path: withSeparator(paths[icon]),
  }));
  // A root has an empty basename: "/" gets the translated word for the computer, while a Windows
  // drive shows its own path.
  const drives = (await findDrives()).map((drive) => ({
    icon: "computer" as const,
    name: path.basename(drive) || (path.sep === "/" ? texts["shell.files.place.computer"] : drive),
    path: withSeparator(drive),
  }));
  // A missing place becomes undefined and is dropped by the filter below.
  const there = await Promise.all(
    [...own, ...drives].map(async (place) => ((await kindOf(place.path)) === "folder" ? place : undefined)),
  );
  // A desktop without folders of its own names the home folder for them.
  return there.filter(
    (place, index) => place && there.findIndex((other) => other?.path === place.path) === index,
  ) as Place[];
}

async function findDrives(): Promise<string[]> {
  // These are only candidates; findPlaces drops the letters without a drive.
  if (path.sep === "\\") return Array.from("CDEFGHIJKLMNOPQRSTUVWXYZ", (letter) => `${letter}:\\`);
  const { username } = userInfo();
  const roots = ["/Volumes", `/media/${username}`, `/run/media/${username}`];
  const mounted = await Promise.all(
    roots.map(async (root) => {
      // A root that can't be read adds no drives.
      const names = await readdir(root).catch(() => []);
      return names.map((name) => path.join(root, name));
    }),
  );
  return ["/", ...mounted.flat()];
}
