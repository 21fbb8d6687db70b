/*
 * Lets the model search the workspace's published skills, install a skill into the user's personal
 * library, and switch or delete one that is there. The work itself is done by the host, reached
 * through callHost with a schema for the answer. The two tools that change something look the
 * skill up first, then ask through the permits, and change it after that; a refusal that rejects
 * therefore leaves the library as it was. What is looked up also carries over: the install sends
 * the preview it has read, and the other changes send the version they have found.
 */
import * as z from "zod/mini";
import { SKILL_HUB_SOURCE_PREFIX } from "@corvane/client-sdk/skills/importSources.ts";
import {
  CORVANE_INSTALL_PERSONAL_SKILL_METHOD,
  CORVANE_PREVIEW_SKILL_METHOD,
  CORVANE_SEARCH_SKILL_HUB_METHOD,
  CORVANE_SET_PERSONAL_SKILL_ENABLED_METHOD,
  CORVANE_UNINSTALL_PERSONAL_SKILL_METHOD,
  workbenchHubSkillSchema,
  workbenchSkillPreviewSchema,
} from "@corvane/client-sdk/skills/workbenchSkills.ts";
import { callHost } from "../callHost.ts";
import { choice, flag, optional, text } from "../input.ts";
import { defineTool } from "../tool.ts";
import { authorizePage } from "../web/webTools.ts";
import { findHostSkill } from "./hostSkills.ts";
import { skillName } from "./skillTools.ts";

const namedSchema = z.lazy(() => z.object({ name: z.string() }));
const hubSchema = z.lazy(() => z.object({ skills: z.array(workbenchHubSkillSchema) }));

const sourceKindOf = (source: string) =>
  source.startsWith(SKILL_HUB_SOURCE_PREFIX) ? "SKILL_HUB" : /^https?:\/\//i.test(source) ? "URL" : "LOCAL";

export const skillHubSearch = defineTool({
  name: "skill_hub_search",
  kind: "search",
  isReadOnly: true,
  description:
    "Searches the skills that the workspace has published. Install one with skill_install and its source.",
  fields: { query: optional(text("Words of the name or description; all skills unless given.")) },
  title: (_, translate) => translate("skillHubSearch"),
  async run({ query = "" }, context) {
    const { skills } = await callHost(context, CORVANE_SEARCH_SKILL_HUB_METHOD, { query }, hubSchema);
    // An installed skill shows "installed" in place of its source, so the model gets something to
    // pass to skill_install just for the others.
    const lines = skills.map(
      ({ name, source, installed, description }) =>
        `${name} (${installed ? "installed" : source}): ${description}`,
    );
    return {
      text: lines.join("\n") || "Nothing was found.",
      shown: skills.map(({ name }) => name).join("\n"),
    };
  },
});

export const skillInstall = defineTool({
  name: "skill_install",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Installs a skill into the user's personal library; they are asked first. To create one, write a folder with a SKILL.md that begins with front matter (name, description), and install that folder.",
  fields: {
    source: text(
      "A folder, .zip or .md file in the working folder; a link; or a source from skill_hub_search.",
    ),
    keepBoth: optional(flag("If the name is taken, install under another name instead of failing.")),
  },
  // The title is made in prepare, before the preview has told the skill's name, so a hub skill
  // gets a general title.
  title: ({ source }, translate) =>
    sourceKindOf(source) === "SKILL_HUB"
      ? translate("skillInstallFromHub")
      : translate("skillInstall", { name: source }),
  async run({ source, keepBoth }, context) {
    const { permits, translate, turn } = context;
    const sourceKind = sourceKindOf(source);
    // Must come before the preview, which hands the link to the host. If it rejects, the host
    // isn't asked to read anything.
    if (sourceKind === "URL") await authorizePage(source, context);
    // A function, since withLocalSkillCopy decides which path it is called with. The answer to a
    // taken name is settled here: the install below sends nothing but the preview, so keepBoth has
    // no effect later.
    const read = (from: string) =>
      callHost(
        context,
        CORVANE_PREVIEW_SKILL_METHOD,
        { source: from, sourceKind, conflictResolution: keepBoth ? "RENAME" : "FAIL" },
        workbenchSkillPreviewSchema,
      );
    // In a cloud session a LOCAL source goes through withLocalSkillCopy; links and hub sources are
    // read directly. The module is loaded when it is first needed.
    const found =
      sourceKind === "LOCAL" && turn.session.settings.cloud
        ? await (await import("../../cloud/localCopy.ts")).withLocalSkillCopy(turn, source, read)
        : await read(source);
    const { preview, contents, leftOut = [] } = found;
    // Stands before require, so that the contents are there when the user is asked.
    permits.show(async () => ({ contents }));
    // The user is asked about a skill by its name, not by an id.
    const label = sourceKind === "SKILL_HUB" ? found.name : source;
    await permits.require("action", translate("skillInstall", { name: label }));
    const { name } = await callHost(context, CORVANE_INSTALL_PERSONAL_SKILL_METHOD, { preview }, namedSchema);
    const note = leftOut.length > 0 ? ` Left out, as they may hold keys: ${leftOut.join(", ")}.` : "";
    // The name is the one the host answers with, as keepBoth may have changed it.
    return { text: `Installed as personal:${name}.${note}`, shown: name };
  },
});

const ACTION_MESSAGES = {
  enable: "skillEnable",
  disable: "skillDisable",
  uninstall: "skillUninstall",
} as const;

export const skillManage = defineTool({
  name: "skill_manage",
  kind: "other",
  isReadOnly: false,
  readsFirst: true,
  sharesQuestion: true,
  description:
    "Switches one of the user's personal skills on or off, or deletes it. Use it only when they ask for that.",
  fields: { name: skillName(), action: choice(["enable", "disable", "uninstall"], "What to do.") },
  title: ({ name, action }, translate) =>
    translate(ACTION_MESSAGES[action], { name: name.replace(/^personal:/, "") }),
  async run({ name, action }, context) {
    const { id, version } = await findHostSkill(context, name, "personal");
    // The version found above goes with the change, so that the host can tell if the skill is no
    // longer the one that was looked up.
    const skill = { skillId: id, expectedVersion: version };
    // Switching a skill on brings its instructions into use, so the user gets to see them with the
    // question. The other two actions need no preview.
    if (action === "enable") {
      const { contents } = await callHost(
        context,
        CORVANE_PREVIEW_SKILL_METHOD,
        skill,
        workbenchSkillPreviewSchema,
      );
      context.permits.show(async () => ({ contents }));
    }
    // Uninstalling asks for the permit "delete", switching on or off for "action". Both host calls
    // below depend on this having passed.
    await context.permits.require(action === "uninstall" ? "delete" : "action");
    if (action === "uninstall")
      await callHost(context, CORVANE_UNINSTALL_PERSONAL_SKILL_METHOD, skill, namedSchema);
    else
      await callHost(
        context,
        CORVANE_SET_PERSONAL_SKILL_ENABLED_METHOD,
        { ...skill, enabled: action === "enable" },
        namedSchema,
      );
    return { text: "Done.", shown: "" };
  },
});
