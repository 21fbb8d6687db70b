import type { AgenticCliDetection } from "@corvane/client-sdk/workbench/agent.ts";
import type { WorkbenchSessionState } from "@corvane/client-sdk/workbench/sessions.ts";
import { validateReadyCli } from "./engine/validation.ts";

type Action = "install" | "repair" | "run" | "stop" | "restore";

export interface WorkbenchPageModel {
  readonly kind: "setup-required" | "blocked" | "idle" | WorkbenchSessionState;
  readonly title: string;
  readonly message: string;
  readonly actions: readonly Action[];
}

const BY_STATE: Readonly<Record<WorkbenchSessionState, readonly [message: string, ...actions: Action[]]>> = {
  starting: ["正在启动受信任的 CLI。", "stop"],
  running: ["任务正在安全运行。", "stop"],
  recovering: ["正在恢复可重试的执行阶段。", "stop"],
  stopping: ["正在停止任务。", "run"],
  paused: ["目标已暂停，可继续、编辑或停止。", "restore", "run"],
  waiting_input: ["等待用户回答后继续。", "restore", "run"],
  waiting_external: ["目标正在等待外部条件。", "restore", "run"],
  blocked: ["目标已阻塞，需要输入或外部状态变化。", "restore", "run"],
  usage_limited: ["平台用量暂不可继续。", "restore", "run"],
  budget_limited: ["已达到目标 Token 预算。", "restore", "run"],
  completed: ["任务已完成。", "run"],
  completed_degraded: ["任务已完成，部分辅助阶段采用降级结果。", "run"],
  cancelled: ["任务已取消，可从历史继续执行。", "restore", "run"],
  failed: ["任务执行失败，可检查历史后恢复。", "restore", "run"],
  restored: ["会话已恢复，可继续执行。", "restore", "run"],
};

const model = (
  kind: WorkbenchPageModel["kind"],
  message: string,
  ...actions: Action[]
): WorkbenchPageModel => ({ kind, title: "桌面工作台", message, actions });

/** What a simple workbench page shows and offers. */
export function createWorkbenchPageModel(
  detection: AgenticCliDetection,
  session?: { readonly state: WorkbenchSessionState },
): WorkbenchPageModel {
  switch (detection.kind) {
    case "missing":
      return model("setup-required", "需要先安装受信任的 Corvane CLI。", "install");
    case "unverified":
      return model(
        "blocked",
        detection.reason === "timeout"
          ? "CLI 完整性校验耗时较长，请稍后重试。"
          : "检测到的 CLI 未通过完整性验证。",
        "repair",
      );
    case "version-mismatch":
      return model("blocked", "CLI 版本与当前桌面端不兼容。", "repair");
    case "ready":
      validateReadyCli(detection);
      return session
        ? model(session.state, ...BY_STATE[session.state])
        : model("idle", "选择已授权目录并输入任务即可开始。", "run");
  }
}
