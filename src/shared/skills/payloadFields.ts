import { choiceReader } from "../ipc/payload.ts";

export const readSkillLayer = choiceReader("layer", ["PERSONAL", "WORKSPACE"]);
