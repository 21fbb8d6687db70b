// What domains add to the bridge object besides their requests. Sorted, one entry a line.
export { appBridge } from "./shell/app.ts";
export { cloudSandboxBridge } from "./cloud/cloudSandbox.ts";
export { deepLinksBridge } from "./shell/deepLinks.ts";
export { desensitizationBridge } from "./desensitization/desensitization.ts";
export { digitalCompanionBridge } from "./digitalCompanion/digitalCompanion.ts";
export { draftHtmlBridge } from "./documents/draftHtml.ts";
export { identityBridge } from "./identity/identity.ts";
export { knowledgeUploadBridge } from "./knowledgeCenter/upload.ts";
export { meetingWindowBridge } from "./meetings/meetingWindow.ts";
export { personalWikiBridge } from "./personalWiki/personalWiki.ts";
export { realtimeBridge } from "./realtime/realtime.ts";
export { runtimeIdentityBridge } from "./runtimeIdentity/runtimeIdentity.ts";
export { shellBridge } from "./shell/shell.ts";
export { updatesBridge } from "./updates/updates.ts";
export { workItemAttachmentsBridge } from "./workItems/attachments.ts";
export { workbenchBridge } from "./workbench/workbench.ts";
