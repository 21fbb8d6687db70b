/*
 * Works out which client tools to announce to an agent, from what its execution host provides and
 * the platform it runs on. The handshake sends the result with its `initialize` request. An offer
 * is an object with a version, and a tool that isn't available gets undefined in its place.
 */
import type { AgentExecutionHost, PersonalSkillInstaller } from "../../../main/agentRuntime/executionHost.ts";
import { canCaptureScreen } from "../../digitalCompanion/employeeScreenshot.ts";

/**
 * Goes by truthiness, so a method, an object or a flag can all stand for an offer. The version is
 * 1 unless the caller gives another.
 */
const when = (isOffered: unknown, version = 1) => (isOffered ? { version } : undefined);

/**
 * Finds the highest step that the installer's methods reach. Without materializing it is 1,
 * whatever else exists. With materializing and deleting but no enabling it is 4, and approval is
 * not looked at; approval only decides between 2 and 3 when deleting is missing.
 */
function personalSkillsVersion(skills: PersonalSkillInstaller): number {
  if (!skills.materializePersonalForWorkbench) return 1;
  if (skills.deletePersonalForWorkbench) return skills.setPersonalEnabledForWorkbench ? 5 : 4;
  return skills.approvePersonalForWorkbench ? 3 : 2;
}

/** The tools that the client has for this agent; what has no value isn't sent. */
export function clientCapabilities(host: Partial<AgentExecutionHost>, platform: NodeJS.Platform): object {
  const { executor, personalSkillInstaller: skills, automationCreator, owner, keltTool } = host;
  const { personalWikiTool: wiki, companionMemoryTool: memories } = host;
  const { todayHomeTool: home, workspaceId = "" } = host;
  // A missing owner has different effects: automation control drops from version 2 to 1, but
  // message control and media tools disappear. The screen capture check runs only on macOS, since
  // `&&` stops at the platform first.
  return {
    workbenchUi: { version: 1 },
    employeeReplyEvaluation: when(executor?.createEmployeeReplyGate),
    cloudAttachmentDelivery: when(host.cloudSandbox),
    digitalEmployeeContext: when(executor?.prepareDigitalEmployeeContext),
    personalSkillLibrary:
      skills?.listPersonalForWorkbench && skills.readPersonalForWorkbench
        ? { version: personalSkillsVersion(skills) }
        : undefined,
    workspaceSkillLibrary: when(skills?.listWorkspaceForWorkbench && skills.readWorkspaceForWorkbench),
    skillHub: when(skills?.searchSkillHubForWorkbench && skills.installSkillHubForWorkbench),
    digitalEmployeeControl: when(host.digitalEmployeeCreator),
    automationControl: when(
      automationCreator,
      owner && automationCreator?.manageAutomationFromWorkbench ? 2 : 1,
    ),
    chatFiles: when(host.hasChatFiles),
    workMessageControl: when(host.workMessageSender && owner),
    personalWikiWrite: when(wiki),
    personalWikiConversationArchive: when(wiki),
    personalWikiRead: when(wiki),
    personalWikiList: when(wiki),
    todayHomeTools: when(home),
    todayHomeTodos: when(home?.offersTodos?.(workspaceId)),
    todayHomeAutoApproval: when(home?.offersAutoApproval?.(workspaceId)),
    mediaTools: when(host.mediaGenerationTool && owner),
    knowledgeTools: when(host.knowledgeTool),
    employeeScreenshot: when(platform === "darwin" && canCaptureScreen() && !host.cloudSandbox),
    keltTools: keltTool && { version: 1, localProfileImport: keltTool.importProfile ? 1 : undefined },
    companionMemoryImport: when(memories),
    companionMemory: when(memories),
  };
}
