/*
 * What somebody without the permission to manage models reads: who may do it, and whom to ask for
 * a change.
 */
import { defineMessages } from "./define.ts";

export const desktopModelsMessages = defineMessages({
  "desktop.models.noPermission": [
    "仅管理员可以管理模型",
    "Only administrators manage models",
    "モデルを管理できるのは管理者だけです",
    "관리자만 모델을 관리할 수 있습니다",
  ],
  "desktop.models.noPermissionDescription": [
    "如需调整，请联系工作空间的所有者或管理员。",
    "Ask an owner or administrator of this workspace.",
    "ワークスペースの所有者または管理者に依頼してください。",
    "워크스페이스 소유자나 관리자에게 요청하세요.",
  ],
});
