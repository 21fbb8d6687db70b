import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import { Avatar } from "../../components/identity/Avatar.tsx";

export const SkillSummary = ({ skill }: { readonly skill: Pick<OwnedSkill, "name" | "description"> }) => (
  <div className="flex min-h-11 items-center gap-3">
    <Avatar shape="square" name={skill.name} />
    <div className="min-w-0">
      <p className="truncate font-medium">{skill.name}</p>
      <p className="truncate text-sm text-muted">{skill.description}</p>
    </div>
  </div>
);
