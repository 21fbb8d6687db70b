/*
 * Shows a skill's picture beside its name and description, each cut to one line; it asks for just
 * three fields, so owned and library skills both fit.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import { SkillPicture } from "../../skills/SkillPicture.tsx";

export const SkillSummary = ({
  skill,
}: {
  readonly skill: Pick<OwnedSkill, "name" | "description" | "avatarDataUrl">;
}) => (
  <div className="flex min-h-11 items-center gap-3">
    <SkillPicture skill={skill} />
    <div className="min-w-0">
      <p className="truncate font-medium">{skill.name}</p>
      <p className="truncate text-sm text-muted">{skill.description}</p>
    </div>
  </div>
);
