/*
 * Draws the small square picture of a skill, hidden from screen readers. A key made from the
 * runtime name, or else the display name, decides between the logo, the skill's own image and an
 * icon.
 */
import type { BuiltinSkillName } from "@corvane/client-sdk/skills/builtinSkills.ts";
import ChartColumn from "lucide-react/icons/chart-column";
import FolderTree from "lucide-react/icons/folder-tree";
import NotebookPen from "lucide-react/icons/notebook-pen";
import Puzzle from "lucide-react/icons/puzzle";
import { createElement } from "react";
import { pageFilePath } from "../components/assetPath.ts";
import { cn } from "../components/cn.ts";
import type { Icon } from "../components/icon.tsx";

export interface PicturedSkill {
  readonly name: string;
  readonly runtimeName?: string | undefined;
  readonly avatarDataUrl?: string | undefined;
}

/**
 * `satisfies` makes a key that is no builtin name a type error, while the map itself can be asked
 * for any string.
 */
const ICONS = new Map<string, Icon>(
  Object.entries({
    "data-analysis": ChartColumn,
    "meeting-minutes": NotebookPen,
    "organize-files": FolderTree,
  } satisfies Partial<Record<BuiltinSkillName, Icon>>),
);

/** The vendor's logo, the skill's own picture, the icon for its name, or else a generic one. */
export function SkillPicture({
  skill,
  className,
}: {
  readonly skill: PicturedSkill;
  readonly className?: string | undefined;
}) {
  const [name, runtimeName] = [skill.name.trim(), skill.runtimeName?.trim()];
  // `||` lets a runtime name of mere blanks fall back to the display name. " Data-Analysis "
  // becomes "data-analysis" and finds its icon.
  const key = (runtimeName || name).toLowerCase();
  // The display name counts only where there is no runtime name, and its case matters, unlike that
  // of the key.
  const isBranded = key.startsWith("ostrel-") || (!runtimeName && name.startsWith("Ostrel"));
  // A branded skill's own avatar is ignored.
  const src = isBranded ? pageFilePath("brand/corvane-logo-mark-transparent.png") : skill.avatarDataUrl;
  const icon = ICONS.get(key) ?? Puzzle;
  return (
    <span
      aria-hidden="true"
      className={cn(
        "grid size-8 shrink-0 place-items-center overflow-clip rounded-md bg-accent-soft text-accent-ink",
        className,
      )}
    >
      {src ? (
        <img
          alt=""
          src={src}
          className={cn("size-full min-h-0", isBranded ? "object-contain" : "object-cover")}
        />
      ) : (
        createElement(icon, { className: "size-1/2" })
      )}
    </span>
  );
}
